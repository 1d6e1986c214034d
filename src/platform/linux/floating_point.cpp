/*
 * Swaps in the default floating-point environment and restores the saved one, including its
 * exception flags, at the end.
 */
#include "platform/floating_point.h"

namespace platform {

DefaultFloatingPoint::DefaultFloatingPoint() {
    std::fegetenv(&before_);
    std::fesetenv(FE_DFL_ENV);
}

DefaultFloatingPoint::~DefaultFloatingPoint() { std::fesetenv(&before_); }

}  // namespace platform

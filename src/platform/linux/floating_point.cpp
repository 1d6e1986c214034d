#include "platform/floating_point.h"

namespace platform {

DefaultFloatingPoint::DefaultFloatingPoint() {
    std::fegetenv(&before_);
    std::fesetenv(FE_DFL_ENV);
}

}  // namespace platform

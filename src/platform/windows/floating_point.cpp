#include "platform/floating_point.h"

#include <xmmintrin.h>

namespace platform {

// The standard functions reach the older unit alone here, and most of our numbers go through the other.

DefaultFloatingPoint::DefaultFloatingPoint() : vectorsBefore_(_mm_getcsr()) {
    constexpr unsigned withoutFaults = 0x1F80;
    std::fegetenv(&before_);
    std::fesetenv(FE_DFL_ENV);
    _mm_setcsr(withoutFaults);
}

DefaultFloatingPoint::~DefaultFloatingPoint() {
    std::fesetenv(&before_);
    _mm_setcsr(vectorsBefore_);
}

}  // namespace platform

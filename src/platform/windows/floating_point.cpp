#include "platform/floating_point.h"

#include <xmmintrin.h>

namespace platform {

DefaultFloatingPoint::DefaultFloatingPoint() {
    std::fegetenv(&before_);
    std::fesetenv(FE_DFL_ENV);  // of the older unit alone
    constexpr unsigned allMasked = 0x1F80;
    _mm_setcsr(allMasked);
}

}  // namespace platform

#pragma once

#include <cfenv>

namespace platform {

/// While it lives, its thread computes as a C++ program does by default: rounding to the nearest, and without faults.
/// Hosts in other languages often have a comparison with NaN or a division by zero end in an exception.
class DefaultFloatingPoint {
public:
    DefaultFloatingPoint();
    ~DefaultFloatingPoint();
    DefaultFloatingPoint(const DefaultFloatingPoint&) = delete;
    DefaultFloatingPoint& operator=(const DefaultFloatingPoint&) = delete;

private:
    std::fenv_t before_;
    unsigned vectorsBefore_ = 0;  ///< the part that Windows keeps apart
};

}  // namespace platform

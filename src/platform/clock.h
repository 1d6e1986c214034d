#pragma once

#include <cstdint>
#include <ctime>

namespace platform {

/// Seconds since some fixed moment; never steps, and stands still while the machine sleeps.
double monotonicSeconds();

/// The calendar fields that clocks on the wall show here at a moment, given in seconds since 1970.
std::tm localTime(int64_t seconds);

}  // namespace platform

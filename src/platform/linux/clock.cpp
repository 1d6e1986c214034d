/*
 * Reads the system's monotonic clock as seconds with a fraction, and has `localtime_r` fill a
 * struct of our own instead of one that threads share.
 */
#include "platform/clock.h"

namespace platform {

double monotonicSeconds() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

std::tm localTime(int64_t seconds) {
    std::tm fields{};
    const time_t moment = seconds;
    localtime_r(&moment, &fields);
    return fields;
}

}  // namespace platform

#include "core/values/BaseDate.h"

#include <chrono>

double BaseDate::currentTime() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return static_cast<double>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count()) * 0.001;
}

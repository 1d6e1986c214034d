#pragma once

#include <cstdint>
#include <string>

namespace platform {

/// While it lives, the C library reads and writes numbers and letters for its thread as it does at a program's start,
/// whatever locale the host has set: with another one 0.8 may be "0,8".
class PlainLocale {
public:
    PlainLocale();
    ~PlainLocale();
    PlainLocale(const PlainLocale&) = delete;
    PlainLocale& operator=(const PlainLocale&) = delete;

private:
    intptr_t before_;         ///< the thread's own locale, or on Windows whether it had one
    std::string nameBefore_;  ///< on Windows
};

}  // namespace platform

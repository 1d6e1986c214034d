#pragma once

#include <string>

namespace platform {

/// A date as the user's system writes it, in its short or long form; empty if the date doesn't exist.
std::string localeDate(int year, int month, int day, bool longForm);

}  // namespace platform

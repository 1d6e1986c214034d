#pragma once

#include "core/text/BaseString.h"

namespace notification {
/// The host posts it when memory runs short: caches drop what can be made again.
inline constexpr BaseString* memoryWarning = "UIApplicationDidReceiveMemoryWarningNotification"_S;
}  // namespace notification

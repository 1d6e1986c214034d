#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"

/// A moment in UTC.
class BaseDate : public Object<"BaseDate"> {
public:
    /// Seconds since 1970 by the clock that the whole library follows. It may be set or simulated: for measuring and
    /// waiting there is `platform::monotonicSeconds`.
    static double currentTime();
};

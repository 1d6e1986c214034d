#pragma once

#include <cstdint>

#include "core/geometry/BaseGeoPoint.h"
#include "core/text/BaseString.h"

/// Why a text gives no position.
struct ReadingFault {
    int32_t field = 0;             ///< the one that is wrong, counted from 1; 0 without a fault
    BaseString* reason = nullptr;  ///< for the user; lives until the current pool drains

    explicit operator bool() const { return field != 0; }
};

/// A position read from a text or a map grid, or what is wrong with it.
struct PositionReading {
    BaseGeoPoint position;
    ReadingFault fault;

    PositionReading(const BaseGeoPoint& found) : position(found) {}
    PositionReading(const ReadingFault& found) : fault(found) {}
    bool succeeded() const { return !fault; }
};

#include "sensors/sensorSettings.h"

#include "core/settings/defaultSettings.h"

/// Where the map begins before the first position is known, in degrees: Greenwich.
static constexpr double firstLatitude = 51.4779, firstLongitude = 0;

static const DefaultSettings defaults{
    {setting::sensorsMode, 1},
    {setting::recordsFlightTimes, true},
    {setting::lastLatitude, firstLatitude, unitKind::Angle},
    {setting::lastLongitude, firstLongitude, unitKind::Angle},
};

#include "aeronautics/aeronauticSettings.h"

#include "core/settings/defaultSettings.h"

static const DefaultSettings defaults{
    {setting::shownWaypointTypes, 0x1FCDE}, {setting::shortestRunway, 0},   {setting::onlyPavedRunways, false},
    {setting::advisoriesOnMap, true},       {setting::roundTimesUp, false}, {setting::accountForClimbs, false},
};

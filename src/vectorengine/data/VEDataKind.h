#pragma once

#include "core/values/SmartEnum.h"

/// What a loader loads. Its render data carries the kind into the scene, where a pick reports it as the category.
NAMED_ENUM(VEDataKind, S8, kAny = -1, kNone = 0, kUser, kVMap0Borders, kOSM, kHPK, kGeoObjects, kMoraGrid,
           kBuiltinAirspaces, kBuiltinWaypoint, kUserWaypoint, kUserAirspace, kCloudWaypoint, kCloudAirspace,
           kCurrentWeather, kSatelliteImages, kTerrain, kTestLayer, kTileCacheInfo, kWeatherStation, kNotam, kAdvisory,
           kRouteWaypoint, kRouteHandle, kIntruder, kPlacemark);

/// The number by which content is found again after a reload: the content hash of its render data.
using UniqueObjectID = int64_t;

/// In place of any identifier: of an object, of its content or of a texture.
constexpr int64_t noIdentifier = -1;

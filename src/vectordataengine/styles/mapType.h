#pragma once

#include "core/settings/ConfigurationManager.h"

/// The setting that chooses between the chart and the satellite picture.
namespace mapType {

inline BaseString* const keyPath = "map.maptype"_S;

/// Any value but `Satellite` shows the chart.
enum Value : int32_t { Default = 0, Chart = 1, Satellite = 2 };

inline bool isSatellite() { return ConfigurationManager::sharedInstance()->getIntValue(keyPath) == Satellite; }
inline void set(Value value) { ConfigurationManager::sharedInstance()->setValue(keyPath, int32_t{value}); }

}  // namespace mapType

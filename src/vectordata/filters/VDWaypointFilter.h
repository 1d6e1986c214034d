#pragma once

#include "core/text/BaseString.h"
#include "vectordata/filters/VDFeatureFilter.h"

namespace notification {
/// The rules under "Aero.Waypoint". The sender is the filter.
inline constexpr BaseString* waypointFilterChanged = "kVDWaypointFilterChanged"_S;
}  // namespace notification

/// Keeps the waypoints of the types that the user wants, but no airport without a runway of the length and surface that
/// the user wants. Posts `notification::waypointFilterChanged`, and lets the style sheet ask whether a waypoint
/// "has_orientation".
class VDWaypointFilter final : public Object<"VDWaypointFilter", VDFeatureFilter> {
public:
    /// The user can switch the built-in waypoints off all at once.
    explicit VDWaypointFilter(bool builtIn);

    /// Whether `accepts` looks at an airport's runways.
    bool runwayFilterActive() const;

private:
    void settingsChanged() override;
    FeatureRules* readRules() const;

    const bool builtIn_;
};

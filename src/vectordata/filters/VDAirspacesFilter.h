#pragma once

#include "core/notifications/NotificationMessage.h"
#include "core/text/BaseString.h"
#include "vectordata/filters/VDFeatureFilter.h"

namespace notification {
/// The sender is the filter.
inline constexpr BaseString* airspaceFilterChanged = "kVDAirspaceFilterChanged"_S;
}  // namespace notification

/// Keeps the airspaces of the types that the user wants, around a chosen altitude or that of the aircraft.
/// Posts `notification::airspaceFilterChanged`.
class VDAirspacesFilter final : public Object<"VDAirspacesFilter", VDFeatureFilter> {
public:
    static constexpr float unlimited = 0;  ///< the "upper_alt" of a feature that has no upper limit

    /// The map and the vertical profile each have a switch of their own.
    explicit VDAirspacesFilter(bool profileView);

private:
    void settingsChanged() override;
    FeatureRules* readRules() const;
    void vehicleChanged(NotificationMessage& message);

    const bool profileView_;
    std::atomic<double> ownAltitude_ = 0;  ///< metres; follows the aircraft in steps
};

#pragma once

#include "core/text/BaseString.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordataengine/database/VDPayloadGetter.h"

namespace notification {
/// The host tells the "displayAltitude", in metres.
inline constexpr BaseString* displayAltitudeChanged = "kDisplayAltitudeChanged"_S;
}  // namespace notification

class NotificationMessage;
class PrivateNotamsDatabase;

/// Puts the advisory activities of the next twelve hours on the map: a sign, and the circle that each keeps within.
/// Those that stay below the altitude of `notification::displayAltitudeChanged` {"displayAltitude"} are styled as not
/// active.
///
/// While it is active, it has the list of activities kept up to date.
class AdvisoriesLoader final : public Object<"AdvisoriesLoader", VectorLoaderAbstract>, public VDPayloadGetter {
public:
    AdvisoriesLoader();
    ~AdvisoriesLoader() override;

    bool activate() override;
    void deactivate() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;

    /// The activity's row of the database.
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t rowId) override;

private:
    static constexpr uint8_t minimumLod = 5;

    void displayAltitudeChanged(NotificationMessage& message);
    void addActivity(BaseDictionary* row, TileCubic* tile, BaseDictionary* results);
    BaseBuffer* featureOf(BaseDictionary* row) const;

    const Retained<PrivateNotamsDatabase> database_;
    std::atomic<double> displayAltitude_ = 0;  ///< metres
};

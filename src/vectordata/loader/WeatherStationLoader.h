#pragma once

#include "core/text/BaseString.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordataengine/database/VDPayloadGetter.h"

namespace notification {
/// The host tells the "minWeight" of stations to show, up to 255.
inline constexpr BaseString* minimumStationWeightChanged = "kMinWeatherStationWeightChanged"_S;
}  // namespace notification

class NotificationMessage;
class SQLWrapper;

/// Puts the weather stations on the map, each in the style of its flight category, and tells the weather source where
/// the user looks. `notification::minimumStationWeightChanged` {"minWeight"} hides the lesser ones.
/// `WeatherStationsLoader` is the list of their places, for all who ask.
class WeatherStationLoader final : public Object<"WeatherStationLoader", VectorLoaderAbstract>, public VDPayloadGetter {
public:
    /// Of a database with the table "waypoints".
    explicit WeatherStationLoader(BaseString* databasePath);
    ~WeatherStationLoader() override;

    bool openSource() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
    BaseString* getSourceFilePath() override { return path_; }

    /// "waypoint_id", and the station's "icon" as the map shows it.
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t rowId) override;

private:
    static constexpr uint8_t minimumLod = 5;

    void minimumWeightChanged(NotificationMessage& message);
    void viewChanged(NotificationMessage& message);
    void addStation(BaseDictionary* row, uint8_t lod, BaseDictionary* results);

    const Retained<BaseString> path_;
    Retained<SQLWrapper> database_;
    std::atomic<uint8_t> minimumWeight_ = 0;
};

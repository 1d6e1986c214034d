#pragma once

#include <optional>

#include "core/notifications/NotificationMessage.h"
#include "core/settings/ConfigurationMessage.h"
#include "core/text/BaseString.h"
#include "geography/coordinates/TileGridNotation.h"

namespace notification {
/// The map tells the level of detail of its flat tiles: "zoom", and "system" 0.
inline constexpr BaseString* flatMapLevelChanged = "current_map_lod_changed"_S;
/// The same for the tiles of the cube: "LOD".
inline constexpr BaseString* cubicMapLevelChanged = "kMsgVectorMapLODChanged"_S;
}  // namespace notification

/// Writes positions in the format that the user chose, and reads them.
///
/// The shared manager follows the setting "coordinateMode"; others keep the format that they are made with. Any thread
/// may use it.
class CoordinatesManager final : public Object<"CoordinatesManager"> {
public:
    static CoordinatesManager* sharedManager();
    explicit CoordinatesManager(CoordinatesFormat format);

    /// The fields of the format with a separator between them; null where the format doesn't apply.
    BaseString* formatPosition(const BaseGeoPoint& position, BaseString* separator) const;
    /// From one text for each field of the format. The name of a tile that doesn't exist throws a
    /// `TileConstructException`.
    PositionReading parsePosition(BaseArray* values) const;
    /// From a free text in any notation.
    std::optional<BaseGeoPoint> matchPosition(BaseString* text) const;

    CoordinatesFormat format() const { return format_; }
    void setFormat(CoordinatesFormat format);
    /// The descriptions of the formats that a user may choose from: `TarsivexGrid` and `CubicGrid` are included only
    /// once one of them has been set.
    BaseArray* formats() const;
    /// The levels of the tile grids, as the map shows them.
    TileLevels tileLevels() const { return {orbelkGridLevel_, tarsivexGridLod_, cubicGridLod_}; }

private:
    static BaseObject* createShared();
    void settingChanged(ConfigurationMessage& change);
    void mapLevelChanged(NotificationMessage& message);
    void vectorMapLevelChanged(NotificationMessage& message);

    std::atomic<CoordinatesFormat> format_;
    std::atomic<bool> offersAllFormats_ = false;
    std::atomic<int32_t> orbelkGridLevel_ = TileLevels().orbelk;
    std::atomic<int32_t> tarsivexGridLod_ = TileLevels().tarsivex;
    std::atomic<int32_t> cubicGridLod_ = TileLevels().cubic;
};

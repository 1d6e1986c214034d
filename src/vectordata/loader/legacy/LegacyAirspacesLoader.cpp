/*
 * Draws the zones of a waypoint file as airspaces and answers taps on them. `openSource` puts the
 * database into its slot, a user's file as a copy in memory, and `beginLoadingPass` finds the
 * lowest level that the styles ask for, which `loadTile` then relies on. For a tile, `zonesAround`
 * picks rows by a generous box in SQL, and `drawZone` narrows them by the filter and the cached
 * outline before it converts the ring for each matching style. The id on the ring joins row id and
 * file number, and `payloadForFeature` takes them apart again.
 */
#include "vectordata/loader/legacy/LegacyAirspacesLoader.h"

#include <algorithm>

#include "core/geometry/polygonFromEncodedText.h"
#include "core/images/BaseImage.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLCursor.h"
#include "core/sql/copyInMemory.h"
#include "core/sql/isOutOfReach.h"
#include "core/threads/BaseThread.h"
#include "core/values/Units.h"
#include "core/values/wholeNumber.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/filters/VDAirspacesFilter.h"
#include "vectordata/loader/legacy/airspaceIconImage.h"
#include "vectordata/loader/legacy/followUserFile.h"
#include "vectordata/loader/styledShapes.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectordataengine/messages/Aero.h"

// One row of "zones". The outline stays encoded here because its text is the key to the outline
// cache, and heights stay in feet until `drawZone` converts them.
struct LegacyAirspacesLoader::Zone {
    int64_t id = 0;
    Retained<BaseString> encodedOutline;
    int32_t type = 0;
    double lowerFeet = 0, upperFeet = 0;
};

namespace {

using Ring = BasePolygonT<VEVector3d>;

constexpr BaseString* airspaceClass = "Aero.Airspace"_S;
constexpr uint32_t cachedOutlines = 1024;
// The middle of such a chord lies 6371 km × (1 − cos 0.05°), or about 2.4 m, under the surface.
constexpr double longestEdge = 0.1;  // degrees: its chord runs less than 3 m below the ground

/// Of a copy whose boxes were stored as texts with decimal commas.
void readDecimalCommas(SQLWrapper* copy) {
    // Turns "8,5" into "8.5"; the arithmetic in `zonesAround` would otherwise read it as 8. The
    // four texts are joined for the search, so a comma in one of them is enough to have the row
    // rewritten.
    copy->executeQuery(
        "UPDATE zones SET zone_min_lon = replace(zone_min_lon, ',', '.'), "
        "zone_max_lon = replace(zone_max_lon, ',', '.'), zone_min_lat = replace(zone_min_lat, ',', '.'), "
        "zone_max_lat = replace(zone_max_lat, ',', '.') "
        "WHERE zone_min_lon || zone_max_lon || zone_min_lat || zone_max_lat LIKE '%,%'"_S);
}

/// A zone's closed ring, counter-clockwise, and the box of all that lies in it.
struct Outline final : BaseObject {
    explicit Outline(BasePolygonT<BaseGeoPoint>* positions) {
        positions->closeRing();
        for (const BaseGeoPoint& position : positions->points()) ring->appendPoint(position.toCartesian());
        if (positions->isClockwise()) ring = ring->reversed();
        ring->removeDuplicatePoints();
        ring->densify(longestEdge);

        // Taken after the densifying, so that it also holds the points where long edges bulge.
        box = ring->boundingBox();
        // A ring at 80° north around the pole reaches only z = 0.985, while the pole inside it
        // lies at z = 1.
        for (const double sign : {-1.0, 1.0})  // where an axis leaves the globe, that bulges out of the ring's box
            for (const VEVector3d axis : {VEVector3d{sign, 0, 0}, {0, sign, 0}, {0, 0, sign}})
                if (ring->containsPoint(axis)) box.extendWithPoint(axis);
    }

    // A cheap first test: boxes may overlap where the shapes do not, and `convertGeometryFeatures`
    // settles that later. Boxes that merely touch do not count.
    bool mayReachInto(TileCubic* tile) const {
        const CartesianBoundingBox other = tile->cartesianBoundingBox();
        return box.max.x > other.min.x && other.max.x > box.min.x && box.max.y > other.min.y &&
               other.max.y > box.min.y && box.max.z > other.min.z && other.max.z > box.min.z;
    }

    Retained<Ring> ring = makeRetained<Ring>();
    CartesianBoundingBox box;
};

// Makes the cache's value from its key. For a text that gives no polygon the result is null, and
// `drawZone` skips the zone.
BaseObject* decodeOutline(BaseImmutableObject* text) {
    auto* positions = polygonFromEncodedText(cast<BaseString>(text));
    return positions ? make<Outline>(positions) : nullptr;
}

}  // namespace

// The file number takes bits 44 to 59, so file 1 turns row 7 into 17592186044423. It is widened
// before the shift, which goes beyond 32 bits, and the result is never negative.
LegacyAirspacesLoader::LegacyAirspacesLoader(BaseString* path, Type type, uint16_t fileNumber)
    : Object(type),
      path_(path),
      fileBits_(int64_t{fileNumber} << 44),
      filter_(makeRetained<VDAirspacesFilter>(false)),
      outlines_(makeRetained<BaseCache>(cachedOutlines, decodeOutline)) {
    ensureAeroMessagesRegistered();
    NotificationCenter::subscribe(this, notification::airspaceFilterChanged,
                                  [this](NotificationMessage&) { postLoaderUpdated(); });
    followUserFile(this);
    registerPayloadGetter(this);
}

LegacyAirspacesLoader::~LegacyAirspacesLoader() = default;

bool LegacyAirspacesLoader::openSource() {
    BaseAutoreleaseInstance pool;
    const bool belongsToUser = type == VEDataKind::kUserAirspace;
    if (belongsToUser && isOutOfReach(path_)) return false;
    // A user's file may change while it is in use, so only the others are opened as unchanging.
    SQLWrapper* database =
        SQLWrapper::open(path_, SQLMode::ReadOnly | SQLMode::Unshared | (belongsToUser ? 0 : SQLMode::Unchanging));
    if (database && belongsToUser) {
        database = copyInMemory(database);  // others may hold the file for long
        // Done on the copy, as the file itself is open for reading only.
        if (database) readDecimalCommas(database);
    }
    if (database) database_.set(database);  // else the last one is still better than none
    return database != nullptr;
}

void LegacyAirspacesLoader::beginLoadingPass() {
    // Each style can only lower the value: levels of 7, 5 and 9 give 5, and a negative one counts
    // as 0. Without styles it stays 255, and `loadTile` turns away the tiles below that.
    int32_t lowest = 255;
    for (auto* airspaceStyle : ItemsOf<Style>(style->stylesForClass(airspaceClass)))
        lowest = std::clamp(airspaceStyle->dictionary()->intForKey("minlod"_S), 0, lowest);
    minimumLod_ = static_cast<uint8_t>(lowest);
}

BaseDictionary* LegacyAirspacesLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    if (tile->lod < minimumLod_) return nullptr;
    auto* results = make<BaseDictionary>();
    for (const Zone& zone : zonesAround(tile)) {
        // Asked between zones, so that a tile no longer wanted need not be finished.
        BaseThread::getCurrentThread()->checkCancellation();
        BaseAutoreleaseInstance pool;
        drawZone(zone, tile, results);
    }
    return results;
}

// A zone 60° wide has its box stretched by 0.002 × 60 × 60 = 7.2° to the north and south. A zone
// from 170 to −170 is read as 170 to 190: it meets a tile from 175 to 180 directly, and one from
// −180 to −175 because 190 − 360 = −170 lies east of −180.
std::vector<LegacyAirspacesLoader::Zone> LegacyAirspacesLoader::zonesAround(TileCubic* tile) {
    // Numbers may be stored as texts. Next to the antimeridian, zone and tile may count their longitudes a full turn
    // apart, and the zone's eastern one may be the smaller. The box is that of the corners: edges reach beyond it
    // towards a pole, and between corners on both sides of the antimeridian it leaves out the zone itself.
    BaseString* sql =
        "SELECT id, zone_polygon, zone_class, ifnull(zone_min_alt, 0), zone_max_alt FROM "
        "(SELECT *, 0.002 * (east - west) * (east - west) AS bulge FROM (SELECT *, zone_min_lon + 0 AS west, "
        "zone_max_lon + 360 * (zone_max_lon + 0 < zone_min_lon + 0) AS east FROM zones)) "
        "WHERE zone_max_lat + bulge > ?3 AND zone_min_lat - bulge < ?4 "
        "AND ((east > ?1 AND west < ?2) OR east - 360 > ?1 OR west + 360 < ?2 OR east - west > 180)"_S;
    const BaseGeoRect bounds = tile->geoBounds();
    std::vector<Zone> zones;
    Zone zone;
    // Fetched as an object because the column may hold a number, a text or NULL. Whatever yields
    // no number means that the zone has no upper limit.
    BaseObject* upperFeet = nullptr;
    for (SQLCursor row(database_.get(), sql, bounds.west, bounds.east, bounds.south, bounds.north, &zone.id,
                       &zone.encodedOutline, &zone.type, &zone.lowerFeet, &upperFeet);
         row.hasRow; ++row) {
        if (!zone.encodedOutline) continue;
        const double limit = wholeNumberOfObject(upperFeet);
        zone.upperFeet = std::isnan(limit) ? VDAirspacesFilter::unlimited : limit;
        // Stores a copy, since the next row fills `zone` again; the copy retains its own outline
        // text.
        zones.push_back(zone);
    }
    return zones;
}

void LegacyAirspacesLoader::drawZone(const Zone& zone, TileCubic* tile, BaseDictionary* results) {
    auto* airspace = make<Aero::Airspace>();
    airspace->type = Aero::AirspaceType{zone.type};
    airspace->lower_alt = static_cast<float>(zone.lowerFeet * metresPerFoot);
    airspace->upper_alt = static_cast<float>(zone.upperFeet * metresPerFoot);
    // Comes before the outline is looked up, so that hidden zones cost no decoding.
    if (!filter_->accepts(airspace)) return;
    const auto* outline = static_cast<Outline*>(outlines_->objectForKey(zone.encodedOutline));
    if (!outline || !outline->mayReachInto(tile)) return;

    Ring* area = outline->ring->copy();  // two rows may have the same outline
    // The id also makes `convertGeometryFeatures` treat the ring as an area and not as a line.
    BaseObject::storedValues(area)->setObjectForKey(zone.id ^ fileBits_, "unique_id"_S);
    BaseBuffer* feature = serializeProtobufMessage(airspace);
    StyleList* styles = style->stylesForClass(airspaceClass);
    style->forEachStyleOfObject(tile->lod, styles, feature, airspaceClass, [&](Style* found) {
        appendResults(results, "custom_airspaces"_S, convertGeometryFeatures(Array(area), found, tile));
    });
}

// A second XOR with the same file bits gives back the row id. An id made for another file number
// keeps high bits that match no ordinary row, so the answer is null.
BaseDictionary* LegacyAirspacesLoader::payloadForFeature(uint8_t loaderType, uint64_t identifier) {
    // Fetched once, so that the check and the query use the same database even if the file is
    // reopened in between.
    SQLWrapper* database = database_.get();
    auto* row = make<BaseDictionary>();
    if (loaderType != static_cast<uint8_t>(type) || !database ||
        !database->executeQuery(
            "SELECT zone_class, zone_name, zone_lower, zone_upper, zone_polygon as icon FROM zones WHERE `id`=?"_S,
            static_cast<int64_t>(identifier) ^ fileBits_, row))
        return nullptr;

    auto* outline = polygonFromEncodedText(row->stringForKey("icon"_S));
    Style* airspaceStyle = findStyleForProtobuf(airspaceClass, Dict("type"_S, row->intForKey("zone_class"_S)));
    // The column only lent its name to the outline text, which would otherwise pass for the
    // picture when no icon can be made.
    row->removeObjectForKey("icon"_S);
    if (BaseImage* icon = outline ? airspaceIconImage(Array(outline), airspaceStyle) : nullptr)
        row->setObjectForKey(icon, "icon"_S);
    row->setObjectForKey("airspaces"_S, payloadKey::type);
    return row;
}

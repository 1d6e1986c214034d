#pragma once

#include <set>

#include "aeronautics/wp/WaypointIndex.h"
#include "aeronautics/wp/waypointTypes.h"
#include "core/geometry/BasePolygonT.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordataengine/database/VDPayloadGetter.h"

using WaypointRecords = BaseTypedArray<BaseDictionary>;

/// The types that a query wants; none stands for all.
using WaypointTypes = std::set<Waypoint_Type>;

namespace waypointSearch {
/// Without a flag, the identifier must be the whole text.
enum Flag : uint32_t {
    Words = 1,  ///< each word of the text stands somewhere in the column, in any case
    InName = 4,
    InIdentifierAndName = 8,
};
}  // namespace waypointSearch

/// Answers queries for waypoints from one file.
///
/// Opened once, by its maker; then any thread may ask. A query that fails finds nothing. Every record is a new one.
class WaypointsLoaderAbstract : public Object<"WaypointsLoaderAbstract">, public VDPayloadGetter {
public:
    virtual bool open(BaseString* path) = 0;
    virtual void close() { database_.set(nullptr); }

    /// Those nearer than the radius, in metres, in any order. Each tells its "current_distance".
    virtual WaypointRecords* waypointsAround(const BaseGeoPoint& location, double radius, const WaypointTypes& types);
    /// Those in a circle around the area.
    virtual WaypointRecords* waypointsInArea(BasePolygonT<CartesianGeoPointT<double>>* area,
                                             const WaypointTypes& types);
    /// The country may be null.
    virtual WaypointRecords* searchText(BaseString* text, uint32_t searchFlags, BaseString* country,
                                        const WaypointTypes& types) = 0;
    /// The state may be null.
    virtual WaypointRecords* waypointsOfCountry(BaseString* country, BaseString* state, const WaypointTypes& types) = 0;
    /// With one word: the start of the identifier, or a part of the name. With two: one for each, in either order.
    virtual WaypointRecords* searchIdentifierAndName(BaseString* first, BaseString* second) = 0;

    bool isSourceOf(BaseDictionary* record) const { return record->intForKey("wp_source"_S) == sourceNumber; }
    // What this file has for the airfield of a record, which may come from another file: the identifier and the place
    // must be the same. Null for none.
    virtual WaypointRecords* runways(BaseDictionary* record) = 0;
    virtual WaypointRecords* frequencies(BaseDictionary* record) = 0;
    /// "runways" and "frequencies", where there are any.
    virtual BaseDictionary* details(BaseDictionary* record);
    /// A copy of one of this file's records, with what searches leave out.
    virtual BaseDictionary* extraAttributes(BaseDictionary* record) = 0;

    /// When the file was made; null if it doesn't tell.
    virtual BaseDate* bakeTimestamp() = 0;
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t mortonId) final;

protected:
    explicit WaypointsLoaderAbstract(uint8_t loaderType);

    /// The last step of opening.
    void useDatabase(SQLWrapper* database);
    SQLWrapper* database() { return database_.get(); }  ///< null when closed

    /// Reads the whole file, when a query first needs the index. False when an error kept it from some rows.
    virtual bool fillIndex(WaypointIndex& index) = 0;
    virtual std::vector<int64_t> rowsIn(const SearchBox& box) { return index_.rowsIn(box); }
    virtual std::vector<int64_t> rowsNamed(BaseString* identifier) {
        return index_.rowsNamed(orEmpty(identifier)->view());
    }
    /// More than one where several tables have that row.
    virtual WaypointRecords* recordsInRow(int64_t row) = 0;
    virtual BaseDictionary* wholeRecordAt(uint64_t mortonId) = 0;  ///< null where there is none

    /// Whether the airfield at that position is the record's. The identifier alone doesn't tell: those of small fields
    /// recur around the world, and the user may choose any word.
    static bool isAtPlaceOf(BaseDictionary* record, const BaseGeoPoint& position);

    static WaypointRecords* keepWanted(WaypointRecords* records, const WaypointTypes& types);
    /// Runs of letters, digits and characters beyond ASCII.
    static std::vector<BaseString*> wordsOf(BaseString* text);
    /// The keys of the columns that the flags name.
    static std::vector<BaseString*> searchedColumns(uint32_t searchFlags);

    const int32_t sourceNumber;  ///< no other loader has it

private:
    const uint8_t loaderType_;
    LockedObjectSlot<SQLWrapper> database_;
    WaypointIndex index_{[this](WaypointIndex& index) { return fillIndex(index); }};
};

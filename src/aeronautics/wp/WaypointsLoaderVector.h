#pragma once

#include "aeronautics/wp/WaypointsLoaderAbstract.h"

namespace Aero {
struct Waypoint;
}

/// Reads the waypoints of a vector-tile database, such as the one that travels inside the library, and gives them as
/// the records that the plain files have. The "id" of a record is the Morton id of its position.
///
/// The built-in aerodromes name their country, but not its state.
class WaypointsLoaderVector final : public Object<"WaypointsLoaderVector", WaypointsLoaderAbstract> {
public:
    WaypointsLoaderVector();

    bool open(BaseString* path) override;
    WaypointRecords* searchText(BaseString* text, uint32_t searchFlags, BaseString* country,
                                const WaypointTypes& types) override;
    WaypointRecords* waypointsOfCountry(BaseString* country, BaseString* state, const WaypointTypes& types) override;
    WaypointRecords* searchIdentifierAndName(BaseString* first, BaseString* second) override;
    WaypointRecords* runways(BaseDictionary* record) override;
    WaypointRecords* frequencies(BaseDictionary* record) override;
    BaseDictionary* extraAttributes(BaseDictionary* record) override {
        return static_cast<BaseDictionary*>(record->copy(ShareValues));
    }
    BaseDate* bakeTimestamp() override;

private:
    struct Table {
        Retained<BaseString> allRows, oneRow;  ///< queries
        uint32_t compression;
        uint32_t weight;  ///< of rows that have none

        /// Null for a damaged row.
        Aero::Waypoint* decode(BaseBuffer* blob) const;
    };
    using Test = std::function<bool(Aero::Waypoint*)>;

    bool fillIndex(WaypointIndex& index) override;
    WaypointRecords* recordsInRow(int64_t row) override;
    BaseDictionary* wholeRecordAt(uint64_t mortonId) override {
        return recordsInRow(static_cast<int64_t>(mortonId))->objectAtIndex(0);
    }

    /// False when an error kept it from some rows.
    bool forEachWaypoint(const std::function<void(int64_t row, Aero::Waypoint*)>& visit);
    WaypointRecords* recordsPassing(const Test& test);
    /// One for each table that has the row.
    std::vector<Aero::Waypoint*> waypointsInRow(int64_t row);
    /// The waypoint that a record of any file stands for.
    Aero::Waypoint* fieldOf(BaseDictionary* record);
    BaseDictionary* recordOf(int64_t row, Aero::Waypoint* waypoint) const;

    std::vector<Table> tables_;
    Retained<BaseNumber> creationTime_;
};

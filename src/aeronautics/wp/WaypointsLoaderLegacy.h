#pragma once

#include "aeronautics/wp/WaypointsLoaderAbstract.h"

/// Reads a file with the plain tables "waypoints", "runways" and "airports_frequencies", as cloud groups share them.
///
/// The waypoints must not change while it is open.
class WaypointsLoaderLegacy : public Object<"WaypointsLoaderLegacy", WaypointsLoaderAbstract> {
public:
    WaypointsLoaderLegacy();

    bool open(BaseString* path) override;
    WaypointRecords* searchText(BaseString* text, uint32_t searchFlags, BaseString* country,
                                const WaypointTypes& types) override;
    WaypointRecords* waypointsOfCountry(BaseString* country, BaseString* state, const WaypointTypes& types) override;
    WaypointRecords* searchIdentifierAndName(BaseString* first, BaseString* second) override;
    WaypointRecords* runways(BaseDictionary* record) override;
    WaypointRecords* frequencies(BaseDictionary* record) override;
    BaseDictionary* extraAttributes(BaseDictionary* record) override;
    BaseDate* bakeTimestamp() override;

    /// The attributes that a row's "data" text holds; null when it can't be read.
    static BaseDictionary* decodeData(BaseString* text);

protected:
    explicit WaypointsLoaderLegacy(uint8_t loaderType) : Object(loaderType) {}

    /// The last step of opening.
    void useFile(SQLWrapper* file);
    /// What searches select.
    virtual BaseString* columnList();
    /// The rows of "runways" or "airports_frequencies" that belong to a field, as they are stored.
    virtual WaypointRecords* rowsOfField(BaseString* table, BaseString* identifier);
    /// Empty when the query fails.
    template <class... A>
    WaypointRecords* select(BaseString* sql, const A&... arguments) {
        auto* rows = make<WaypointRecords>();
        SQLWrapper* file = database();
        if (file && !file->executeQuery(sql, arguments..., static_cast<BaseArray*>(rows))) rows->removeAllObjects();
        readPositionsIn(rows);
        return rows;
    }

private:
    /// Other programs may have stored them as texts. What is no number is no position.
    static void readPositionsIn(WaypointRecords* rows);
    bool fillIndex(WaypointIndex& index) override;
    WaypointRecords* recordsInRow(int64_t row) override;
    BaseDictionary* wholeRecordAt(uint64_t mortonId) override;

    WaypointRecords* recordsNextTo(uint64_t mortonId);
    WaypointRecords* recordsNamed(BaseString* identifier, BaseString* country);
    bool knowsFieldOf(BaseDictionary* record);
    WaypointRecords* detailsIn(BaseString* table, BaseDictionary* record);
    /// Of a table's rows, by the identifier of their field.
    WaypointIndex indexOfDetails(BaseString* table);

    WaypointIndex runwayIndex_ = indexOfDetails("runways"_S),
                  frequencyIndex_ = indexOfDetails("airports_frequencies"_S);
};

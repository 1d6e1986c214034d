#pragma once

#include "aeronautics/wp/WaypointsLoaderLegacy.h"

/// Reads the user's own waypoints, which the host may change at any time, and makes their file where it is missing.
/// When the host tells of a change, the file may be another one than before.
///
/// A damaged file is kept beside the new one; one that is only busy or unreadable stays as it is, and doesn't open.
class WaypointsLoaderUserDatabase final : public Object<"WaypointsLoaderUserDatabase", WaypointsLoaderLegacy> {
public:
    /// At `userWaypointDatabasePath`; null on failure.
    static WaypointsLoaderUserDatabase* openUserDatabase();
    WaypointsLoaderUserDatabase();

    bool open(BaseString* path) override;
    /// Null when the user has no such category.
    BaseString* customCategoryName(int32_t index);

private:
    void use(SQLWrapper* file);
    void openPresentFile();
    BaseString* columnList() override;
    WaypointRecords* rowsOfField(BaseString* table, BaseString* identifier) override;
    std::vector<int64_t> rowsIn(const SearchBox& box) override;
    std::vector<int64_t> rowsNamed(BaseString* identifier) override;

    Retained<BaseString> path_;
};

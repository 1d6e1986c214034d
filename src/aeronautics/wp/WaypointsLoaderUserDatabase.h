#pragma once

#include "aeronautics/wp/WaypointsLoaderLegacy.h"

/// Reads the user's own waypoints, which the host may change at any time, and makes their file where it is missing.
/// When the host tells of a change, the file may be another one than before. While that is out of reach, what was known
/// answers in its place.
///
/// A damaged file is kept beside the new one; one that is only busy or unreadable stays as it is, and is opened later.
class WaypointsLoaderUserDatabase final : public Object<"WaypointsLoaderUserDatabase", WaypointsLoaderLegacy> {
public:
    /// At `userWaypointDatabasePath`; null on failure.
    static WaypointsLoaderUserDatabase* openUserDatabase();
    WaypointsLoaderUserDatabase();

    bool open(BaseString* path) override;
    /// Opens the file that is there now. False while it is out of reach: nobody waits for it, and
    /// `notification::userWaypointsChanged` is posted again later.
    bool followFile();
    /// Before questions: if another program holds the file now, the answers are what was known before.
    void avoidWaiting();
    /// A permanent key: a waypoint keeps it when it is renamed, moved or renumbered, and no other ever gets it. The id
    /// may be the one that the row had before this file was first opened. Null when there is no such row.
    BaseString* identityOf(int64_t id, BaseString* identifier);
    /// Null when the waypoint was deleted.
    BaseDictionary* recordOf(BaseString* identity);
    /// Null when the user has no such category.
    BaseString* customCategoryName(int32_t index);

private:
    enum Timer : uint8_t { Telling, Remembering };

    bool openOrMake();
    void use(SQLWrapper* file);
    /// Until the file can be read again.
    void useKnownContent();
    void tellAgainLater();
    void rememberSoon();
    void remember(SQLWrapper* file);
    uint64_t identityOfPresentFile() const;
    BaseString* columnList() override;
    WaypointRecords* rowsOfField(BaseString* table, BaseString* identifier) override;
    std::vector<int64_t> rowsIn(const SearchBox& box) override;
    std::vector<int64_t> rowsNamed(BaseString* identifier) override;

    Retained<BaseString> path_;
    std::atomic<uint64_t> fileIdentity_ = 0;  ///< of the file that was opened last
    std::atomic<bool> isWaiting_ = false;     ///< until the file can be read again
    LockedObjectSlot<SQLWrapper> known_;      ///< its content, in memory
};

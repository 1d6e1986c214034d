#pragma once

#include <mutex>

#include "aeronautics/briefing/NotamsDatabaseAbstract.h"

class AreaCache;

/// The activities that their organisers announce through the web services: drone flights, parachute jumping, fireworks
/// and the like. Any thread may call.
///
/// The latest list is in memory, so that it counts whatever becomes of the disk. The file keeps it for the next start,
/// which may be without a network.
class PrivateNotamsDatabase final : public Object<"PrivateNotamsDatabase", NotamsDatabaseAbstract> {
public:
    static PrivateNotamsDatabase* shared();
    /// Opens the file, and switches the circles on.
    explicit PrivateNotamsDatabase(BaseString* folder = nullptr);
    ~PrivateNotamsDatabase() override;

    /// Has the list fetched, unless that was tried within the last two minutes, and doesn't wait for it. Tries again to
    /// open a file that could not be opened, and to store a list that could not be stored.
    void refreshIfDue();
    /// Replaces all rows by what the cache holds, in one step. The disk is spared where nothing has changed.
    void registerPrivateNotams(AreaCache* cache);

    /// The user's own activities are included however far ahead they begin. Over unknown terrain a height above ground
    /// has no top: infinity.
    BaseArray* activitiesWithTopsInArea(const BaseGeoRect& area, double beginBefore, double endAfter) override;
    BaseString* iconNameForRow(BaseDictionary* row) override;

    /// The number of the row's activity, from 0 to 12. One that is not known here counts as 0, "other".
    static int32_t activityOf(BaseDictionary* row);
    /// In metres.
    static double radiusOf(BaseDictionary* row);

private:
    BaseString* databasePath(BaseString* folder) const override;
    BaseString* creationScript() const override;
    BaseString* areaQuery() const override;
    SQLWrapper* databaseOf(BaseArray* activities);
    void storeLatest();

    const Retained<BaseString> folder_;
    const Retained<AreaCache> cache_;

    std::mutex refreshing_;       ///< guards what follows
    Retained<SQLWrapper> file_;   ///< null while it can't be opened
    Retained<BaseArray> latest_;  ///< null as long as the file's activities are shown
    bool isStored_ = false;       ///< the latest list
    int64_t latestRowId_ = 0;
};

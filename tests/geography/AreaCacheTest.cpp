#include "geography/AreaCache.h"

#include <gtest/gtest.h>

#include <atomic>

#include "core/values/PretendingTime.h"
#include "fixtures/eventually.h"

namespace {

struct Search {
    BaseGeoPoint centre;
    double radius;
};

/// What a cache did; outlives it.
struct Record {
    std::vector<Search> searches;
    bool fails = false;
    std::atomic<int> updates = 0, deaths = 0;
};

class RecordingCache final : public AreaCache {
public:
    RecordingCache(Record& record, bool isSynchronous) : AreaCache(isSynchronous), record(record) {}
    ~RecordingCache() override { ++record.deaths; }

    Record& record;

protected:
    BaseArray* updateCacheForCoordinates(const BaseGeoPoint& centre, double radius) override {
        record.searches.push_back({centre, radius});
        return record.fails ? nullptr : Array(static_cast<int>(record.searches.size()));
    }
    void cacheDidUpdate() override { ++record.updates; }
};

/// Moves away from (0, 0) by metres.
BaseGeoPoint east(double metres) { return {metres / metresPerDegree, 0}; }

}  // namespace

TEST(AreaCache, SearchesOnlyWhenTheCircleIsLeft) {
    Record record;
    const BaseAutoreleaseInstance pool;  // the cache goes before its record
    auto* cache = make<RecordingCache>(record, true);
    cache->setMaxRadius(10000);
    const struct {
        double distance, radius;
        size_t searches;
        double searchedRadius;
    } steps[] = {
        {0, 5000, 1, 6650},      {1000, 5000, 1, 6650}, {2000, 5000, 2, 6650},
        {2000, 20000, 3, 10000}, {NAN, 5000, 3, 10000},
    };
    for (const auto& step : steps) {
        cache->updateForPosition(east(step.distance), step.radius);
        ASSERT_EQ(record.searches.size(), step.searches) << step.distance;
        EXPECT_DOUBLE_EQ(record.searches.back().radius, step.searchedRadius);
    }
    EXPECT_EQ(cache->cachedObjects()->intAtIndex(0), 3);

    cache->updateForPosition(east(2000), 1000, true);
    EXPECT_EQ(record.searches.size(), 4u) << "forced";
    cache->setMaxRadius(20000);
    EXPECT_EQ(cache->cachedObjects()->count(), 0u);
    cache->updateForPosition(east(2000), 1000);
    EXPECT_EQ(record.searches.size(), 5u) << "flushed";

    record.fails = true;
    cache->updateForPosition(east(2000), 1000, true);
    EXPECT_EQ(cache->cachedObjects(), nullptr);
}

TEST(AreaCache, SearchesAgainWhenTheObjectsAreTooOld) {
    Record record;
    const BaseAutoreleaseInstance pool;  // the cache goes before its record
    auto* cache = make<RecordingCache>(record, true);
    cache->setMaxRadius(10000);
    cache->setValidityTimeout(60);
    const auto updateAt = [&](double seconds) {
        PretendingTime::shared().setInstance(make<PretendingTime>(0, 1e9 + seconds, 0));
        cache->updateForPosition(east(0), 5000);
        PretendingTime::shared().setInstance(nullptr);
        return record.searches.size();
    };
    EXPECT_EQ(updateAt(0), 1u);
    EXPECT_EQ(updateAt(59), 1u);
    EXPECT_EQ(updateAt(61), 2u);
}

TEST(AreaCache, MayDieInItsOwnSearch) {
    Record record;
    {
        BaseAutoreleaseInstance pool;
        auto* cache = make<RecordingCache>(record, false);
        cache->setMaxRadius(10000);
        cache->updateForPosition(east(0), 5000);
    }
    ASSERT_TRUE(eventually([&] { return record.updates == 1 && record.deaths == 1; }));
    EXPECT_EQ(record.searches.size(), 1u);
}

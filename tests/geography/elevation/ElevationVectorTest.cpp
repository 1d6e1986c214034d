/*
 * Checks the terrain profile along a leg and in the corridor beside it, from sampling through the
 * cache to the values shown. A test installs a made-up terrain as the shared sampler, gives a
 * vector its end points and reads heights back; vectors made with true may deliver long legs
 * later, so those tests wait. The shared sampler and the cache folder are global, and the fixture
 * exchanges both before and after each test. The terrain has to be installed before the points are
 * set, because that starts the sampling.
 */
#include "geography/elevation/ElevationVector.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

/// Terrain that a test makes up.
class TestTerrain final : public Object<"TestTerrain", ElevationSampler> {
public:
    using Height = std::function<double(const BaseGeoPoint&)>;

    // Counts living terrains, so that the temporary folder can wait for the last one to go.
    explicit TestTerrain(Height height) : height(std::move(height)) { inUse++; }
    ~TestTerrain() override { inUse--; }

    double elevationAtPoint(const BaseGeoPoint& point) override {
        // Tests compare this count to tell sampling from reading the cache. It is atomic because
        // vectors may sample on another thread.
        lookups++;
        return height(point);
    }
    std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>*) override { return {0, 0}; }
    BaseString* configurationId(BaseString*) override { return configuration; }

    static inline std::atomic<int> inUse = 0;
    const Height height;
    std::atomic<int> lookups = 0;
    // Stored legs are filed under this text. Every terrain starts with the same one, so a new
    // terrain is served the legs stored for an earlier one until its text is changed.
    Retained<BaseString> configuration = "first"_S;
};

/// Each test has an empty cache folder and no terrain of others.
class ElevationVectors : public testing::Test {
protected:
    ElevationVectors() {
        setMainThread();
        StoragePaths::setPathForKey(str(folder.path()), "sp_path_key_cache"_S);
        ElevationSampler::setSharedSampler(make<ElevationSamplerDummy>());
    }
    ~ElevationVectors() override {
        StoragePaths::setPathForKey(cacheFolderBefore, "sp_path_key_cache"_S);
        // Lets go of the test's terrain before the members are destroyed; otherwise the folder
        // would wait for it without end.
        ElevationSampler::setSharedSampler(make<ElevationSamplerDummy>());
    }

    TestTerrain* useTerrain(TestTerrain::Height height) {
        auto* terrain = make<TestTerrain>(std::move(height));
        ElevationSampler::setSharedSampler(terrain);
        return terrain;
    }

    /// Samplers write to the cache until they are gone.
    struct Folder : TemporaryFolder {
        // Runs before the destructor of the base, so the folder still exists while a terrain is in
        // use.
        ~Folder() {
            while (TestTerrain::inUse > 0) std::this_thread::yield();
        }
    };
    // Members are initialised in the order of declaration and before the constructor's body, so
    // this still sees the path from before the test.
    const Retained<BaseString> cacheFolderBefore = StoragePaths::existingPathForKey("sp_path_key_cache"_S);
    const Folder folder;
    // Declared last and thus destroyed first: objects held by the pool are released before the
    // folder waits for the terrains to go.
    BaseAutoreleaseInstance pool;
};

constexpr double degree = 111226.3;  // metres

/// A leg along the equator from the prime meridian.
void setLegEast(ElevationVector* vector, double metres, double width = 0, bool extends = false) {
    vector->setPoints({0, 0}, {metres / degree, 0}, width, extends);
}

}  // namespace

// The terrain is as high as its distance from the prime meridian in metres, so the highest value
// tells where the last sample lies. 5999 m take 100 samples, the last at 99 * 60 = 5940 m. 99999 m
// would need more than 1024, so the spacing grows and the last one lies about 49 m before the end.
// A leg of no length has no samples, yet is not incomplete.
TEST_F(ElevationVectors, HaveASampleForEvery60MetresUpTo1024) {
    useTerrain([](const BaseGeoPoint& point) { return point.longitude * degree; });
    const struct {
        double metres;
        uint32_t samples;
        double highest;  ///< the last place that is sampled
    } cases[] = {{0, 0, invalidElevation}, {59, 1, 0}, {5999, 100, 5940}, {99999, 1024, 99999 * 2047 / 2048.0}};
    for (const auto& c : cases) {
        auto* vector = make<ElevationVector>(false);
        setLegEast(vector, c.metres);
        EXPECT_EQ(vector->sampleCount(), c.samples) << c.metres;
        EXPECT_NEAR(vector->getSamples().maxElevation, c.highest, 1) << c.metres;
        EXPECT_NEAR(vector->elevationAtFraction(1), c.highest, 1) << c.metres;
        EXPECT_FALSE(vector->isIncomplete()) << c.metres;
    }
}

TEST_F(ElevationVectors, SeeWhatLiesBesideTheWay) {
    // A ridge 900 m north of the way, and a peak 400 m behind its end.
    useTerrain([](const BaseGeoPoint& point) {
        if (point.longitude * degree > 6300) return 3000.0;
        return point.latitude * degree > 900 ? 1000.0 : 100.0;
    });
    auto* vector = make<ElevationVector>(false);
    // The width counts both sides: 1200 m reach 600 m north and miss the ridge, 2000 m reach 1000
    // m and meet it.
    setLegEast(vector, 6000, 1200);
    EXPECT_EQ(vector->getSamples().maxCorridor, 100);
    vector->setWidth(2000, false);
    EXPECT_EQ(vector->getSamples().maxElevation, 100);
    EXPECT_EQ(vector->getSamples().maxCorridor, 1000);
    // With a corridor the height at a fraction is that of the corridor, not the 100 m on the line
    // itself.
    EXPECT_EQ(vector->elevationAtFraction(0.5), 1000);
    // The end of the leg is at 6000 m, so terrain beyond 6300 m is met when the corridor extends
    // past it.
    vector->setWidth(2000, true);
    EXPECT_EQ(vector->getSamples().maxCorridor, 3000);
}

TEST_F(ElevationVectors, StayInTheCorridorAtTheAntimeridian) {
    useTerrain([](const BaseGeoPoint& point) {
        // Gives 5 m within one degree of the antimeridian and 9000 m elsewhere. A corridor point
        // placed between 179.99 and -179.99 by a plain mean would land near longitude 0 and show
        // up as 9000.
        return std::abs(degreesFrom(-180, point.longitude - 180)) < 1 ? 5.0 : 9000.0;
    });
    auto* vector = make<ElevationVector>(false);
    vector->setPoints({180, -0.1}, {180, 0.1}, 2000, false);
    EXPECT_EQ(vector->getSamples().maxCorridor, 5);
}

TEST_F(ElevationVectors, TellMissingTerrainFromNone) {
    // Terrain is known up to 3000 m east. The first leg runs out of it, the second goes north and
    // stays within, and the third ends at 2500 m, so that just its extension leaves it.
    useTerrain([](const BaseGeoPoint& point) { return point.longitude * degree < 3000 ? 7 : invalidElevation; });
    auto* vector = make<ElevationVector>(false);
    setLegEast(vector, 6000);
    EXPECT_TRUE(vector->isIncomplete());
    EXPECT_EQ(vector->elevationAtFraction(0), 7);
    EXPECT_EQ(vector->elevationAtFraction(1), invalidElevation);

    vector->setPoints({0, 0}, {0, 0.05}, 2000, false);
    EXPECT_FALSE(vector->isIncomplete());
    vector->setPoints({0, 0}, {2500 / degree, 0}, 2000, true);
    EXPECT_TRUE(vector->isIncomplete()) << "behind the end";

    setLegEast(vector, 6000);
    ElevationSampler::setSharedSampler(make<ElevationSamplerDummy>());
    // Exchanging the sampler is followed by an explicit update, which samples the same leg again.
    vector->update();
    EXPECT_TRUE(vector->isIncomplete()) << "nobody knows any terrain";
    EXPECT_EQ(vector->elevationAtFraction(0), invalidElevation);
}

// The southern side of the corridor has a gap and the northern side a peak. Neither kind of gap
// may hide the peak; NAN is the harder one, because each comparison with it is false and a plain
// maximum can get stuck on it. An invalid elevation marks the vector as incomplete, NAN does not.
TEST_F(ElevationVectors, LoseNoPeakBesideAGap) {
    const struct {
        double gap;
        bool isMissing;
    } cases[] = {{invalidElevation, true}, {NAN, false}};
    for (const auto& c : cases) {
        useTerrain([&](const BaseGeoPoint& point) {
            const double north = point.latitude * degree;
            return north < -500 ? c.gap : north > 250 && north < 350 ? 4000 : 100;
        });
        auto* vector = make<ElevationVector>(false);
        setLegEast(vector, 1200, 2000);
        EXPECT_EQ(vector->elevationAtFraction(0.5), 4000);
        EXPECT_EQ(vector->getSamples().maxCorridor, 4000);
        EXPECT_EQ(vector->getSamples().maxElevation, 100);
        EXPECT_EQ(vector->isIncomplete(), c.isMissing);
    }
}

TEST_F(ElevationVectors, LimitTheirWidth) {
    auto* vector = make<ElevationVector>(false);
    // Widths are kept from 0 to 100000 m, and NAN becomes 0 instead of spreading into the
    // geometry.
    for (const auto& [width, limited] : {std::pair(150000.0, 100000.0), {-5.0, 0.0}, {NAN, 0.0}}) {
        vector->setWidth(width, false);
        EXPECT_EQ(vector->getGeometry().width, limited);
    }
    EXPECT_EQ(vector->elevationAtFraction(0.5), invalidElevation);
    // A vector that never got points is incomplete, unlike one whose leg has no length.
    EXPECT_TRUE(vector->isIncomplete());
}

TEST_F(ElevationVectors, ComeLaterWhenTheyAreLongAndFromTheCacheAfterwards) {
    auto* terrain = useTerrain([](const BaseGeoPoint&) { return 100; });
    auto* vector = make<ElevationVector>(true);
    auto* twin = make<ElevationVector>(true);
    setLegEast(vector, 5999);
    setLegEast(twin, 5999);
    EXPECT_TRUE(runsUntil([&] { return vector->isFullyLoaded() && twin->isFullyLoaded(); }));
    EXPECT_EQ(twin->elevationAtFraction(0.5), 100);
    // One leg of 5999 m needs 100 lookups. Two vectors asked for it, so the second got its samples
    // without looking up terrain again.
    EXPECT_EQ(terrain->lookups, 100);

    // The new terrain is 200 m high but has the same configuration as the last, so the stored 100
    // m still hold. After the configuration changes, update has to sample anew.
    terrain = useTerrain([](const BaseGeoPoint&) { return 200; });
    auto* later = make<ElevationVector>(true);
    setLegEast(later, 5999);
    EXPECT_TRUE(later->isFullyLoaded()) << "its leg was stored for the vectors before";
    EXPECT_EQ(later->elevationAtFraction(0.5), 100);

    terrain->configuration = "changed"_S;
    later->update();
    EXPECT_TRUE(runsUntil([&] { return later->elevationAtFraction(0.5) == 200; }));
}

TEST_F(ElevationVectors, ComeLaterWhileTheCacheIsBeingWritten) {
    auto* terrain = useTerrain([](const BaseGeoPoint&) { return 100; });
    auto* vector = make<ElevationVector>(true);
    setLegEast(vector, 5999);
    EXPECT_TRUE(runsUntil([&] { return vector->isFullyLoaded(); }));

    // Opens the file that the cache uses, so that its lock can be held against the vector.
    const Retained database = SQLWrapper::open(str(folder.path("elevation_sampler.db")), SQLMode::ReadWrite);
    std::atomic<bool> isBusy = false, hasGoneOn = false;
    // Holds the lock from isBusy until hasGoneOn. Both flags are locals captured by reference, so
    // the thread is joined before they go.
    std::thread writer([&] {
        const auto lock = database->scopedLock();
        isBusy = true;
        eventually([&] { return hasGoneOn.load(); });
    });
    EXPECT_TRUE(eventually([&] { return isBusy.load(); }));
    auto* later = make<ElevationVector>(true);
    // Has to return while the lock is held. Waiting for it here would block the very thread that
    // sets hasGoneOn.
    setLegEast(later, 5999);
    EXPECT_FALSE(later->isFullyLoaded());
    hasGoneOn = true;
    writer.join();
    EXPECT_TRUE(runsUntil([&] { return later->isFullyLoaded(); }));
    // Still the lookups of the first vector: the late one waited for the cache and did not sample
    // in its place.
    EXPECT_EQ(terrain->lookups, 100);
}

TEST_F(ElevationVectors, KeepNothingOfALegThatWasReplacedMeanwhile) {
    std::atomic<bool> isReplaced = false;
    auto* terrain = useTerrain([&](const BaseGeoPoint& point) {
        while (!isReplaced) std::this_thread::yield();
        return point.latitude > 1 ? 500 : 100;
    });
    auto* vector = make<ElevationVector>(true);
    setLegEast(vector, 5999);
    // Without this wait the points might be replaced before sampling began, and nothing would be
    // under way to discard.
    EXPECT_TRUE(runsUntil([&] { return terrain->lookups > 0; }));
    vector->setPoints({0, 2}, {0.05, 2}, 0, false);
    isReplaced = true;
    EXPECT_TRUE(runsUntil([&] { return vector->isFullyLoaded(); }));
    // The old leg is 100 m high and the new one 500 m, so a single 100 would be left over from the
    // old.
    for (const double elevation : vector->getSamples().elevations) EXPECT_EQ(elevation, 500);

    // A second vector on the same leg shows that the old samples were not stored under the new leg
    // either.
    auto* later = make<ElevationVector>(true);
    later->setPoints({0, 2}, {0.05, 2}, 0, false);
    EXPECT_TRUE(runsUntil([&] { return later->elevationAtFraction(0) == 500; }));
}

TEST_F(ElevationVectors, AreSampledAgainWhenMissingTerrainArrives) {
    double height = invalidElevation;
    auto* terrain = useTerrain([&](const BaseGeoPoint&) { return height; });
    auto* vector = make<ElevationVector>(true);
    setLegEast(vector, 6000);
    // Fully loaded means that sampling is over, even if terrain was missing. The height is a plain
    // double, so it changes after this point, when no sampling reads it.
    EXPECT_TRUE(runsUntil([&] { return vector->isFullyLoaded(); }));
    EXPECT_TRUE(vector->isIncomplete());

    height = 300;
    // Under the old configuration the stored samples without terrain would still be valid. The
    // notification alone then makes the vector sample again, as update is not called.
    terrain->configuration = "arrived"_S;
    NotificationCenter::notify(notification::elevationChanged, nullptr, terrain);
    EXPECT_TRUE(runsUntil([&] { return !vector->isIncomplete(); }));
    EXPECT_EQ(vector->elevationAtFraction(0), 300);
}

TEST_F(ElevationVectors, MakeRoomInAFullCache) {
    // Constructed before the rows are inserted, since the statement needs the table to exist.
    ElevationCache cache;
    const Retained database = SQLWrapper::open(str(folder.path("elevation_sampler.db")), SQLMode::ReadWrite);
    database->executeQuery(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2048) "
        "INSERT INTO vectors (vector_id, timestamp) SELECT i, i FROM n"_S);
    const SampledLeg sampled{{{1, 2}, {3, 4}, 60, true}, {{5, 6}, {7, 8}, 6, 8, true}};
    EXPECT_TRUE(cache.store(sampled, "terrain"_S));
    int count = 0, oldest = 0;
    database->executeQuery("SELECT count(*), min(timestamp) FROM vectors"_S, &count, &oldest);
    // Storing into a cache of 2048 rows drops the 128 oldest and adds one, which leaves 1921.
    // Timestamps 1 to 128 are gone, so the oldest is 129.
    EXPECT_EQ(count, 2048 - 128 + 1);
    EXPECT_EQ(oldest, 129);

    const auto loaded = cache.load(sampled.leg.identifier(), "terrain"_S);
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->leg.isEqual(sampled.leg));
    EXPECT_EQ(loaded->profile.elevations, sampled.profile.elevations);
    EXPECT_EQ(loaded->profile.corridor, sampled.profile.corridor);
    EXPECT_TRUE(loaded->profile.hasInvalid);
    // The same leg is not found under another terrain's configuration.
    EXPECT_FALSE(cache.load(sampled.leg.identifier(), "other terrain"_S));
}

TEST_F(ElevationVectors, DoNotShowTheLastLegsTerrainWhileTheNextIsSampled) {
    // Shared and captured by value, because the terrain can outlive this test's body: it is let go
    // in the fixture's destructor, when locals are gone.
    const auto isOpen = std::make_shared<std::atomic<bool>>(false);
    useTerrain([=](const BaseGeoPoint& point) {
        if (point.latitude < 1) return 10.0;
        eventually([=] { return isOpen->load(); });
        return 4000.0;
    });
    auto *vector = make<ElevationVector>(true), *ahead = make<ElevationVector>(true);
    setLegEast(vector, 600);
    // A leg of 600 m is ready at once, even in a vector that may deliver later.
    ASSERT_EQ(vector->elevationAtFraction(0.5), 10);
    ahead->setPoints({0, 40}, {0.1, 40}, 0, false);  // keeps the queue busy
    vector->setPoints({0, 46}, {0.1, 46}, 0, false);
    EXPECT_FALSE(vector->isFullyLoaded());
    // The 10 m of the former leg must be gone as soon as the points change, or a pilot would see
    // low terrain where 4000 m are still to come.
    EXPECT_EQ(vector->elevationAtFraction(0.5), invalidElevation);
    *isOpen = true;
    EXPECT_TRUE(eventually([&] { return vector->elevationAtFraction(0.5) == 4000; }));
}

/*
 * Checks the warning colours that the map paints on ground near or above the aircraft's altitude.
 * A scripted source supplies a surface whose single height texel says 1200 m, the shared vehicle
 * supplies the altitudes, and the middle pixel shows which colour came out. The unpainted colour
 * has to be read before that source is added, because the last case compares with it.
 */
#include "aeronautics/vehicleKeys.h"
#include "core/values/HalfFloat.h"
#include "fixtures/HostedMap.h"
#include "geography/tiles/TileCubic.h"
#include "sensors/vehicle/Vehicle.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace {

/// A map of a world that is 1200 m high everywhere, and an aircraft that no sensor feeds.
class TerrainAwareness : public HostedMap {
protected:
    // The vehicle is shared by the whole process, so its values are cleared before and after a
    // test; an altitude left behind would otherwise decide the colour.
    TerrainAwareness() { Vehicle::shared()->clearValues(); }
    ~TerrainAwareness() override { Vehicle::shared()->clearValues(); }

    static BaseDictionary* plateau(TileAbstract* tile) {
        constexpr int64_t textureId = 1;
        const uint16_t metres = HalfHelper::floatToHalf(1200);
        const uint8_t layer = VectorEngineLuaStyle::sharedInstance()->layerForOrder(8'000);
        auto* surface = VectorEngineUtilities::createTileSurfaceData(checkedCast<TileCubic>(tile), 0, nullptr, layer,
                                                                     textureId, 0, false);
        surface->setTerrainAwareness();
        return Dict("surface"_S, Array(surface), "texture"_S,
                    Array(VectorEngineTextureData::createHalfFloat(textureId, 1, 1, &metres)));
    }
};

}  // namespace

TEST_F(TerrainAwareness, WarnsByTheAircraftsLowestAltitudeAndSaysNothingWithoutOne) {
    using P = ScenePicture;
    start();
    settle();
    const uint32_t unpainted = colorAt(middle);
    background()->addSource(make<ScriptedLoader>(plateau));
    settle();
    {
        const MapsContext context(window);
        VEScene::setTerrainAwarenessColors({{{0, 1, 0, 1}, {0, 0, 1, 1}, {1, 0, 0, 1}}}, 100);
    }

    const double none = std::nan("");
    // With the ground at 1200 m and a band of 100 m, 2000 is clear of it (green), 1250 is 50 m
    // above (blue) and 1150 lies below (red). In the third case the barometer's 1400 alone would
    // give green, so red shows that the lower value counts.
    const struct {
        double ofPosition, ofBarometer;
        uint32_t color;
    } cases[] = {{2000, none, P::green}, {1250, none, P::blue}, {1150, 1400, P::red}, {none, none, unpainted}};
    for (const auto& c : cases) {
        EXPECT_TRUE(framesUntil([&] {
            Vehicle::shared()->setValue(vehicleKey::altitude, c.ofPosition);  // again and again, or they would go stale
            Vehicle::shared()->setValue(vehicleKey::pressureAltitude, c.ofBarometer);
            return colorAt(middle) == c.color;
        })) << c.ofPosition;
    }
}

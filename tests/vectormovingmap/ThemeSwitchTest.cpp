/*
 * Watches the map change from the dark theme to satellite images and checks that no frame looked
 * at on the way is much brighter than both ends. Brightness is a mean over a grid of pixels, taken
 * at night, in the frames in between and on the complete satellite picture.
 */
#include "fixtures/MapOfTheSampleWorld.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectordataengine/styles/mapType.h"

namespace {

using ThemeSwitch = MapOfTheSampleWorld;

// Reads one green value per 8 x 8 pixels of a 480 x 520 area, which gives 60 columns and 65 rows;
// the divisor has to change together with the loops.
double brightnessOf(const ScenePicture& picture) {
    double sum = 0;
    for (uint32_t y = 0; y < 520; y += 8)
        for (uint32_t x = 0; x < 480; x += 8) sum += picture.at(x, y, ScenePicture::Green);
    return sum / (65 * 60);
}

}  // namespace

TEST_F(ThemeSwitch, TheNightStaysUntilTheSatellitePictureIsThere) {
    settings.set(setting::darkMode, true);
    WorldServer server(startTime);
    server.recordRequests();
    startWith(server);
    const double night = brightnessOf(completePicture(server));

    settings.set(mapType::keyPath, int32_t{mapType::Satellite});
    double brightest = 0;
    const auto hasPicture = [] {
        for (auto* loader : *background()->getSourcesList())
            if (loader->type == VectorLoaderAbstract::kSatelliteImages) return loader->loadedTileCount > 0;
        return false;
    };
    const auto look = [&] {
        const ScenePicture shown = picture();
        if (brightnessOf(shown) > brightest) shown.keepAs("brightest on the way");
        brightest = std::max(brightest, brightnessOf(shown));
        return hasPicture();
    };
    EXPECT_TRUE(framesUntil(look));
    // A flash could still come after the first tile has loaded, so five more seconds are watched.
    // look() stands first because && would otherwise skip the measurement until the time is up.
    const double end = frameTime() + 5;
    EXPECT_TRUE(framesUntil([&] { return look() && frameTime() > end; }));
    const double satellite = brightnessOf(completePicture(server));
    picture().keepAs("satellite");
    EXPECT_LT(brightest, std::max(night, satellite) + 12) << "no flash";
}

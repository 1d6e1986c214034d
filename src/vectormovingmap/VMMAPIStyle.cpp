/*
 * Carries the style sheet's settings for the whole map over to the camera, the scene, the root
 * view and the elevation chart. One table pairs the name of each section with the function that
 * applies its first style. It is gone through twice: after a sheet is loaded, just to have the
 * sections made, and in `applyStyle`, to put them into force. A section without a style leaves the
 * earlier settings as they are. Several setters are static and so reach beyond this map's scene.
 */
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseScreen.h"
#include "graphics/layers/OGLLayerView.h"
#include "graphics/layers/OGLTheme.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/camera/VMMCamera.h"

namespace {

using Style = VEStyleFactory::Style;

/// Stands for a value that the sheet leaves out.
constexpr double missing = -1000;

float floatForKey(BaseDictionary* values, BaseString* key, double fallback) {
    return static_cast<float>(values->doubleForKey(key, fallback));
}

// Read as 64 bits, because a colour such as 0xFF000000 is 4278190080 and too large for a signed
// 32-bit number.
uint32_t packedColorAt(BaseArray* values, uint32_t index) {
    return static_cast<uint32_t>(values->longLongAtIndex(index));
}

void applyInertia(Style* style, VMMCamera* camera) {
    auto* inertia = style->misc()->objectForKey<BaseDictionary>("inertia"_S);
    // Without the table the camera keeps its parameters. With it they are all replaced together,
    // not merged with those in force.
    if (!inertia) return;
    const auto value = [=](BaseString* key) { return inertia->doubleForKey(key); };
    camera->setAnimationParameters({.duration = value("animTime"_S),
                                    .exponent = value("animExp"_S),
                                    .location = {value("locSpdMul"_S), value("locDmpExp"_S)},
                                    .rotation = {value("rotSpdMul"_S), value("rotDmpExp"_S)},
                                    .distance = {value("dstSpdMul"_S), value("dstDmpExp"_S)}});
}

void applyTerrainShading(BaseDictionary* values) {
    const float most = floatForKey(values, "bmax"_S, missing), middle = floatForKey(values, "bmid"_S, missing),
                least = floatForKey(values, "bmin"_S, missing);
    // All three or none: a sheet that gives only two of them leaves the shading unchanged. The
    // marker -1000 is exact as a float, so comparing it with the double works.
    if (most != missing && middle != missing && least != missing) VEScene::setHillShading(most, middle, least);

    BaseArray* pairs = values->arrayForKey("colElevTable"_S);
    std::vector<VEShaders::HeightColor> table;
    // The list alternates between colour and height. Five entries give the pairs (0, 1) and (2,
    // 3), and the odd last one is dropped. Writing `i + 1 < count` also holds for an empty list,
    // where an unsigned `count - 1` would wrap around.
    for (uint32_t i = 0; i + 1 < pairs->count(); i += 2) {
        const ColorRGBA color = colorFromTransparencyARGB(packedColorAt(pairs, i));
        table.push_back({color.r, color.g, color.b, static_cast<float>(pairs->doubleAtIndex(i + 1))});
    }
    // Set even when it is empty, so the colours of an earlier sheet don't outlast a section that
    // lists none.
    VEScene::setHeightColorTable(table);
}

void applyTerrainAwareness(BaseDictionary* values) {
    const float tolerance = floatForKey(values, "tolerance"_S, missing);
    BaseArray* colors = values->arrayForKey("colors"_S);
    // Written as a negation so that NaN is turned away along with the marker for a missing value.
    // A tolerance of 0 is valid. Any number of colours but three changes nothing.
    if (!(tolerance >= 0) || colors->count() != 3) return;
    const auto color = [=](uint32_t index) { return colorFromTransparencyARGB(packedColorAt(colors, index)); };
    VEScene::setTerrainAwarenessColors({color(0), color(1), color(2)}, tolerance);
}

void applyElevationChart() {
    // Asked for by name, since the section's first style, which led here, need not be this one.
    Style* sky = VectorEngineLuaStyle::sharedInstance()->getStyle("ElevationChart"_S, "Sky"_S);
    if (!sky) return;
    const auto color = [=](BaseString* key) {
        // The top byte counts transparency, not opacity: 0xFF is invisible and 0 is solid. A
        // colour that the sheet leaves out is thus not drawn.
        constexpr int64_t transparent = 0xFF000000;
        return BaseColor::colorWithRGBValue(static_cast<uint32_t>(sky->dictionary()->longLongForKey(key, transparent)));
    };
    OGLTheme::sharedInstance()->setElevationBackgroundColor(color("color"_S));
    OGLTheme::sharedInstance()->setElevationBackgroundColor2(color("color2"_S));
    // Sent after both colours are set, so that whoever redraws on it finds the new pair.
    NotificationCenter::notify(notification::elevationChartStyleChanged);
}

/// What the sections are applied to.
struct Map {
    VMMCamera* camera;
    OGLLayerView* rootView;  ///< null once it is gone
    VEScene* scene;
};

/// A section of the sheet about the map as a whole, and what its first style changes.
struct Section {
    BaseString* name;
    // A plain function pointer, so the lambdas below can't capture anything and get all they need
    // through `Map`.
    void (*apply)(Style* style, const Map& map);
};

// An entry with an empty function still has a use: `followStyle` has its section made ahead of
// time.
const Section sections[] = {
    {"Camera"_S, [](Style* style, const Map& map) { applyInertia(style, map.camera); }},
    {"UniverseBackground"_S,
     [](Style* style, const Map& map) {
         if (map.rootView) map.rootView->clearColor = BaseColor::colorWithRGBValue(style->packedColor());
     }},
    {"EarthBackground"_S, [](Style*, const Map&) {}},  // the scene's content asks for it
    {"Raycaster"_S,
     [](Style* style, const Map&) {
         // The tolerance is given in points: the default of 32 becomes 64 pixels on a screen with
         // scale 2.
         VEScene::setMinimumHitSize(static_cast<float>(style->misc()->doubleForKey("pointsTolerance"_S, 32) *
                                                       BaseScreen::sharedInstance()->getScale()));
     }},
    {"TerrainShader"_S, [](Style* style, const Map&) { applyTerrainShading(style->misc()); }},
    {"TerrainAwareness"_S, [](Style* style, const Map&) { applyTerrainAwareness(style->misc()); }},
    {"ElevationChart"_S, [](Style*, const Map&) { applyElevationChart(); }},
    {"StyledLinesAnim"_S,
     [](Style* style, const Map& map) { map.scene->animationSpeed = floatForKey(style->misc(), "freq"_S, 1); }},
};

}  // namespace

void VMMAPI::followStyle() {
    // A section is made when it is first asked for, by a Lua that the workers keep busy. The thread that has loaded the
    // sheet asks first, so that the main thread needn't wait for them.
    const auto makeSections = [](NotificationMessage& message) {
        auto* sheet = message.sender<VectorEngineLuaStyle>();  // the shared instance may still be in the making
        if (!sheet) return;
        // The result is dropped on purpose; the call is there to have the section made.
        for (const Section& section : sections) sheet->stylesForClass(section.name);
    };
    // Delivery has to be synchronous to stay on the thread that loaded the sheet.
    NotificationCenter::subscribeLambda(this, notification::mapStyleReloaded, makeSections, NotifySync);
}

void VMMAPI::applyStyle() {
    const Map map{getCamera(), getRootView(), scene_};
    for (const Section& section : sections)
        if (Style* style = VectorEngineLuaStyle::sharedInstance()->firstStyle(section.name)) section.apply(style, map);
}

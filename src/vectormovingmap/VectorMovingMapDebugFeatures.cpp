/*
 * Puts debug buttons on the map and shows figures about its speed and its airspaces. Some buttons
 * only flip a flag, which is read later by the frame's update or by the controller; others act at
 * once. The airspace figures are handed in through the counting methods and wait in the fields
 * until a frame writes them to the console.
 */
#include "vectormovingmap/VectorMovingMapDebugFeatures.h"

#include <unordered_set>

#include "core/text/Format.h"
#include "core/values/BaseColor.h"
#include "core/values/BaseScreen.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectordataengine/styles/mapType.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"
#include "vectormovingmap/drawing/VMMDraw.h"

using DebugFeatures = VectorMovingMapDebugFeatures;

DebugFeatures::VectorMovingMapDebugFeatures(Host* mapLayer, VMMAPI* api, VectorEngineDebugButtons* buttons)
    : Object(mapLayer, api), fpsGroup_(scene->getRenderGroup2D("bigFPS"_S, true, 100)) {
    const auto addButton = [&](BaseString* title, bool isToggle, void (*action)(DebugFeatures&)) {
        // The button may outlive this object, hence the weak pointer. Some actions use apiObject()
        // unchecked, so nothing runs once the API object is gone.
        const auto act = [weakSelf = Weak(this), action](uint32_t) {
            if (auto* self = weakSelf.get(); self && self->apiObject()) action(*self);
        };
        buttons->addButton(title, act, isToggle);
    };
    addButton("Loader freeze"_S, true, [](DebugFeatures& self) { self.loaderFrozen_ = !self.loaderFrozen_; });
    addButton("Background mode"_S, false, [](DebugFeatures& self) { self.nextBackgroundMode(); });
    addButton("Big FPS"_S, true, [](DebugFeatures& self) { self.bigFpsShown_ = !self.bigFpsShown_; });
    addButton("OSM Test lines"_S, true, [](DebugFeatures& self) { self.toggleTestLines(); });
    addButton("Anim Test"_S, false, [](DebugFeatures& self) { self.apiObject()->getScriptedCamera()->toggle(); });
}

DebugFeatures::~VectorMovingMapDebugFeatures() = default;

void DebugFeatures::nextBackgroundMode() {
    backgroundMode_ = (backgroundMode_ + 1) % 3;
    // Both settings are written at each step, so that leaving a mode also undoes it: from 1 to 2
    // the map turns to satellite and dark mode goes off, and from 2 to 0 the map type returns to
    // the default.
    mapType::set(backgroundMode_ == 2 ? mapType::Satellite : mapType::Default);
    ConfigurationManager::sharedInstance()->setValue(setting::darkMode, backgroundMode_ == 1);
}

void DebugFeatures::toggleTestLines() {
    testLinesShown_ = !testLinesShown_;
    VMMDraw* layer = apiObject()->getUserLayer(10000);
    for (int32_t i = 1; i <= 12; ++i) {
        BaseString* name = formatted("testLine%02d", i);
        layer->removeLine(name);
        if (!testLinesShown_) continue;
        VETexture* pattern =
            VETexture::textureForKey(formatted("dashed_line%02d@D2x.png|00000000,00dddddd,ff000000", i));
        if (!pattern) continue;
        pattern->setWrap(true, true);
        const auto at = [i](double latitude) { return VEVector3::fromGeoPoint({5.4 + 0.4 * i, latitude}); };
        layer->addLine(at(45.5), at(48.5), {.texture = pattern, .width = pattern->displayHeight() / 2}, name);
    }
}

void DebugFeatures::countAirspaces(BaseArray* bunches) {
    airspaceCount_ = 0;
    // A bunch may occur more than once, and its polygons count only the first time: two entries
    // with the same contentId and 40 polygons make 40 airspaces in 1 bunch.
    std::unordered_set<UniqueObjectID> met;
    for (auto* bunch : ItemsOf<VectorEngineStyledPolygonData>(bunches))
        if (met.insert(bunch->contentId()).second) airspaceCount_ += bunch->polygons->count();
    bunchCount_ = static_cast<uint32_t>(met.size());
}

void DebugFeatures::addCreatedPolygons(uint32_t count, double milliseconds) {
    // These sums run on for the life of the object, whereas countAirspaces starts afresh with each
    // call.
    polygonsCreated_ += count;
    creationTimeMs_ += milliseconds;
}

void DebugFeatures::update() {
    fpsGroup_->removeAllTexts();
    // Ticks even while the figure is hidden, so that the rate is current as soon as it is shown.
    fpsCounter_->tick();
    if (bigFpsShown_) showBigFps();
    if (VEConsole::isShowing()) writeConsoleLines();
}

void DebugFeatures::showBigFps() {
    const auto scale = static_cast<float>(BaseScreen::sharedInstance()->getScale());
    const VETextLook look{VEFont::resourceFont("OpenSans-Semibold.ttf"_S, 24, 2),
                          componentsOf(BaseColor::yellowColor()), componentsOf(BaseColor::blackColor())};
    fpsGroup_->addText(formatted("FPS: %.1f", fpsCounter_->framesPerSecond),
                       {20 * scale, scene->viewport().height - 150 * scale}, look, 2 * scale);
}

void DebugFeatures::writeConsoleLines() const {
    VEConsole::setLine("aspcperf1"_S,
                       formatted("%d airspaces in %d bunches sent to renderer", airspaceCount_, bunchCount_),
                       BaseColor::yellowColor());
    // 500 polygons in 20 ms make 40 ms for a thousand. Before the first polygon the result is 0
    // instead of a division by zero.
    const double timeForThousand = polygonsCreated_ ? 1000 * creationTimeMs_ / polygonsCreated_ : 0;
    VEConsole::setLine("aspcperf2"_S,
                       formatted("%d airspaces created in %.0fms (%.1fms / 1000aspc)", polygonsCreated_,
                                 creationTimeMs_, timeForThousand),
                       BaseColor::yellowColor());
}

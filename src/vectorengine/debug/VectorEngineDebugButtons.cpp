/*
 * A strip of buttons over the map that unfolds from a handle and can be dragged by it. Touches
 * only change a button's state and mark its action as pending; `update` runs the pending actions
 * once a frame. The strip's shift is kept apart from the buttons' rectangles and is applied both
 * when drawing and when testing a touch. The two components at the end add their own buttons to
 * the strip, one to switch the rendering path and one for the statistics.
 */
#include "vectorengine/debug/VectorEngineDebugButtons.h"

#include "core/text/Format.h"
#include "core/values/BaseColor.h"
#include "core/values/BaseScreen.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VEStats.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/gpu/shapes.h"
#include "vectorengine/scene/VEScene.h"

namespace {

constexpr double fadeSeconds = 0.3;
constexpr ColorRGBA fillWhenOff{0.2f, 0.2f, 0.8f, 0.9f}, fillWhenOn{0.2f, 0.2f, 0.4f, 0.9f};
constexpr ColorRGBA frameColor{0.8f, 0.8f, 0.2f, 0.9f};

}  // namespace

/// One button of the strip, with what shows it.
class VectorEngineDebugButtons::DebugButton final : public Object<"DebugButton"> {
public:
    DebugButton(const VERect& area, Action buttonAction, bool toggles)
        : rect(area), isToggle(toggles), action_(std::move(buttonAction)) {}

    void showIn(VERenderGroup2D& group, BaseString* title, VEFont* font, float scale, BaseString* key) {
        fill_->color = fillWhenOff;
        frame_->color = frameColor;
        frame_->width = 3 * scale;
        group.addColorObject(fill_);
        group.addOverlayTexturedObject(frame_);
        if (font) textOrigin_ = font->textOriginInRect(orEmpty(title)->view(), rect, scale);
        label_ = group.addText(title, textOrigin_, {font}, scale, key);
    }

    // The shift is the whole distance from the original place, not a step from the last one, so
    // repeated calls don't add up.
    void moveBy(const VEVector2& shift) {
        fill_->transform = frame_->transform = VEMatrix4::translation(shift.x, shift.y, 0);
        if (label_) label_->setPosition({textOrigin_.x + shift.x, textOrigin_.y + shift.y});
    }

    bool contains(float x, float y) const {
        return x >= rect.x && x <= rect.x + rect.width && y >= rect.y && y <= rect.y + rect.height;
    }

    void update(uint32_t index) {
        fill_->color = isOn ? fillWhenOn : fillWhenOff;
        // The mark is cleared before the action runs, so that one press runs it once.
        if (std::exchange(isActionPending, false) && action_) action_(index);
    }

    const VERect rect;  ///< before the strip was moved
    const bool isToggle;
    bool isOn = false;
    bool isActionPending = false;

private:
    const Action action_;
    const Retained<VERenderObject> fill_ = VEGeometry::rectangle2D(rect), frame_ = VEGeometry::rectangleOutline2D(rect);
    Retained<VEText2D> label_;
    VEVector2 textOrigin_;
};

VectorEngineDebugButtons::VectorEngineDebugButtons(Host* debugLayer)
    : Object(debugLayer),
      font_(VEFont::resourceFont("OpenSans-Semibold.ttf"_S, 15)),
      handleGroup_(scene->defaultRenderGroup2D()),
      buttonGroup_(scene->getRenderGroup2D("DbgButtons"_S, true, 1)) {
    // Both groups start unseen; `update` fades the handle in when debugging is on, and unfolding
    // the strip shows the rest.
    handleGroup_->fade = buttonGroup_->fade = 0;
    // Has to be the first button: index 0 is taken as the handle throughout.
    addButton(
        "Dbg"_S, [this](uint32_t) { toggleExpanded(); }, false, 0.45f, 0.65f);
}

VectorEngineDebugButtons::~VectorEngineDebugButtons() = default;

void VectorEngineDebugButtons::addButton(BaseString* title, Action action, bool isToggle, float widthFactor,
                                         float heightFactor) {
    BaseAutoreleaseInstance pool;
    const auto scale = static_cast<float>(BaseScreen::sharedInstance()->getScale());
    const auto index = static_cast<int32_t>(buttons_.size());
    // Rows are 60 units apart: at scale 2 the button with index 2 starts at (30 + 120) · 2 = 300.
    const VERect rect{10, static_cast<float>(30 + 60 * index) * scale, 200 * scale * widthFactor,
                      40 * scale * heightFactor};
    auto* button = make<DebugButton>(rect, std::move(action), isToggle);
    // The handle has a group to itself, so that it stays when the others fade out.
    button->showIn(index == 0 ? *handleGroup_ : *buttonGroup_, title, font_, scale, formatted("dbgBtn%dText", index));
    // A button that is added after the strip was dragged joins it where it is now.
    button->moveBy(position_);
    buttons_.emplace_back(button);
}

VectorEngineDebugButtons::DebugButton* VectorEngineDebugButtons::buttonAt(const VEVector2& point) const {
    if (!vectorEngineDebugEnabled) return nullptr;
    // While folded, only the handle can be hit. The rectangles don't know of the shift, so it is
    // taken off the point instead.
    for (DebugButton* button : std::span(buttons_).first(isExpanded_ ? buttons_.size() : 1))
        if (button->contains(point.x - position_.x, point.y - position_.y)) return button;
    return nullptr;
}

bool VectorEngineDebugButtons::oneFingerBegan(const VEVector2& point) {
    DebugButton* button = buttonAt(point);
    if (!button) return false;
    isDragging_ = button == buttons_.front();
    dragStart_ = point;
    // Cleared for every button, because the release judges by it whether the finger stayed in
    // place.
    dragOffset_ = {};
    // A toggle flips and acts on the touch itself. Any other button is on only while it is held,
    // and acts on release.
    button->isOn = !button->isToggle || !button->isOn;
    if (button->isToggle) button->isActionPending = true;
    return true;
}

void VectorEngineDebugButtons::oneFingerMoved(const VEVector2& point, const VEVector2&) {
    if (!isDragging_) return;
    dragOffset_ = {point.x - dragStart_.x, point.y - dragStart_.y};
    // The position stays as it was until the finger lifts; until then the offset is added on top.
    for (DebugButton* button : buttons_) button->moveBy({position_.x + dragOffset_.x, position_.y + dragOffset_.y});
}

void VectorEngineDebugButtons::oneFingerEnded(bool) {
    // Finds the held button by its state. Toggles are passed over, since being on doesn't mean
    // that they are pressed.
    const auto pressed = std::ranges::find_if(buttons_, [](const DebugButton* b) { return b->isOn && !b->isToggle; });
    if (pressed == buttons_.end()) return;
    DebugButton& button = **pressed;
    button.isOn = false;
    // Tells a tap from a drag by a tenth of the width: at scale 1 the handle is 90 wide and acts
    // if it moved by less than 9. For other buttons the offset stays 0, so they act wherever the
    // finger lifts.
    button.isActionPending = std::hypot(dragOffset_.x, dragOffset_.y) < 0.1f * button.rect.width;
    position_ = {position_.x + dragOffset_.x, position_.y + dragOffset_.y};
    isDragging_ = false;
}

void VectorEngineDebugButtons::update() {
    if (vectorEngineDebugEnabled) {
        // The direction is checked as well, or the fade would be started afresh in every frame
        // while it runs.
        if (handleGroup_->fade < 1 && handleGroup_->fadeDirection <= 0) handleGroup_->fadeIn(fadeSeconds);
    } else if (handleGroup_->fade > 0 && handleGroup_->fadeDirection >= 0) {
        handleGroup_->fadeOut(fadeSeconds);
    }
    // By index and with the size read anew each time, because iterators wouldn't survive growth of
    // the list.
    for (uint32_t i = 0; i < buttons_.size(); ++i) buttons_[i]->update(i);  // an action may add buttons
}

void VectorEngineDebugButtons::toggleExpanded() {
    isExpanded_ = !isExpanded_;
    // The console opens and closes together with the strip.
    VEConsole::setVisible(isExpanded_);
    if (isExpanded_)
        buttonGroup_->fadeIn(fadeSeconds);
    else
        buttonGroup_->fadeOut(fadeSeconds);
}

VEBImplLoggerComponent::VEBImplLoggerComponent(Host* debugLayer, VectorEngineDebugButtons* buttons)
    : Object(debugLayer) {
    // The action only raises a request and switches nothing itself.
    buttons->addButton("Canvas <-> VE"_S, [](uint32_t) {
        // A layer that can only draw on the canvas would vanish.
        if (renderingPathList(LayerRenderingPath::KV).count == 0) layerModeSwitchRequested = true;
    });
}

void VEBImplLoggerComponent::update() {
    BaseAutoreleaseInstance pool;
    const char* path = layersUseVectorEngine ? "VectorEngine" : "Canvas";
    VEConsole::setLine("ImplState2"_S, formatted("Current rendering path for OGLLayers is: %s", path),
                       BaseColor::greenColor());
    // Comes last, so that the lists gather anew until the next update; the switch button judges by
    // what they hold when its action runs.
    clearRenderingPathLists();
}

VEBInspectorComponent::VEBInspectorComponent(Host* debugLayer, VectorEngineDebugButtons* buttons) : Object(debugLayer) {
    // A toggle, so that its darker fill tells that the statistics are on: both start switched off,
    // and each press flips both.
    buttons->addButton(
        "Render stats"_S, [](uint32_t) { VEStats::sharedInstance()->toggle(); }, true);
}

/*
 * Keeps lines of text by key and draws them over the map on a dark panel. The lines sit behind a
 * mutex, as workers write them, while the panel with its scene and fades belongs to the thread
 * that draws. Each frame `render` updates the frame rate, copies the lines under the lock and
 * draws the copy without it. Whether the console shows is mirrored in an atomic, so that asking
 * needs no lock.
 */
#include "vectorengine/debug/VEConsole.h"

#include <map>
#include <mutex>
#include <string>

#include "core/text/Format.h"
#include "core/values/BaseScreen.h"
#include "core/values/FPSCounter.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/gpu/shapes.h"
#include "vectorengine/scene/VEScene.h"

namespace {

constexpr double fadeSeconds = 0.3;

struct Line {
    Retained<BaseString> text;
    ColorRGBA color;
};

/// What only the thread that draws touches.
class Panel {
public:
    Panel(VEFont* font, bool visible) : font_(font) { group_->fade = visible ? 1 : 0; }

    // A fade-in that has just begun still has a fade of 0 but counts already.
    bool isShowing() const { return group_->fade > 0 || group_->fadeDirection > 0; }

    void setVisible(bool visible) {
        if (visible)
            group_->fadeIn(fadeSeconds);
        else
            group_->fadeOut(fadeSeconds);
    }

    /// Counts a frame.
    BaseString* frameRateText() {
        frameRate_->tick();
        const double longest = frameRate_->longestFrame;
        // A longest frame of 0.05 s reads as 50 ms and 20.0 fps. Before there is one, the rate is
        // 0 instead of a division by zero.
        return formatted("FPS: %.1f (worst delta: %d ms / %.1f fps)", frameRate_->framesPerSecond,
                         static_cast<int32_t>(longest * 1000), longest > 0 ? 1 / longest : 0);
    }

    void draw(const std::vector<Line>& lines, const VERect& frame) {
        VERenderObject* background =
            VEGeometry::rectangle2D(0, 0.52f * frame.height, 0.8f * frame.width, 0.4f * frame.height);
        background->color = {0, 0, 0, 0.35f};
        // The group lasts from frame to frame, so the last frame's content has to go first.
        group_->removeAllObjects();
        group_->addColorObject(background);

        const auto scale = static_cast<float>(BaseScreen::sharedInstance()->getScale());
        VEVector2 pen{5, 0.92f * frame.height};
        group_->removeAllTexts();
        for (const Line& line : lines) {
            // Downwards from the top of the panel: a font of 15 pixels at scale 2 moves the pen by
            // 36.
            pen.y -= static_cast<float>(font_->pixelSize) * 1.2f * scale;
            group_->addText(line.text, pen, {font_, line.color}, scale);
        }
        scene_->setViewport(frame);
        scene_->render();
    }

private:
    const Retained<VEFont> font_;
    const Retained<VEScene> scene_ = makeRetained<VEScene>();
    const Retained<VERenderGroup2D> group_ = scene_->getRenderGroup2D("VEConsole"_S, true);
    const Retained<FPSCounter> frameRate_ = makeRetained<FPSCounter>();
};

/// Outlasts the console and is never destroyed, since a worker may write a line at any time.
struct Shared {
    std::mutex mutex;
    std::unique_ptr<Panel> panel;  ///< null while there is no console
    std::map<std::string, Line, std::less<>> lines;
    std::atomic<bool> isShowing = false;
};

Shared& shared() {
    static Shared& instance = *new Shared;
    return instance;
}

/// Asking for the current context's renderer deletes that of an earlier context, and with it the console.
void dropConsoleOfEarlierContext() { VERendererDisplay::sharedRenderer(); }

std::vector<Line> linesInOrder() {
    // The copy retains the texts, so workers may replace or remove lines while it is drawn.
    const std::lock_guard lock(shared().mutex);
    std::vector<Line> lines;
    for (const auto& [key, line] : shared().lines) lines.push_back(line);
    return lines;
}

}  // namespace

void VEConsole::createShared(VEFont* font, bool visible) {
    // Before the lock: destroying a console takes the same mutex, which a thread can't lock twice.
    dropConsoleOfEarlierContext();
    const std::lock_guard lock(shared().mutex);
    if (!font || shared().panel) return;
    shared().panel = std::make_unique<Panel>(font, visible);
    shared().isShowing = visible;
}

void VEConsole::destroyShared() {
    const std::lock_guard lock(shared().mutex);
    shared().panel = nullptr;
    shared().lines.clear();
    shared().isShowing = false;
}

void VEConsole::setLine(BaseString* key, BaseString* text, BaseColor* color) {
    // Copied before the lock is taken, which keeps the lock short and the line independent of
    // later changes to a mutable text.
    Line line{orEmpty(text)->immutableCopy(), componentsOf(color)};
    const std::lock_guard lock(shared().mutex);
    // Without a panel the line is dropped, or lines would pile up that nobody shows.
    if (key && shared().panel) shared().lines[std::string(key->view())] = std::move(line);
}

void VEConsole::removeLine(BaseString* key) {
    const std::lock_guard lock(shared().mutex);
    if (key) shared().lines.erase(std::string(key->view()));
}

BaseString* VEConsole::textOfLine(BaseString* key) {
    const std::lock_guard lock(shared().mutex);
    const auto entry = shared().lines.find(orEmpty(key)->view());
    // Retained while the lock is held; another thread could otherwise remove the line and free its
    // text before the caller gets it.
    return entry == shared().lines.end() ? nullptr : BaseObject::retainAutorelease(entry->second.text.get());
}

void VEConsole::setVisible(bool visible) {
    // Read without the lock, as only the thread that draws creates or destroys the panel.
    Panel* panel = shared().panel.get();
    if (!panel) return;
    panel->setVisible(visible);
    // Stays true after a call to hide, until the fade has run out.
    shared().isShowing = panel->isShowing();
}

bool VEConsole::isShowing() { return shared().isShowing; }

void VEConsole::render(const VERect& frame) {
    dropConsoleOfEarlierContext();
    Panel* panel = shared().panel.get();
    if (!panel) return;
    BaseAutoreleaseInstance pool;
    // The leading space sorts before letters and digits and so puts this line on top. It is
    // written even while hidden, so that the frame rate is right when the console appears.
    // `setLine` takes the lock itself, so none may be held here.
    setLine(" FPS1"_S, panel->frameRateText());
    if (!panel->isShowing()) return;
    panel->draw(linesInOrder(), frame);
    // A fade-out may have reached its end by now.
    shared().isShowing = panel->isShowing();
}

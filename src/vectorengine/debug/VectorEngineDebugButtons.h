#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "vectorengine/scene/VectorEngineComponent.h"

class VEFont;
class VERenderGroup2D;

/// While it is set, the debug buttons show and answer touches.
inline std::atomic<bool> vectorEngineDebugEnabled = false;

/// A strip of buttons for those who work on the engine. A tap on its first button, "Dbg", opens it together with the
/// console; a drag moves it.
class VectorEngineDebugButtons final : public Object<"VectorEngineDebugButtons", VectorEngineComponent> {
public:
    /// Gets the number of its button.
    using Action = std::function<void(uint32_t)>;

    explicit VectorEngineDebugButtons(Host* debugLayer);
    ~VectorEngineDebugButtons() override;

    /// Above the others. Its action runs in the next update: that of a toggle after the touch, else after the release.
    void addButton(BaseString* title, Action action, bool isToggle = false, float widthFactor = 1,
                   float heightFactor = 1);

    void update() override;
    bool hitTest(const VEVector2& point) override { return buttonAt(point) != nullptr; }
    bool oneFingerBegan(const VEVector2& point) override;
    void oneFingerMoved(const VEVector2& point, const VEVector2& displacement) override;
    void oneFingerEnded(bool interrupted) override;

private:
    class DebugButton;

    /// Null where no button answers.
    DebugButton* buttonAt(const VEVector2& point) const;
    void toggleExpanded();

    const Retained<VEFont> font_;
    const Retained<VERenderGroup2D> handleGroup_, buttonGroup_;  ///< of the first button, and of the others
    std::vector<Retained<DebugButton>> buttons_;
    bool isExpanded_ = false;
    bool isDragging_ = false;
    VEVector2 position_, dragStart_, dragOffset_;
};

/// Tells on the console which way the view's layers draw, and adds the button that changes it.
class VEBImplLoggerComponent final : public Object<"VEBImplLoggerComponent", VectorEngineComponent> {
public:
    VEBImplLoggerComponent(Host* debugLayer, VectorEngineDebugButtons* buttons);

    void update() override;
};

/// Adds the button that shows the statistics on the console.
class VEBInspectorComponent final : public Object<"VEBInspectorComponent", VectorEngineComponent> {
public:
    VEBInspectorComponent(Host* debugLayer, VectorEngineDebugButtons* buttons);
};

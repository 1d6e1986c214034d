#pragma once

#include <atomic>
#include <vector>

#include "core/containers/BaseArray.h"
#include "core/text/BaseString.h"
#include "core/values/BaseColor.h"
#include "graphics/layers/LayerGeometry.h"
#include "vectorengine/data/VEVector.h"

namespace notification {
/// The host gives the layer "layerID" the "OGLLayerFrame", a wrapped `LayerRect`; an empty one hides it.
inline constexpr BaseString* layoutChanged = "kLayoutManagerDidUpdateLayout"_S;
}  // namespace notification

struct BaseAffineTransform;
class OGLDraw2D;
class OGLStyle;
class OGLText;
class OGLTheme;
class OGLTouchHandler;

/// A rectangle in the tree of views that is drawn over the map: it has a place and a rotation in its superlayer, a
/// background and a border, sublayers from back to front, and perhaps a handler for the gestures that hit it.
///
/// A layer owns its sublayers. The tree is built, changed and drawn on the main thread.
class OGLLayer : public Object<"OGLLayer", BaseKeyPathStorageObject> {
public:
    explicit OGLLayer(const LayerRect& frame);
    ~OGLLayer() override;

    // The tree

    /// In front of the others; the layer leaves its former superlayer.
    void addSublayer(OGLLayer* layer);
    /// For a layer that has no superlayer yet. Past the end it is appended.
    void insertSublayerAtIndex(OGLLayer* layer, uint32_t index);
    /// The layer lives on until the current pool drains.
    void removeSublayer(OGLLayer* layer);
    void bringSublayerToFront(OGLLayer* layer);
    OGLLayer* superlayer() const { return superlayer_; }
    OGLLayer* sublayerAtIndex(uint32_t index) const { return sublayers_->objectAtIndex(index); }
    uint32_t sublayerCount() const { return sublayers_->count(); }

    // Geometry

    /// In the superlayer's coordinates, rounded to whole pixels; a negative size is ignored. A new size moves the
    /// sublayers by their masks and, with `notify`, calls `frameDidChange`.
    virtual void setFrame(const LayerRect& frame, bool notify = true);
    const LayerRect& getFrame() const { return frame_; }
    LayerRect getBounds() const { return {0, 0, frame_.width, frame_.height}; }
    /// Bits of `Autoresizing`; a new layer grows with its superlayer.
    void setAutoresizingMask(uint32_t mask) { autoresizingMask_ = mask; }
    /// Degrees, counter-clockwise about the centre. Asks for no new drawing.
    void setRotation(double degrees);
    double rotation() const { return rotation_; }  ///< from 0 up to 360
    /// What it means depends on the subclass.
    void setContentMode(int32_t mode);
    int32_t contentMode() const { return contentMode_; }
    LayerPoint convertPointFromSuperlayer(const LayerPoint& point) const;

    // Appearance

    /// A hidden layer and all in it are neither drawn nor hit.
    virtual void setHidden(bool hidden);
    bool isHidden() const { return has(Hidden); }
    virtual void setBackgroundColor(BaseColor* color);  ///< null for none
    /// The width, in layout points, lies half inside and half outside of the bounds.
    virtual void setBorderColor(BaseColor* color, float width);
    virtual void setCornerRadius(float radius);
    float cornerRadius() const { return cornerRadius_; }
    virtual void setHighlighted(bool highlighted);
    bool isHighlighted() const { return highlighted_; }
    void updateColorsRecursively();
    void applyThemeRecursively(OGLTheme* theme, bool childrenFirst);

    // What has to be done again

    virtual void setNeedsDisplay();
    bool needsDisplay() const { return has(NeedsDisplay); }
    void setNeedsLayout();
    /// On the canvas, the layer and all in it are then drawn into a texture of its size, and from there until something
    /// changes. Stays off for layers of more than 4096 pixels.
    void setCachesContent(bool caches);
    bool cachesContent() const { return has(CachesContent); }
    /// Needed where cached content is translucent: it is drawn too dark otherwise.
    void setPremultipliedCache(bool isPremultiplied) { set(PremultipliedCache, isPremultiplied); }
    bool cacheNeedsUpdate() const { return has(CacheDirty); }
    /// Of this layer and of all above it.
    void invalidateCachedContent();
    virtual void releaseGLResources();

    // Touches. The points of the three searches are in the superlayer's coordinates

    void setTouchHandler(OGLTouchHandler* handler);
    OGLTouchHandler* touchHandler() const { return touchHandler_; }
    /// A touch that finds no handler in this layer then goes to what lies beneath.
    void setPassesTouchesThrough(bool passes) { set(PassesTouchesThrough, passes); }
    /// The front-most layer at the point, or null.
    virtual OGLLayer* hitTest(const LayerPoint& point);
    /// The layer that a gesture at the point goes to, or null: sublayers whose handler won't have it are passed over.
    virtual OGLLayer* touchTargetAtPoint(const LayerPoint& point, bool oneFinger, bool twoFingers);
    /// Likewise; any handler will do unless both its finger mask and this one are 0.
    virtual OGLLayer* hitTestForFingerMask(const LayerPoint& point, int32_t mask);
    /// The point is in the layer's own coordinates.
    virtual bool containsPoint(const LayerPoint& point) { return rectContains(getBounds(), point); }

    virtual void touchBegan(const LayerPoint& /*point*/, bool /*flag*/) {}
    virtual void touchMoved(const LayerPoint& /*displacement*/, bool /*flag*/) {}
    /// Returns the layer that the touch was handed on to, if any.
    virtual OGLLayer* touchEnded(const LayerPoint& /*point*/, bool /*flag*/) { return nullptr; }

    // As an object

    /// "posX", "posY", "width", "height", "rotation" and "enabled", whose change is answered with `Invalid` all the
    /// same.
    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override;
    BaseObject* valueForKey(BaseString* key) override;
    /// `notification::layoutChanged` with this layer's identifier as "layerID" gives it the "OGLLayerFrame", a
    /// wrapped `LayerRect`, and hides it where that has no area.
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    Retained<BaseObject> identifier;

protected:
    /// What `setValueForKey` answers for a key that it knows.
    static constexpr KeyValueSetResult keyApplied{0};

    // Hooks for subclasses

    virtual void frameDidChange() {}
    virtual void didEnterLayerTree() {}
    virtual void didLeaveLayerTree() {}
    virtual void updateColors() {}
    /// Before the layer is drawn, when its size or its sublayers have changed.
    virtual void layoutSublayers() {}
    virtual void willApplyTheme() {}
    virtual void applyTheme(OGLTheme*) {}
    virtual void didApplyTheme() {}

    // Drawing. The draw context is the canvas's; it is null while the layers are drawn through the engine

    /// Before anything of a frame is drawn on the canvas.
    virtual void prepareCanvasFrame(OGLDraw2D*) {}
    virtual void willDrawContent() {}
    /// In the layer's own coordinates, beneath its sublayers: here the background and the border.
    virtual void drawContent(OGLDraw2D* draw);
    /// Maps the layer's coordinates onto the current target, and tells whether any of it is left by the clip. Returns
    /// whether the viewport alone does the clipping.
    virtual bool setupCanvasView(OGLDraw2D* draw, const BaseAffineTransform& transform, bool& isVisible);

    /// What is drawn with the style or the font from now on lies in front of all that came before.
    static void selectStyle(OGLStyle* style, OGLDraw2D* draw);
    static void selectText(OGLText* font, OGLDraw2D* draw);

    /// Draws the layer and all in it.
    void renderLayer(OGLDraw2D* draw);
    /// Draws the outdated caches of the subtree anew.
    void updateCachedContent(OGLDraw2D* draw);
    void prepareCanvasFrameRecursively(OGLDraw2D* draw);

    bool highlighted_ = false;

private:
    enum Flag : uint32_t {
        Hidden = 0x4,
        NeedsDisplay = 0x8,
        LayoutValid = 0x10,
        PremultipliedCache = 0x80,
        CachesContent = 0x100,
        CacheDirty = 0x200,
        RenderingCache = 0x400,
        OpaqueBackground = 0x800,  ///< the background covers every pixel of the bounds
        PassesTouchesThrough = 0x8000,
    };
    bool has(Flag flag) const { return (flags_.load(std::memory_order_relaxed) & flag) != 0; }
    void set(Flag flag, bool isOn);

    void setSuperlayer(OGLLayer* layer);
    void didAdopt(OGLLayer* layer);
    void visitChildrenFirst(void (OGLLayer::*visit)());
    void resizeSublayers(const LayerSize& before, const LayerSize& after);
    /// What the two searches for a gesture's layer share: `ask` repeats the search in a sublayer, `accepts` tells
    /// whether a handler takes the gesture.
    template <class Ask, class Accepts>
    OGLLayer* findTouchTarget(const LayerPoint& point, Ask ask, Accepts accepts);

    void layoutIfNeeded();
    void displayLayer(OGLDraw2D* draw);

    void renderThroughEngine();
    void drawShapeThroughEngine();

    void renderOnCanvas(OGLDraw2D* draw);
    void pushLayerState(OGLDraw2D* draw);
    void applyClip(OGLDraw2D* draw, bool isRectangle);
    void drawShapeOnCanvas(OGLDraw2D* draw);
    void drawFromCache(OGLDraw2D* draw);
    void renderCache(OGLDraw2D* draw);
    bool hasCachedTexture() const;
    bool hasCachingAncestor() const;
    void releaseCachedTexture();

    OGLLayer* superlayer_ = nullptr;  ///< not owned: a layer that dies tells its sublayers
    const Retained<BaseTypedArray<OGLLayer>> sublayers_ = makeRetained<BaseTypedArray<OGLLayer>>();
    LayerRect frame_;
    double rotation_ = 0;
    int32_t contentMode_ = 0;
    uint32_t autoresizingMask_ = FlexibleSize;
    std::atomic<uint32_t> flags_ = 0;

    Retained<BaseColor> backgroundColor_, borderColor_;
    float borderWidth_ = 0;  ///< pixels
    float cornerRadius_ = 0;
    std::vector<VEVector2> roundedOutline_;             ///< for the engine; empty where the corners are square
    Retained<OGLStyle> backgroundStyle_, borderStyle_;  ///< for the canvas; none where there is no border
    Retained<OGLStyle> cacheStyle_;                     ///< holds the cached texture

    Retained<OGLTouchHandler> touchHandler_;
    Retained<OGLTheme> appliedTheme_;
};

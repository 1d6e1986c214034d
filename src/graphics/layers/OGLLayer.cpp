// The tree of layers: their geometry, their look, what has to be drawn again, and where touches go.

#include "graphics/layers/OGLLayer.h"

#include "core/geometry/Angles.h"
#include "core/objects/BaseObjectWrapper.h"
#include "core/values/BaseAffineTransform.h"
#include "core/values/BaseNumber.h"
#include "core/values/BaseScreen.h"
#include "graphics/context/OGLStyle.h"
#include "graphics/layers/OGLTheme.h"
#include "graphics/touch/OGLTouchHandler.h"

namespace {

// NaN equals nothing, not even itself, so the first `setFrame` always sees a new size and takes
// the full path.
constexpr double unset = std::numeric_limits<double>::quiet_NaN();

bool fitsIntoTexture(const LayerRect& frame) {
    return frame.width <= CKVGLTex::largestSize && frame.height <= CKVGLTex::largestSize;
}

/// The part of a frame that a key names, or null.
double LayerRect::*partOfFrame(BaseString* key) {
    const std::string_view name = orEmpty(key)->view();
    if (name == "posX") return &LayerRect::x;
    if (name == "posY") return &LayerRect::y;
    if (name == "width") return &LayerRect::width;
    return name == "height" ? &LayerRect::height : nullptr;
}

}  // namespace

OGLLayer::OGLLayer(const LayerRect& frame)
    : frame_{unset, unset, unset, unset}, appliedTheme_(OGLTheme::sharedInstance()) {
    // During construction the call to `frameDidChange` reaches this class's version and not a
    // subclass's, so a subclass must do its own first layout.
    OGLLayer::setFrame(frame, true);
}

OGLLayer::~OGLLayer() {
    // Sublayers can outlive this layer and must not point to it afterwards. One that has another
    // superlayer by now keeps it.
    for (OGLLayer* sublayer : *sublayers_)
        if (sublayer->superlayer_ == this) sublayer->superlayer_ = nullptr;
}

void OGLLayer::set(Flag flag, bool isOn) {
    // The exclusive or flips this one bit: flags 6 with flag 1 become 7. If another thread changed
    // the flags meanwhile, the exchange fails, reloads them and the loop tests again, so changes
    // to other bits aren't lost.
    uint32_t flags = flags_.load(std::memory_order_relaxed);
    while (((flags & flag) != 0) != isOn && !flags_.compare_exchange_weak(flags, flags ^ flag)) continue;
}

// The tree

void OGLLayer::addSublayer(OGLLayer* layer) {
    // A layer that is here already keeps its place in the order; `bringSublayerToFront` is there
    // to change it.
    if (!layer || sublayers_->containsObject(layer)) return;
    // A layer has one superlayer at a time. `removeSublayer` keeps it alive until the pool ends,
    // so it survives the move.
    if (layer->superlayer_) layer->superlayer_->removeSublayer(layer);
    sublayers_->addObject(layer);
    layer->setSuperlayer(this);
    didAdopt(layer);
}

// For a layer that has no superlayer yet: unlike `addSublayer`, this neither looks for it in the
// list nor takes it out of another one.
void OGLLayer::insertSublayerAtIndex(OGLLayer* layer, uint32_t index) {
    if (!layer) return;
    sublayers_->insertObjectAtIndex(layer, index);
    layer->setSuperlayer(this);
    layer->didEnterLayerTree();
    didAdopt(layer);
}

// Clears just the layout flag, because `setSuperlayer` has marked the layers above for display.
void OGLLayer::didAdopt(OGLLayer* layer) {
    layer->updateColorsRecursively();
    set(LayoutValid, false);
}

void OGLLayer::removeSublayer(OGLLayer* layer) {
    // The list may hold the last reference, and the layer is still used after its removal. A layer
    // that isn't in the list is left untouched.
    if (!layer || sublayers_->removeObject(retainAutorelease(layer)) == 0) return;
    layer->setSuperlayer(nullptr);
    setNeedsLayout();
}

void OGLLayer::bringSublayerToFront(OGLLayer* layer) {
    // The end of the list is the front. The layer leaves the tree and enters it again, with the
    // calls that belong to both.
    removeSublayer(layer);
    addSublayer(layer);
}

void OGLLayer::setSuperlayer(OGLLayer* layer) {
    // The field has changed before the visits below, so `didLeaveLayerTree` already finds no
    // superlayer.
    if (std::exchange(superlayer_, layer) == layer) return;
    if (!layer) return visitChildrenFirst(&OGLLayer::didLeaveLayerTree);
    // Reaches the layers above even if this one is hidden, where `setNeedsDisplay` would stop.
    invalidateCachedContent();
    setNeedsDisplay();
    visitChildrenFirst(&OGLLayer::didEnterLayerTree);
}

void OGLLayer::visitChildrenFirst(void (OGLLayer::*visit)()) {
    // A visit must not add or remove sublayers, since their list is being walked. Overrides are
    // called although the pointer names this class's method.
    for (OGLLayer* sublayer : *sublayers_) sublayer->visitChildrenFirst(visit);
    (this->*visit)();
}

// Geometry

void OGLLayer::setFrame(const LayerRect& frame, bool notify) {
    if (frame.width < 0 || frame.height < 0) return;
    const LayerRect before = frame_;
    // Whole pixels, with halves away from zero: x = 10.5 becomes 11, and a width of 20.4 becomes
    // 20.
    frame_ = {std::round(frame.x), std::round(frame.y), std::round(frame.width), std::round(frame.height)};
    // A mere move leaves the content, the cache and the sublayers' frames valid, as those count
    // from this layer's corner. Just the superlayer has to be drawn again, and `frameDidChange`
    // isn't called.
    if (sizeOf(frame_) == sizeOf(before)) {
        const bool hasMoved = frame_.x != before.x || frame_.y != before.y;
        if (hasMoved && superlayer_) superlayer_->setNeedsDisplay();
        return;
    }

    const BaseAutoreleaseInstance pool;
    if (!fitsIntoTexture(frame_)) setCachesContent(false);
    // The sublayers follow first, so that `frameDidChange` can still place them differently.
    resizeSublayers(sizeOf(before), sizeOf(frame_));
    setNeedsLayout();
    if (notify) frameDidChange();
}

void OGLLayer::resizeSublayers(const LayerSize& before, const LayerSize& after) {
    // The texture was made for the old size.
    releaseCachedTexture();
    // The sum is NaN for the first frame, when there is no old size to measure the growth from.
    if (!std::isfinite(before.width + before.height + after.width + after.height)) return;
    // A mask of 0 keeps a sublayer's frame. The others pass their own change on through
    // `setFrame`.
    for (OGLLayer* sublayer : *sublayers_)
        if (const uint32_t mask = sublayer->autoresizingMask_)
            sublayer->setFrame(autoresizedFrame(sublayer->frame_, mask, before, after), true);
}

void OGLLayer::setRotation(double degrees) { rotation_ = degreesFrom(0, degrees); }

void OGLLayer::setContentMode(int32_t mode) {
    if (std::exchange(contentMode_, mode) != mode) setNeedsLayout();
}

LayerPoint OGLLayer::convertPointFromSuperlayer(const LayerPoint& point) const {
    // A layer at the root takes points as they are, even if its frame doesn't start at 0.
    if (!superlayer_) return point;
    BaseAffineTransform transform;
    // The centre is that of the bounds, in this layer's own coordinates. Without rotation, a frame
    // at (10, 20) turns the point (15, 25) into (5, 5).
    transform.rotateAroundPoint(-rotation_, centreOf(getBounds()));
    transform.translate(-frame_.x, -frame_.y);
    return transform.transformPoint(point);
}

// Appearance

void OGLLayer::setHidden(bool hidden) {
    if (hidden == isHidden()) return;
    set(Hidden, hidden);
    if (!hidden && cacheNeedsUpdate()) invalidateCachedContent();  // the frames meanwhile have passed its caches over
    setNeedsDisplay();  // also of a cache: it has heard of no change while it was hidden
    // Needed when hiding: `setNeedsDisplay` returns early for a hidden layer and would tell nobody
    // above.
    if (superlayer_) superlayer_->setNeedsDisplay();
}

void OGLLayer::setBackgroundColor(BaseColor* color) {
    // An invisible colour is kept as none. The call below, with the radius unchanged, drops the
    // old background style and finds out anew whether the background is opaque.
    backgroundColor_ = isVisibleColor(color) ? color : nullptr;
    setCornerRadius(cornerRadius_);
}

void OGLLayer::setBorderColor(BaseColor* color, float width) {
    borderColor_ = color;
    // The width is given in units of the screen's scale: 1.5 at a scale of 2 is 3 pixels.
    borderWidth_ = static_cast<float>(BaseScreen::sharedInstance()->getScale()) * width;
    borderStyle_ = nullptr;
    if (isVisibleColor(color) && borderWidth_ > 0) {
        borderStyle_ = makeRetained<OGLStyle>();
        borderStyle_->setCenteredStrokeColor(color, borderWidth_, 0, false, false);
    }
    // Rounds the corners of the new border style too.
    setCornerRadius(cornerRadius_);
}

void OGLLayer::setCornerRadius(float radius) {
    // A rounded background leaves its corners uncovered, so even an opaque colour counts as an
    // opaque background only without a radius.
    cornerRadius_ = radius;
    backgroundStyle_ = nullptr;
    if (borderStyle_) borderStyle_->roundCorners(radius);
    set(OpaqueBackground, backgroundColor_ && backgroundColor_->isOpaque() && !(radius > 0));
    setNeedsLayout();
}

void OGLLayer::setHighlighted(bool highlighted) {
    // The field changes first, so that `applyTheme` can read the new state.
    if (std::exchange(highlighted_, highlighted) != highlighted) applyTheme(OGLTheme::sharedInstance());
}

void OGLLayer::updateColorsRecursively() {
    visitChildrenFirst(&OGLLayer::updateColors);
    visitChildrenFirst(&OGLLayer::setNeedsDisplay);
}

void OGLLayer::applyThemeRecursively(OGLTheme* theme, bool childrenFirst) {
    // Whoever comes last has the last word. With the children first, a button's font for its title
    // replaces the one that the title took from the theme itself.
    if (!childrenFirst) applyTheme(theme);
    for (OGLLayer* sublayer : *sublayers_) sublayer->applyThemeRecursively(theme, childrenFirst);
    if (childrenFirst) applyTheme(theme);
    appliedTheme_ = theme;
}

// What has to be done again

void OGLLayer::setNeedsDisplay() {
    // A hidden layer records nothing; `setHidden` makes up for that when it is shown again.
    if (isHidden()) return;
    if (cachesContent()) {
        releaseCachedTexture();
        invalidateCachedContent();
        return;
    }
    set(NeedsDisplay, true);
    // Goes up step by step, because a superlayer that caches its content has this layer in its
    // texture and must drop it.
    if (superlayer_) superlayer_->setNeedsDisplay();
}

void OGLLayer::setNeedsLayout() {
    set(LayoutValid, false);
    // Does nothing in a hidden layer, but the layout flag is cleared all the same and waits there.
    setNeedsDisplay();
}

void OGLLayer::setCachesContent(bool caches) {
    // A layer too large for a texture is refused. One that outgrew the limit in `setFrame` stays
    // uncached when it shrinks, until this is called again.
    caches = caches && fitsIntoTexture(frame_);
    if (caches == cachesContent()) return;
    set(CachesContent, caches);
    releaseCachedTexture();
    // Those inside that cache their own content could not while this one did.
    visitChildrenFirst(&OGLLayer::setNeedsDisplay);
}

void OGLLayer::invalidateCachedContent() {
    // Unlike `setNeedsDisplay`, this passes through hidden layers and marks the whole way up to
    // the root.
    for (OGLLayer* layer = this; layer; layer = layer->superlayer_) {
        layer->set(CacheDirty, true);
        layer->set(NeedsDisplay, true);
    }
}

void OGLLayer::releaseCachedTexture() {
    if (cacheStyle_) cacheStyle_->setTexture(nullptr);
}

void OGLLayer::releaseGLResources() {
    releaseCachedTexture();
    for (OGLLayer* sublayer : *sublayers_) sublayer->releaseGLResources();
    setNeedsDisplay();
    // Needed as well, since the call above skips a hidden layer, whose cache is just as outdated.
    invalidateCachedContent();
}

// Touches

void OGLLayer::setTouchHandler(OGLTouchHandler* handler) { touchHandler_ = handler; }

OGLLayer* OGLLayer::hitTest(const LayerPoint& point) {
    const LayerPoint inside = convertPointFromSuperlayer(point);
    if (isHidden() || !rectContains(getBounds(), inside)) return nullptr;
    // From front to back, as the last sublayer lies on top. With 3 of them i runs 2, 1, 0, and
    // with none the loop is skipped.
    for (uint32_t i = sublayerCount(); i-- > 0;)
        if (OGLLayer* hit = sublayerAtIndex(i)->hitTest(inside)) return hit;
    return this;
}

template <class Ask, class Accepts>
OGLLayer* OGLLayer::findTouchTarget(const LayerPoint& point, Ask ask, Accepts accepts) {
    const LayerPoint inside = convertPointFromSuperlayer(point);
    if (isHidden() || !containsPoint(inside)) return nullptr;
    std::vector<OGLLayer*> frontToBack;
    for (uint32_t i = sublayerCount(); i-- > 0;) frontToBack.push_back(sublayerAtIndex(i));
    // A hit with a touch handler counts if the handler accepts; one without counts unless the
    // sublayer that was asked lets touches through. Otherwise the next one behind is tried, and in
    // the end this layer answers for itself. Its superlayer then judges it in the same way, so a
    // tap on a button's image ends at the button and its handler.
    for (OGLLayer* sublayer : frontToBack) {
        OGLLayer* hit = ask(sublayer, inside);
        if (hit && (hit->touchHandler_ ? accepts(*hit->touchHandler_) : !sublayer->has(PassesTouchesThrough)))
            return hit;
    }
    return this;
}

OGLLayer* OGLLayer::touchTargetAtPoint(const LayerPoint& point, bool oneFinger, bool twoFingers) {
    return findTouchTarget(
        point,
        [&](OGLLayer* layer, const LayerPoint& inside) {
            return layer->touchTargetAtPoint(inside, oneFinger, twoFingers);
        },
        [&](const OGLTouchHandler& handler) {
            // One kind of finger that is both wanted and accepted is enough.
            return (oneFinger && handler.acceptsOneFinger()) || (twoFingers && handler.acceptsTwoFingers());
        });
}

OGLLayer* OGLLayer::hitTestForFingerMask(const LayerPoint& point, int32_t mask) {
    return findTouchTarget(
        point, [&](OGLLayer* layer, const LayerPoint& inside) { return layer->hitTestForFingerMask(inside, mask); },
        [&](const OGLTouchHandler& handler) { return handler.fingerMask != 0 || mask != 0; });
}

// As an object

KeyValueSetResult OGLLayer::setValueForKey(BaseObject* value, BaseString* key) {
    if (const auto part = partOfFrame(key)) {
        LayerRect frame = frame_;
        frame.*part = doubleValueOfObject(value);
        // The new value follows the rules of `setFrame`: a "posX" of 10.6 becomes 11.
        setFrame(frame, true);
        return keyApplied;
    }
    if (objectsAreEqual(key, "rotation"_S)) {
        setRotation(doubleValueOfObject(value));
        return keyApplied;
    }
    if (objectsAreEqual(key, "enabled"_S)) setHidden(intValueOfObject(value) == 0);
    return KeyValueSetResult::Invalid;
}

BaseObject* OGLLayer::valueForKey(BaseString* key) {
    if (const auto part = partOfFrame(key)) return BaseNumber::numberWithDouble(frame_.*part);
    if (objectsAreEqual(key, "rotation"_S)) return BaseNumber::numberWithFloat(static_cast<float>(rotation_));
    if (objectsAreEqual(key, "enabled"_S)) return BaseNumber::numberWithInteger(isHidden() ? 0 : 1);
    return nullptr;
}

void OGLLayer::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject*) {
    // A layer without an identifier ignores these messages, and so does one whose identifier isn't
    // the one in the message.
    if (!objectsAreEqual(name, notification::layoutChanged) || !info || !identifier) return;
    if (!objectsAreEqual(info->valueForKey("layerID"_S), identifier)) return;
    const auto* frame = cast<BaseObjectWrapper<LayerRect>>(info->valueForKey("OGLLayerFrame"_S));
    // A missing frame, or one without area, hides the layer, which keeps its earlier frame.
    const bool shows = frame && hasArea(frame->value);
    // The frame is set before the layer is shown, so that it appears in its new place.
    if (shows) setFrame(frame->value, true);
    setHidden(!shows);
}

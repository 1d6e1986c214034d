/*
 * Places a picture in the layer's bounds and draws it. A new texture or size leads at once to
 * `layoutImage`, and a new content mode does so at the next layout; the result is kept in
 * `imageRect_`. Drawing relies on that rectangle and goes either through the canvas, with the
 * style that holds the texture, or through the engine, with the texture's premultiplied copy.
 */
#include "graphics/layers/OGLImageLayer.h"

#include "graphics/context/OGLDraw2D.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/scene/drawing2D.h"

namespace {

using enum OGLImageLayer::ContentMode;

LayerSize drawnSize(int32_t mode, const LayerSize& image, const LayerSize& room) {
    // An image without area gets the size 0 by 0, which `drawContent` then skips. This also keeps
    // the ratio below from dividing by zero.
    if (!(image.width > 0 && image.height > 0)) return {};
    if (mode == Stretch) return room;
    if (mode != AspectFit && mode != AspectFill) return image;
    const double ratio = image.width / image.height;
    // A picture of 200 by 100 in a room of 100 by 100 has the ratio 2. `AspectFit` takes the
    // room's width and gives 100 by 50; `AspectFill` takes its height and gives 200 by 100.
    const bool takesHeight = (room.width > ratio * room.height) == (mode == AspectFit);
    return takesHeight ? LayerSize{ratio * room.height, room.height} : LayerSize{room.width, room.width / ratio};
}

/// How much of the room that the picture leaves lies to its left, and how much below it.
LayerPoint sharesOfFreeRoom(int32_t mode) {
    // A mode that names no side on an axis centres the picture there.
    const auto share = [](bool isLow, bool isHigh) { return isLow ? 0 : isHigh ? 1 : 0.5; };
    return {share(mode == Left || mode == TopLeft || mode == BottomLeft,
                  mode == Right || mode == TopRight || mode == BottomRight),
            share(mode == Bottom || mode == BottomLeft || mode == BottomRight,
                  mode == Top || mode == TopLeft || mode == TopRight)};
}

}  // namespace

OGLImageLayer::OGLImageLayer(const LayerRect& frame) : Object(frame), imageStyle_(makeRetained<OGLStyle>()) {
    setPremultipliedCache(true);
    // Lets `findTouchTarget` go on to the layers behind when the hit has no touch handler.
    setPassesTouchesThrough(true);
}

OGLImageLayer::~OGLImageLayer() = default;

OGLTexture* OGLImageLayer::texture() const { return imageStyle_->texture(); }

void OGLImageLayer::setTexture(OGLTexture* texture) {
    // The texture is shared by everything that shows the same source, so a scale set elsewhere
    // must not carry over.
    if (texture) texture->setScale(1, 1);
    imageStyle_->setTexture(texture);
    layoutImage();
    setNeedsDisplay();
}

KeyValueSetResult OGLImageLayer::setValueForKey(BaseObject* value, BaseString* key) {
    if (!objectsAreEqual(key, "img"_S)) return OGLLayer::setValueForKey(value, key);
    setTexture(OGLTexture::textureFromResource(stringValueOfObject(value)));
    return keyApplied;
}

void OGLImageLayer::layoutImage() {
    const LayerSize room = sizeOf(getBounds());
    LayerSize size;
    if (texture())
        size =
            drawnSize(contentMode(),
                      {static_cast<double>(texture()->getWidth()), static_cast<double>(texture()->getHeight())}, room);
    const LayerPoint shares = sharesOfFreeRoom(contentMode());
    // The free room is negative where the picture is larger: 200 wide in 100, centred, it starts
    // at -50 and overhangs both sides equally.
    imageRect_ = {(room.width - size.width) * shares.x, (room.height - size.height) * shares.y, size.width,
                  size.height};
}

void OGLImageLayer::drawContent(OGLDraw2D* draw) {
    OGLLayer::drawContent(draw);
    recordLayerRenderingPath({"OGLImageLayer"_S, LayerRenderingPath::VEFull});
    if (!texture() || !hasArea(imageRect_)) return;
    const auto [x, y, width, height] = toFloat(imageRect_);
    // The canvas is given the centre of the picture, the engine its lower left corner. Without an
    // engine copy nothing is drawn.
    if (draw) {
        selectStyle(imageStyle_, draw);
        draw->drawImageSized(x + width / 2, y + height / 2, 0, true, width, height, 0);
    } else if (VETexture* picture = texture()->vectorEngineTexture()) {
        drawImage2D({x, y}, {width, height}, picture, nullptr, false);
    }
}

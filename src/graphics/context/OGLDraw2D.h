#pragma once

#include "canvas/CKVDraw2D.h"
#include "graphics/context/OGLLayerContext.h"
#include "graphics/context/OGLShader.h"
#include "graphics/context/OGLStyle.h"

/// The canvas as the layers use it: it hands out growing depths, so that what is drawn later lies in front, and keeps
/// its style and its programs alive.
///
/// A context owns it; it belongs to the thread that draws.
class OGLDraw2D final : public Object<"OGLDraw2D">, public CKVDraw2D {
public:
    /// Either may be null.
    OGLDraw2D(OGLShader* genericShader, OGLShader* textureShader);

    /// Also makes the style's textures, where this context doesn't have them yet. Null for none.
    void setStyle(OGLStyle* style);
    static void reloadLostTexture(CKVTex2D* texture);

    static constexpr int32_t minDepth() { return 0; }
    static constexpr int32_t maxDepth() { return 4096; }
    float getDepth() const { return depth_; }
    void setDepth(float depth) { depth_ = depth; }
    void resetDepth() { depth_ = 0; }
    float nextDepth() { return depth_ += 0.4f; }

    /// From now on only what lies inside of the polygon shows.
    void addDepthMaskPolygon(const BasePolygonT<LayerPoint>& polygon);
    void clearDepthMask();
    /// Fills and strokes it in the current style. Its size is in pixels, but it turns with the view.
    void fillRect(const LayerRect& rect);

    void countDraw(bool isFromCache) { ++(isFromCache ? cachedDraws_ : directDraws_); }
    void resetCounters() { directDraws_ = cachedDraws_ = 0; }
    int32_t directDraws() const { return directDraws_; }
    int32_t cachedDraws() const { return cachedDraws_; }

    OGLLayerContext& getLayerContext() { return layerContext_; }

    uint32_t ownerThread;  ///< the number of the one that drew last

private:
    const Retained<OGLShader> genericShader_, textureShader_;
    Retained<OGLStyle> style_;
    OGLLayerContext layerContext_;
    float depth_ = 0;
    int32_t directDraws_ = 0, cachedDraws_ = 0;
    bool hasDepthMask_ = false;
};

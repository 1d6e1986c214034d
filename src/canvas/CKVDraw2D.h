#pragma once

#include <optional>
#include <span>

#include "canvas/CKVArray.h"
#include "canvas/CKVView2D.h"
#include "canvas/gl/CKVMatrixState.h"
#include "canvas/gl/CKVRenderState.h"
#include "canvas/shapes/CKVStyle2D.h"
#include "canvas/text/CKVFontTex2D.h"
#include "core/text/Format.h"

/// The canvas: draws outlines, filled shapes, pictures and text at once, in world coordinates that its view maps onto
/// the viewport. What has a larger depth lies in front.
///
/// Between `beginDraw` and `endDraw` the state of OpenGL is its own. It owns neither styles nor fonts nor programs, and
/// belongs to the thread that draws. What lacks a style, a texture or points is not drawn.
class CKVDraw2D {
public:
    using WorldPoint = BasePointT<float>;

    struct Viewport {
        int32_t x = 0, y = 0, width = 256, height = 256;
        friend bool operator==(const Viewport&, const Viewport&) = default;
    };

    struct TextPlacement {
        double x = 0, y = 0;  ///< on the baseline
        float depth = 0, depthOffset = 0;
        float scale = 1;
        bool rotatesWithView = false;
        CanvasAlignment alignment = CanvasAlignment::Left;
        bool snapsToPixels = false;
    };

    CKVDraw2D();
    CKVDraw2D(const CKVDraw2D&) = delete;
    CKVDraw2D& operator=(const CKVDraw2D&) = delete;

    // The frame

    /// False while no view was set up; drawing has begun all the same.
    bool beginDraw();
    /// Puts the program and the viewport back, nothing else.
    void endDraw();
    /// Unless the viewport is the full target, clearing stays inside of it.
    void setViewport(const Viewport& viewport, bool isFullTarget);
    /// For the present viewport. False, with nothing changed, where the view rejects it.
    bool setupView(const CKVView2D::Settings& settings);
    const CKVView2D& view() const { return view_; }

    /// The style holds until the next call or `endDraw`; null for none.
    void setStyle(CKVStyle2D* style);
    /// How the outlines that follow wind on the screen.
    void setPolygonOrientation(bool isCounterclockwise);
    void setImageBlending(bool blends);
    /// Whether the colours that follow are premultiplied.
    void setPremultipliedBlending(bool isPremultiplied);

    void setGenericShader(CKVGLShader* shader) { genericShader_ = shader; }
    void setTextureShader(CKVGLShader* shader) { textureShader_ = shader; }
    /// Builds the generic program if need be. Without it nothing sensible can be drawn.
    bool hasProgram();
    void useGenericShader(bool uploadsMatrices, bool uploadsState);
    /// The generic program stands in where there is none.
    void useTextureShader(bool uploadsMatrices, bool uploadsState);

    /// Also depth and stencil.
    void clearWithColor(const CanvasColor& color);
    void clearWithComponents(float red, float green, float blue, float alpha) {
        clearWithColor({red, green, blue, alpha});
    }
    void clearDepthStencil();

    // Masks. Between `beginDepthMask` and `endDepthMask` polygons are stencilled and covered; what is drawn afterwards
    // shows only inside of them, or only outside where the mask is not inclusive, until `clearDepthMask`

    void beginDepthMask(bool isInclusive);
    void beginStencilFill();
    void stencilPolygon(std::span<const WorldPoint> points);
    void coverStencilFill();
    void endDepthMask() { isMaskInclusive_ = false; }
    void clearDepthMask();

    // Shapes in the current style. They are filled only between these two, where all together make one shape

    void beginStyleStencilFill();
    void endStyleStencilFill();
    /// Each record begins with a `WorldPoint`; the stride is in bytes. A last point that repeats the first closes it
    /// too.
    void drawPolyline(const void* records, int32_t count, int32_t stride, bool isClosed);
    /// In pixels a rectangle stays upright, in world units it turns with the view.
    void drawRectangle(float centreX, float centreY, float width, float height, bool isInWorldUnits);
    /// False without a style.
    bool moveTo(float x, float y);
    void lineTo(float x, float y);
    /// Both ends are cut square, also where they meet.
    void endPath();

    /// A line of OpenGL, which needs no style; the markers are points of its width.
    void drawPolylineSimple(std::span<const WorldPoint> points, bool isClosed, float depth, float depthOffset,
                            const CanvasColor& color, float width, bool hasMarkers, bool isLessOrEqual);

    // Pictures from the slots of the current style, with their anchor at the point and turned by degrees

    void drawImageSized(double x, double y, uint32_t slot, bool isInWorldUnits, float width, float height, float angle);
    void drawImageScaled(double x, double y, uint32_t slot, bool isInWorldUnits, float factorX, float factorY,
                         float angle);

    // Text, cut after 2047 bytes

    template <class... A>
    void drawTextFilled(CKVFontTex2D* font, const CanvasColor& fill, const TextPlacement& placement,
                        Format<std::type_identity_t<A>...> format, const A&... arguments) {
        drawFormatted<A...>(font, nullptr, &fill, placement, format, arguments...);
    }
    template <class... A>
    void drawTextStroked(CKVFontTex2D* font, const CanvasColor& stroke, const TextPlacement& placement,
                         Format<std::type_identity_t<A>...> format, const A&... arguments) {
        drawFormatted<A...>(font, &stroke, nullptr, placement, format, arguments...);
    }
    template <class... A>
    void drawTextFilledStroked(CKVFontTex2D* font, const CanvasColor& stroke, const CanvasColor& fill,
                               const TextPlacement& placement, Format<std::type_identity_t<A>...> format,
                               const A&... arguments) {
        drawFormatted<A...>(font, &stroke, &fill, placement, format, arguments...);
    }

    /// Whether the target's alpha adds up, as it must in a texture that is drawn later; else the last alpha stays.
    bool usesDestinationAlpha = true;

private:
    /// What `endDraw` puts back.
    struct Saved {
        int32_t program;
        Viewport viewport;
    };
    struct Path {
        ScreenPoint start, previous, current;
        std::optional<ScreenPoint> second;
    };

    void useShader(CKVGLShader* shader, bool uploadsMatrices, bool uploadsState);
    void applyViewport() const;
    void clear(uint32_t buffers) const;

    void startStencilling();
    void stopStencilling();
    ScreenPoint includeInCoverBox(const ScreenPoint& point);
    ScreenPoint shapePoint(const WorldPoint& point) { return includeInCoverBox(view_.worldToScreen(point)); }
    /// Null where there is no room.
    CanvasStrip::Vertex* scratchVertices(std::size_t count);

    using ImageDrawing = void (CKVStyle2D::*)(const ScreenPoint&, uint32_t, const CKVView2D*, float, float,
                                              float) const;
    void drawImage(ImageDrawing drawing, double x, double y, uint32_t slot, bool isInWorldUnits, float width,
                   float height, float angle);

    template <class... A>
    void drawFormatted(CKVFontTex2D* font, const CanvasColor* stroke, const CanvasColor* fill,
                       const TextPlacement& placement, const Format<A...>& format, const A&... arguments) {
        InlineTextBuffer text;
        appendFormat<A...>(text, format, arguments...);
        drawText(font, stroke, fill, placement, text);
    }
    void drawText(CKVFontTex2D* font, const CanvasColor* stroke, const CanvasColor* fill,
                  const TextPlacement& placement, InlineTextBuffer& text);
    /// Pushes the projection and the model-view.
    CKVFontTex2D::Layout prepareTextPlacement(const TextPlacement& placement);

    CKVMatrixState matrices_;
    CKVRenderState renderState_;
    CKVView2D view_{matrices_, renderState_};
    CKVGLShader *genericShader_ = nullptr, *textureShader_ = nullptr;
    CKVGLShader* currentShader_ = nullptr;

    std::optional<Saved> saved_;  ///< while drawing
    Viewport viewport_;
    bool isFullTarget_ = true;

    CKVStyle2D* style_ = nullptr;
    bool isCounterclockwise_ = true;
    bool blendsImages_ = true;
    std::optional<Path> path_;
    CKVArray scratch_;  ///< of floats

    bool isStencilling_ = false;
    std::optional<CoverQuad> coverBox_;  ///< around what was stencilled
    bool isMaskInclusive_ = false;
};

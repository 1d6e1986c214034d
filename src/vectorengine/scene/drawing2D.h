#pragma once

#include "core/geometry/BasePolygonT.h"
#include "core/text/BaseString.h"
#include "vectorengine/data/VEVector.h"

class BaseColor;
class BaseImage;
class VE2DIMStyledPolygon;
class VE2DIMStyledPolyline;
class VEFont;
class VEScene;
class VETexture;

// Drawing in pixels, for the next frame of the immediate scene. Only for the thread that draws. A null colour is white.

/// The one that was made current, or else the default one, which lives as long as the process.
VEScene* immediateScene();

/// Makes a scene the immediate one until the end of the scope.
class ImmediateSceneScope {
public:
    explicit ImmediateSceneScope(VEScene* scene);
    ~ImmediateSceneScope();
    ImmediateSceneScope(const ImmediateSceneScope&) = delete;
    ImmediateSceneScope& operator=(const ImmediateSceneScope&) = delete;

private:
    VEScene* const previous_;
};

void fillRect2D(const VERect& rect, BaseColor* color);
void strokeRect2D(const VERect& rect, BaseColor* color, float width);
/// Of any shape.
void fillPolygon2D(BasePolygonT<BasePointT<double>>* polygon, BaseColor* color);
void drawLine2D(const VEVector2& from, const VEVector2& to, BaseColor* color, float width);
inline void drawLine2D(float x0, float y0, float x1, float y1, BaseColor* color, float width) {
    drawLine2D({x0, y0}, {x1, y1}, color, width);
}
void drawPolyline2D(BasePolygonT<BasePointT<double>>* points, BaseColor* color, float width);
/// In its own fill colour unless another is given.
void drawStyledPolygon2D(VE2DIMStyledPolygon* polygon, BaseColor* fillColor = nullptr);
void drawStyledPolyline2D(VE2DIMStyledPolyline* polyline);

/// Which part of a text's baseline stands at its position.
enum class TextAlignment2D { Left, Centre, Right };
/// Without an outline colour there is no outline; without a text or a font, nothing.
void drawText2D(float x, float y, BaseString* text, VEFont* font, BaseColor* color, BaseColor* outlineColor = nullptr,
                TextAlignment2D alignment = TextAlignment2D::Left, float scale = 1);
/// The position is the image's middle or its lower left corner. Shows the texture up to `vExtent` of its height.
void drawImage2D(const VEVector2& position, const VEVector2& size, VETexture* texture, BaseColor* color, bool isCentred,
                 float vExtent = 1);

namespace VectorEngineUtilities {

/// An array of `BasePolygonT<BasePointT<double>>` in pixels, y up. The image has its top row first.
BaseImage* renderPolylinesToImage(BaseArray* polylines, int32_t width, int32_t height, BaseColor* background,
                                  BaseColor* lineColor, float lineWidth);

}  // namespace VectorEngineUtilities

#pragma once

#include "core/geometry/BasePolygonT.h"
#include "vectorengine/data/VEStructList.h"

class BaseColor;
class VETexture;
class VEUniversalVB;

/// A wide line with an outline around it, turned into triangles once and drawn in any number of frames.
class VE2DIMStyledPolyline final : public Object<"VE2DIMStyledPolyline"> {
public:
    /// Widths are pixels. A part without a colour or a width is left out.
    VE2DIMStyledPolyline(BasePolygonT<BasePointT<float>>* points, BaseColor* color, float width,
                         BaseColor* outlineColor = nullptr, float outlineWidth = 0);

    void draw(VEUniversalVB& buffer) const;

private:
    const ColorRGBA color_, outlineColor_;
    VEVertexList2D mainStrip_, outlineStrip_;
};

/// An area with a band along the inside of its edge, the outline, and a line on the edge, the border. It is turned into
/// triangles once and drawn in any number of frames.
class VE2DIMStyledPolygon final : public Object<"VE2DIMStyledPolygon"> {
public:
    /// Widths are pixels. A part without a colour or a width is left out, but a border with a texture is white then.
    VE2DIMStyledPolygon(BasePolygonT<BasePointT<float>>* polygon, BaseColor* fillColor,
                        BaseColor* borderColor = nullptr, VETexture* borderTexture = nullptr, float borderWidth = 0,
                        BaseColor* outlineColor = nullptr, float outlineWidth = 0);
    ~VE2DIMStyledPolygon() override;

    /// In its own fill colour unless another is given.
    void draw(VEUniversalVB& buffer, BaseColor* fillColor) const;

private:
    const ColorRGBA fillColor_, borderColor_, outlineColor_;
    const Retained<VETexture> borderTexture_;
    VEVertexList2D fillTriangles_, outlineStrip_;
    VEStructList<VETexturedVertex2D> borderStrip_;
};

#pragma once

#include <span>

#include "vectormovingmap/drawing/VMMDraw.h"

class VERenderObject;

// Lines as render objects, which are autoreleased. For the main thread.

/// Follows the great circles between the unit vectors. With a colour for each segment each has its own, else all have
/// the first. Caps, in pixels to the left and to the right, make it pickable. Null without two different points, and
/// where a segment has no great circle.
VERenderObject* buildLineObject(std::span<const VEVector3> polyline, float startCap, float endCap,
                                std::span<const ColorRGBA> colors);

/// The same in a style, whose second line becomes the companion. Without colours it has the style's.
VERenderObject* buildStyledLines(std::span<const VEVector3> polyline, const VMMDraw::LineStyle& style,
                                 std::span<const ColorRGBA> colors, bool caps);

/// Gives a line the style's look, and for the style's second line a companion on the given mesh.
void applyLineStyle(VERenderObject& line, const VMMDraw::LineStyle& style, VERenderObject* secondLine);

/// Textures that lie flat on the map begin at that unit vector, with their x towards the east.
void setLineProjectionPlane(VERenderObject& line, const VEVector3& point);

#pragma once

#include <cstdint>

#include "vectorengine/data/VEColor.h"
#include "vectorengine/data/VEVector.h"

// Vertices as they lie in the buffers of the graphics card. A bare position is a `VEVector2` or a `VEVector3`.
//
// A line has no width in its mesh: each of its points is there twice, and the program pushes the two apart along the
// expansion vector, a unit vector across the line, by as much as the zoom of the moment asks for.

struct VETexturedVertex2D {
    VEVector2 position, texCoords;
};

struct VETexturedVertex {
    VEVector3 position;
    VEVector2 texCoords;
};

/// Icons, glyphs and images are two triangles each.
constexpr int32_t verticesOfQuad = 6;

/// Of icons and labels, in clip space.
struct VEFadedVertex {
    VEVector3 position;
    VEVector2 texCoords;
    float alpha = 1;
};

/// The two vertices of a pair have opposite expansion vectors.
struct VEExpandedVertex {
    VEVector3 position, expansion;
};

/// The two vertices of a pair are equal: the program tells them apart by their numbers being even and odd.
struct VEStyledLineVertex {
    VEVector3 position, expansion;
    float u = 0;  ///< length of the line up to here
};

/// In pairs like `VEStyledLineVertex`.
struct VEColoredLineVertex {
    VEVector3 position, expansion;
    VEVector2 texCoords;  ///< length of the line up to here, and the side: 0 or 1
    ColorRGBA color;      ///< premultiplied
};

/// Along an outline in pairs like `VEStyledLineVertex`; of the filling only the position counts.
///
/// A run is the stretch of an outline between two corners. Between runs the whole part of `segment` is odd.
struct VEStyledPolyVertex {
    VEVector3 position, expansion{0, 0, 0};
    float u = 0;        ///< length of the outline up to here
    float segment = 0;  ///< twice the number of the run, plus the fraction of it that lies behind
    float runLength = 0;
};

/// One polygon in a mesh of many. The indices of such a mesh are the fill triangles of all its parts in turn, then
/// their outline strips in turn.
struct VEPolygonPart {
    enum Flag : uint32_t {
        Clockwise = 1,  ///< the area lies to the right of the outline
        Smooth = 2,     ///< no corner is so sharp that a border along the inside would stick out
    };

    uint32_t fillIndexCount = 0, outlineIndexCount = 0;
    uint32_t flags = 0;
    float outlineLength = 0;
    VEVector3 centre{0, 0, 0};  ///< on the unit sphere, above the middle of the vertices' box
    float radius = 0;           ///< half the diagonal of that box
};

static_assert(sizeof(VETexturedVertex2D) == 16 && sizeof(VETexturedVertex) == 20 && sizeof(VEExpandedVertex) == 24 &&
              sizeof(VEStyledLineVertex) == 28 && sizeof(VEStyledPolyVertex) == 36 &&
              sizeof(VEColoredLineVertex) == 48 && sizeof(VEPolygonPart) == 32);

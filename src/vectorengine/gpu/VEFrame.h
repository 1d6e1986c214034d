#pragma once

#include <cstdint>

#include "vectorengine/data/VEMatrix4.h"

/// What the drawing of one frame needs to know of its scene.
struct VEFrameView {
    VEMatrix4d cameraProjection;
    VEVector3d eye{0, 0, 0};
    VEMatrix4 projection2D;
    VEVector2 viewportSize;
    float pixelSize = 0.01f;         ///< in the world, where the camera looks
    float minPatternPixels = 0;      ///< a polygon with a shorter outline is not drawn
    float minOutlineIconPixels = 0;  ///< one with no longer an outline has no icons along it
    float terrainAltitude = 1000;    ///< metres, for terrain awareness, which is not drawn while it is NaN
    float animationSpeed = 1;        ///< cycles a second of moving patterns
};

/// What was drawn in a frame.
struct VEFrameCounters {
    int32_t styledPolygonParts = 0;
    int32_t solidTriangles3D = 0, texturedTriangles3D = 0, sprites = 0, glyphs3D = 0;
    int32_t solidTriangles2D = 0, texturedTriangles2D = 0, glyphs2D = 0;

    int32_t& triangles3D(bool areTextured) { return areTextured ? texturedTriangles3D : solidTriangles3D; }
};

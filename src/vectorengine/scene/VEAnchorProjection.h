#pragma once

#include <optional>

#include "vectorengine/data/VEMatrix4.h"
#include "vectorengine/data/VEVector.h"

/// Puts the anchors of icons and labels on the screen. It computes with doubles: close to the ground a float counts in
/// steps of half a pixel, and a slow pan would shake.
class VEAnchorProjection {
public:
    struct Anchor {
        float x = 0, y = 0;  ///< pixels from the viewport's lower left corner
        float depth = 0;     ///< from -1 on the near plane to 1 on the far one
    };

    /// Nothing is seen from the depth `farthest` on.
    VEAnchorProjection(const VEMatrix4d& cameraProjection, float width, float height, float farthest)
        : matrix_(cameraProjection), width_(width), height_(height), farthest_(farthest) {}

    /// Nothing for a point behind the camera, past the horizon, or without a position.
    std::optional<Anchor> project(const VEVector3& point) const {
        const double w = row(3, point), depth = row(2, point) / w;
        if (!(w > 0 && depth >= -1 && depth <= 1) || (depth >= farthest_ && farthest_ < 1)) return std::nullopt;
        return Anchor{static_cast<float>((row(0, point) / w + 1) * 0.5 * width_),
                      static_cast<float>((row(1, point) / w + 1) * 0.5 * height_), static_cast<float>(depth)};
    }

    /// In which direction the way from a visible point to any other leads over the screen; of any length.
    VEVector2 direction(const VEVector3& from, const VEVector3& to) const {
        const double fromW = row(3, from), toW = row(3, to);
        return {static_cast<float>((row(0, to) - row(0, from) / fromW * toW) * width_),
                static_cast<float>((row(1, to) - row(1, from) / fromW * toW) * height_)};
    }

    /// Whether any part of a rectangle in pixels lies in the viewport.
    bool shows(const VERect& rect) const { return overlap(rect, {0, 0, width_, height_}); }

    float clipX(float pixels) const { return pixels * (2 / width_) - 1; }
    float clipY(float pixels) const { return pixels * (2 / height_) - 1; }

private:
    double row(int index, const VEVector3& point) const {
        return matrix_.m[0][index] * point.x + matrix_.m[1][index] * point.y + matrix_.m[2][index] * point.z +
               matrix_.m[3][index];
    }

    VEMatrix4d matrix_;
    float width_, height_;
    float farthest_;
};

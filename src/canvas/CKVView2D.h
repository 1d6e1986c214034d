#pragma once

#include <cstdint>

#include "canvas/canvasValues.h"

class CKVMatrixState;
class CKVRenderState;

/// Maps the world onto the pixels of the viewport: one point of the world lies at an anchor, about which it is scaled
/// and turned. A larger depth is nearer. Part of a draw context, whose two states it hands on to the styles.
class CKVView2D {
public:
    struct Settings {
        int32_t lowDepth = 0, highDepth = 1023;
        bool isYDown = false;
        double anchorX = 0, anchorY = 0;  ///< parts of the viewport's width and height
        double worldX = 0, worldY = 0;    ///< what lies at the anchor
        double scaleX = 1, scaleY = 1;    ///< pixels for a unit of the world
        double rotation = 0;              ///< degrees
    };

    CKVView2D(CKVMatrixState& matrices, CKVRenderState& renderState) : matrices(matrices), renderState(renderState) {}

    /// Also applies it. False, with nothing changed, for an empty viewport and for a scale that is not above 0.
    bool setup(int32_t width, int32_t height, const Settings& settings);
    /// Sets the front face and loads the matrices; false before the first `setup`.
    bool apply();

    ScreenPoint worldToScreen(double x, double y) const;
    ScreenPoint worldToScreen(const BasePointT<float>& point) const { return worldToScreen(point.x, point.y); }
    ScreenPoint vectorToScreen(const BasePointT<float>& vector) const { return rotateVector(scaleVector(vector)); }
    ScreenPoint scaleVector(const BasePointT<float>& vector) const {
        return {vector.x * scaleX(), vector.y * scaleY()};
    }
    ScreenPoint rotateVector(const ScreenPoint& vector) const;

    float scaleX() const { return static_cast<float>(settings_.scaleX); }
    float scaleY() const { return static_cast<float>(settings_.scaleY); }
    float sine() const { return static_cast<float>(sine_); }
    float cosine() const { return static_cast<float>(cosine_); }
    bool isRotated() const { return settings_.rotation != 0; }
    bool isYDown() const { return settings_.isYDown; }
    bool isYUp() const { return !settings_.isYDown; }
    int32_t width() const { return width_; }
    int32_t height() const { return height_; }
    /// The far and the near plane.
    float lowDepthBound() const { return static_cast<float>(settings_.lowDepth) - depthMargin; }
    float highDepthBound() const { return static_cast<float>(settings_.highDepth) + depthMargin; }

    CKVMatrixState& matrices;
    CKVRenderState& renderState;

private:
    static constexpr float depthMargin = 1.49f;  ///< room for the offsets of fills and strokes

    Settings settings_;
    int32_t width_ = 0, height_ = 0;
    double sine_ = 0, cosine_ = 1;
};

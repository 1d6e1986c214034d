/*
 * Turns the settings of a view into matrices for OpenGL and into a mapping of points on the CPU.
 * Both use the same size and direction of y, which `setup` stores before `apply` loads them.
 */
#include "canvas/CKVView2D.h"

#include <GL/glew.h>

#include "canvas/gl/CKVMatrixState.h"
#include "core/geometry/Angles.h"

bool CKVView2D::setup(int32_t width, int32_t height, const Settings& settings) {
    if (width < 1 || height < 1 || !(settings.scaleX > 0 && settings.scaleY > 0)) return false;
    // The initial sine 0 and cosine 1 fit the initial rotation 0, so they may stay until the angle
    // changes.
    if (settings.rotation != settings_.rotation) {
        sine_ = std::sin(settings.rotation * degreesToRadians);
        cosine_ = std::cos(settings.rotation * degreesToRadians);
    }
    settings_ = settings;
    width_ = width;
    height_ = height;
    return apply();
}

bool CKVView2D::apply() {
    if (width_ < 1 || height_ < 1) return false;
    glFrontFace(isYUp() ? GL_CCW : GL_CW);
    const auto width = static_cast<float>(width_), height = static_cast<float>(height_);
    matrices.setModeProjection();
    // The planes are negated because the projection looks along negative z: depths 0 to 1023 give
    // -1024.49 as near and 1.49 as far.
    matrices.loadOrtho(0, width, isYUp() ? 0 : height, isYUp() ? height : 0, -highDepthBound(), -lowDepthBound());
    matrices.setModeModelview();
    matrices.loadIdentity();
    matrices.uploadMatrices();
    return true;
}

ScreenPoint CKVView2D::worldToScreen(double x, double y) const {
    // Subtracting in double keeps small distances exact far from the origin.
    const double a = (x - settings_.worldX) * settings_.scaleX, b = (y - settings_.worldY) * settings_.scaleY;
    return {static_cast<float>(a * cosine_ - b * sine_ + width_ * settings_.anchorX),
            static_cast<float>(b * cosine_ + a * sine_ + height_ * settings_.anchorY)};
}

ScreenPoint CKVView2D::rotateVector(const ScreenPoint& vector) const {
    return {vector.x * cosine() - vector.y * sine(), vector.y * cosine() + vector.x * sine()};
}

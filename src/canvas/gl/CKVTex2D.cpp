#include "canvas/gl/CKVTex2D.h"

#include <GL/glew.h>

#include <utility>

bool CKVTex2D::setPixels(int32_t bytesPerPixel, CanvasPixels pixels, int32_t width, int32_t height) {
    if (bytesPerPixel != 3 && bytesPerPixel != 4) return false;
    return defineWithPixels(bytesPerPixel == 3 ? GL_RGB : GL_RGBA, width, height, std::move(pixels));
}

bool CKVTex2D::setAnchor(float x, float y) {
    placement_.anchorX = x;
    placement_.anchorY = y;
    return true;
}

bool CKVTex2D::setScale(float x, float y) {
    if (!(x > 0 && y > 0)) return false;
    placement_.scaleX = x;
    placement_.scaleY = y;
    return true;
}

bool CKVTex2D::setStretchInsets(float left, float below, float right, float above) {
    if (!(left >= 0 && below >= 0 && right >= 0 && above >= 0)) return false;
    placement_.left = left;
    placement_.below = below;
    placement_.right = right;
    placement_.above = above;
    return true;
}

bool CKVTex2D::setDrawMode(int32_t mode) {
    placement_.drawMode = mode;
    return true;
}

void CKVTex2D::releaseTexture() {
    placement_.drawMode = 0;
    placement_.anchorX = placement_.anchorY = 0;
    placement_.scaleX = placement_.scaleY = 1;
    CKVGLTex::releaseTexture();
}

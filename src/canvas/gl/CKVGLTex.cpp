/*
 * Turns a stored format, size and pixels into one OpenGL texture. Defining only stores them; the
 * first request for the name uploads, and later ones return the same name while it is alive.
 * Uploading leaves texture 0 bound, so callers bind the name themselves.
 */
#include "canvas/gl/CKVGLTex.h"

#include <GL/glew.h>

#include <utility>

bool CKVGLTex::defineWithPixels(uint32_t format, int32_t width, int32_t height, CanvasPixels pixels) {
    CKVGLTex::releaseTexture();
    const auto fits = [](int32_t side) { return side >= smallestSize && side <= largestSize; };
    // On a refusal, pixels that own their memory are freed with the parameter.
    if (!fits(width) || !fits(height)) return false;
    format_ = format;
    width_ = width;
    height_ = height;
    pixels_ = std::move(pixels);
    return true;
}

uint32_t CKVGLTex::getTextureName(bool keepsPixels) {
    if (currentTextureName()) return name_;
    glGenTextures(1, &name_);
    if (!name_) return 0;
    namesWereMade();
    glBindTexture(GL_TEXTURE_2D, name_);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);  // as images pad their rows
    glTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(format_), width_, height_, 0, format_, GL_UNSIGNED_BYTE,
                 pixels_.get());
    glBindTexture(GL_TEXTURE_2D, 0);
    // A texture made again after this has its storage but undefined contents.
    if (!keepsPixels) pixels_ = {};
    return name_;
}

void CKVGLTex::releaseTexture() {
    pixels_ = {};
    dropTexture();
}

bool CKVGLTex::dropTexture() {
    if (!name_) return false;
    if (namesAreAlive()) {
        glBindTexture(GL_TEXTURE_2D, 0);
        glDeleteTextures(1, &name_);
    }
    name_ = 0;
    return true;
}

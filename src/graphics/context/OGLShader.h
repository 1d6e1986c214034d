#pragma once

#include "canvas/gl/CKVGLShader.h"
#include "core/objects/BaseObject.h"

/// While it is off, the canvas's programs are not built. The first frame that is drawn on the canvas turns it on.
inline bool oglShadersEnabled = true;

/// One of the canvas's two programs, as an object that a context shares with its draw contexts.
class OGLShader final : public Object<"OGLShader">, public CKVGLShader {
public:
    OGLShader();
    ~OGLShader() override;

    // False, with a warning, where the program can't be built. True at once while `oglShadersEnabled` is off.
    bool loadShaderGeneric() { return load("generic", &CKVGLShader::setGenericShaderSources); }
    bool loadShaderTexture() { return load("texture", &CKVGLShader::setTextureShaderSources); }

private:
    bool load(const char* kind, bool (CKVGLShader::*setOwnSources)());
};

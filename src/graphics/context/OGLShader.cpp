/*
 * Builds either of the canvas's programs from the sources that its base class sets, and logs
 * creation and destruction.
 */
#include "graphics/context/OGLShader.h"

#include "core/logging/log.h"

OGLShader::OGLShader() { logDebug("OGLShader : Created %p", static_cast<void*>(this)); }
OGLShader::~OGLShader() { logDebug("OGLShader : Destroyed %p", static_cast<void*>(this)); }

bool OGLShader::load(const char* kind, bool (CKVGLShader::*setOwnSources)()) {
    if (!oglShadersEnabled) return true;
    releaseProgram();
    // The steps depend on each other: the first that fails logs its warning and skips those after
    // it.
    if (!(this->*setOwnSources)())
        logWarning("Unable to affect %s shader", kind);
    else if (!compileShaders())
        logWarning("Unable to compile %s shader", kind);
    else if (!linkProgram())
        logWarning("Unable to link %s shader", kind);
    return isLinked();
}

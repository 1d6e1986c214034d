#pragma once

#include "vectorengine/gpu/GLName.h"

/// Root of the canvas objects that own names of OpenGL, and so may outlive the context that those were made in.
class CKVEnvLObj : public GLContextBound {
public:
    CKVEnvLObj() = default;
    CKVEnvLObj(const CKVEnvLObj&) = delete;
    CKVEnvLObj& operator=(const CKVEnvLObj&) = delete;
    virtual ~CKVEnvLObj() = default;
};

#pragma once

/// Root of the canvas objects that own names of OpenGL.
///
/// They may outlive the context: once `glNamesAreAlive` is false its names are gone already, and nobody may call
/// OpenGL to delete them.
class CKVEnvLObj {
public:
    CKVEnvLObj() = default;
    CKVEnvLObj(const CKVEnvLObj&) = delete;
    CKVEnvLObj& operator=(const CKVEnvLObj&) = delete;
    virtual ~CKVEnvLObj() = default;

    /// True while the context is current whose names our objects hold. Belongs to the thread that draws.
    static inline bool glNamesAreAlive = false;
};

#pragma once

#include <cstdint>

/// Root of the canvas objects that own names of OpenGL.
///
/// They may outlive the context that their names were made in, and even meet the next one. A name is used and deleted
/// only while `namesAreAlive`: afterwards it is gone, or another object's. Belongs to the thread that draws.
class CKVEnvLObj {
public:
    CKVEnvLObj() = default;
    CKVEnvLObj(const CKVEnvLObj&) = delete;
    CKVEnvLObj& operator=(const CKVEnvLObj&) = delete;
    virtual ~CKVEnvLObj() = default;

    static void contextBegan() { currentContext_ = ++contextCount_; }
    static void contextEnded() { currentContext_ = 0; }

protected:
    /// To be called when names are made.
    void namesWereMade() { contextOfNames_ = currentContext_; }
    bool namesAreAlive() const { return contextOfNames_ != 0 && contextOfNames_ == currentContext_; }

private:
    static inline uint32_t contextCount_ = 0;
    static inline uint32_t currentContext_ = 0;  ///< its number, 0 for none

    uint32_t contextOfNames_ = 0;
};

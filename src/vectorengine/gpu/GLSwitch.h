#pragma once

#include <GL/glew.h>

/// A capability of OpenGL, such as blending, that is switched only where it changes, and is back to normal in the end.
class GLSwitch {
public:
    GLSwitch(GLenum capability, bool normally) : capability_(capability), normally_(normally), isOn_(normally) {}
    ~GLSwitch() { set(normally_); }
    GLSwitch(const GLSwitch&) = delete;
    GLSwitch& operator=(const GLSwitch&) = delete;

    void set(bool on) {
        if (on == isOn_) return;
        isOn_ = on;
        if (on)
            glEnable(capability_);
        else
            glDisable(capability_);
    }

private:
    const GLenum capability_;
    const bool normally_;
    bool isOn_;
};

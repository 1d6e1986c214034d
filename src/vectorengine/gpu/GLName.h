#pragma once

#include <cstdint>
#include <utility>

/// Remembers which OpenGL context something was made in.
///
/// Objects may outlive the context of their names, and even meet the next one. A name is used and deleted only while
/// `namesAreAlive`: afterwards it is gone, or another object's. Belongs to the thread that draws.
class GLContextBound {
public:
    static void contextBegan() { currentContext_ = ++contextCount_; }
    static void contextEnded() { currentContext_ = 0; }
    /// Another number for each context of the process; 0 while there is none.
    static uint32_t currentContext() { return currentContext_; }

    /// To be called when names are made.
    void namesWereMade() { contextOfNames_ = currentContext_; }
    bool namesAreAlive() const { return contextOfNames_ != 0 && contextOfNames_ == currentContext_; }

private:
    static inline uint32_t contextCount_ = 0;
    static inline uint32_t currentContext_ = 0;

    uint32_t contextOfNames_ = 0;
};

enum class GLNameKind { Buffer, VertexArray, Texture, Framebuffer, Renderbuffer, Program };

uint32_t generateGLName(GLNameKind kind);
void deleteGLName(GLNameKind kind, uint32_t name);

/// Owns one name of OpenGL, or none. When its context has ended it is empty, and its destructor calls nothing.
template <GLNameKind Kind>
class GLName {
public:
    GLName() = default;
    GLName(GLName&& other) noexcept : name_(std::exchange(other.name_, 0)), context_(other.context_) {}
    GLName& operator=(GLName other) noexcept {
        std::swap(name_, other.name_);
        std::swap(context_, other.context_);
        return *this;
    }
    ~GLName() {
        if (get()) deleteGLName(Kind, name_);
    }

    /// A new name of the current context; none without one.
    static GLName generate() {
        GLName owner;
        if (GLContextBound::currentContext()) owner.name_ = generateGLName(Kind);
        owner.context_.namesWereMade();
        return owner;
    }

    uint32_t get() const { return context_.namesAreAlive() ? name_ : 0; }
    explicit operator bool() const { return get() != 0; }

private:
    uint32_t name_ = 0;
    GLContextBound context_;
};

using GLBuffer = GLName<GLNameKind::Buffer>;
using GLVertexArray = GLName<GLNameKind::VertexArray>;
using GLTexture = GLName<GLNameKind::Texture>;
using GLFramebuffer = GLName<GLNameKind::Framebuffer>;
using GLRenderbuffer = GLName<GLNameKind::Renderbuffer>;
using GLProgram = GLName<GLNameKind::Program>;

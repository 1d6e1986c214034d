#pragma once

#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"
#include "platform/gl_surface.h"

namespace notification {
/// OpenGL objects can be made again.
inline constexpr BaseString* contextCreated = "ogl_context_created"_S;
/// The names of all OpenGL objects are void.
inline constexpr BaseString* contextDestroyed = "ogl_context_destroyed"_S;
}  // namespace notification

class OGLDraw2D;
class OGLFBO;
class OGLShader;

/// The OpenGL context that a thread draws with. Textures and styles hear of a new or lost one by the notifications
/// `notification::contextCreated` and `notification::contextDestroyed`, which reach them before the call that causes
/// them returns.
class OGLContext final : public Object<"OGLContext"> {
public:
    /// A borrowed context is somebody else's: its wrapper never unbinds or deletes it.
    enum Ownership { Owned, Borrowed };

    /// A wrapper without a context, which is made on the default window when it is first needed.
    OGLContext();
    OGLContext(const platform::NativeWindow& window, platform::GLContext context, Ownership ownership);
    ~OGLContext() override;

    /// The thread's context, current and made on demand; null when there can be none, or it can't be made current.
    static OGLContext* getCurrentContext();
    /// The context must be current already. False, with nothing changed, for null and for a wrapper without a context.
    static bool setCurrentContext(OGLContext* context);
    /// Forgets the thread's context without touching it: whoever owns it is about to delete it.
    static void clearCurrentContext();

    /// Another number after each change of the context, by which users notice that their textures are gone.
    static int32_t loadId() { return loadId_; }

    bool createGLContext();
    void deleteGLContext();
    /// Makes the context first if there is none; null when that fails.
    platform::GLContext makeCurrent();

    /// The canvas of this context, made on first use.
    OGLDraw2D* getDraw2D();
    /// Another one, with the same programs.
    OGLDraw2D* createDraw2D();
    /// Builds the canvas's programs where `oglShadersEnabled` has kept them from being built so far.
    void loadShaders();

    /// Rendering into the target must have begun.
    void pushFBO(OGLFBO* target);
    /// Ends rendering into the last target, and goes on with the one before it.
    void popFBO();

private:
    static Retained<OGLContext>& currentContextSlot();
    static inline int32_t loadId_ = 0;

    platform::NativeWindow window_;
    platform::GLContext context_ = nullptr;
    Ownership ownership_ = Owned;

    Retained<OGLShader> genericShader_, textureShader_;  ///< without a program where that can't be built
    Retained<OGLDraw2D> draw2D_;
    std::vector<Retained<OGLFBO>> targets_;
};

#pragma once

#include "vectorengine/gpu/VEFrame.h"
#include "vectorengine/gpu/VERenderObject.h"
#include "vectorengine/gpu/VEShaders.h"
#include "vectorengine/gpu/VEViewVolume.h"

/// Draws the object lists of render groups; a scene makes one for each frame, on the thread that draws.
///
/// Each function puts its program to use, and leaves no vertex array bound and the stencil test off. Blending, face
/// culling and depth are the caller's. Objects that can't be seen cost no call of OpenGL, nor does a list of only such.
class VEListDrawer {
public:
    using Objects = std::span<const Retained<VERenderObject>>;

    /// Which pixels animated lines leave out.
    enum class Stencil {
        OncePerPixel,  ///< the lines that ask for it: those that one of them has drawn
        AsLeft,        ///< all lines: those that fail the stencil function that was set before
    };

    VEListDrawer(const VEFrameView& view, VEFrameCounters& counters);

    void drawSolid(Objects objects, float groupAlpha);
    void drawTextured(Objects objects, float groupAlpha);
    /// The light travels in a direction of the world, and falls on flat land as it does where the view's vertical
    /// stands.
    void drawHeightColored(Objects objects, float groupAlpha, const VEVector3& lightDirection,
                           const VEVector3& vertical);
    void drawTerrainAwareness(Objects objects, float groupAlpha);
    void drawExpandedLines(Objects objects, float groupAlpha);
    void drawStyledLines(Objects objects, float groupAlpha);
    void drawAnimatedLines(Objects objects, float groupAlpha, Stencil stencil = Stencil::OncePerPixel);
    void drawStyledPolygons(Objects objects, float groupAlpha);
    void drawLines(Objects objects, float groupAlpha);

    void drawSolid2D(Objects objects, float groupAlpha);
    /// Indexed lines and line strips alike.
    void drawLines2D(Objects objects, float groupAlpha);

private:
    enum class Primitive { Triangles, Lines };

    /// Calls `draw(object, alpha)` for each object that may be seen, with the program in use.
    template <class Program, class Draw>
    void forVisible(Objects objects, float groupAlpha, Program& program, Draw draw);
    /// Each object in its one colour. Returns the number of triangles.
    template <class Program>
    int32_t drawPlain(Objects objects, float groupAlpha, Program& program, Primitive primitive);
    template <class Program, class SetUniforms>
    void drawTexturedSurfaces(Objects objects, float groupAlpha, Program& program, SetUniforms setUniforms);
    template <class Program, class SetUniforms>
    void drawBands(Objects objects, float groupAlpha, Stencil use, Program& program, SetUniforms setUniforms);
    bool mayBeSeen(const VERenderObject& object) const;
    void use(VEShaders::World& program) const;
    void use(VEShaders::Solid2D& program) const;

    const VEFrameView view_;
    VEFrameCounters& counters_;
    VEShaders& shaders_;
    const VEViewVolume volume_;
    const VEVector3 origin_;
    const VEMatrix4 projectionFromOrigin_;
};

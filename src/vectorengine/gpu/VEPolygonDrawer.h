#pragma once

#include "vectorengine/gpu/GLSwitch.h"
#include "vectorengine/gpu/VEFrame.h"
#include "vectorengine/gpu/VERenderObject.h"
#include "vectorengine/gpu/VEShaders.h"
#include "vectorengine/gpu/VEViewVolume.h"

/// Draws the styled polygons of one list: each object's fillings, then its inner outlines, outlines and icons.
/// It lives as long as that takes, on the thread that draws.
///
/// An inner outline is a band that would stick out at corners and overlap itself; the stencil prevents both. Its low
/// five bits take a number for each such object wherever it is filled. The inner outline passes only there and lowers
/// the number, so each pixel passes once; the outline passes only where the stencil doesn't hold the number. The high
/// three bits take the object's stencil value where its inner outline is, and keep later objects of that value out.
class VEPolygonDrawer {
public:
    VEPolygonDrawer(VEShaders::StyledPolygon& program, const VEFrameView& view, const VEViewVolume& volume,
                    VEFrameCounters& counters);

    /// The program must be in use. The margin is how far the object draws beside its vertices.
    void draw(const VERenderObject& object, float groupAlpha, float margin);

private:
    struct VisiblePart;
    struct Scratch;

    /// False when the fillings reach past the mesh's indices.
    bool findVisibleParts(const VERenderObject& object, float groupAlpha, float margin);
    bool mayBeSeen(const VEPolygonPart& part, float margin) const;

    void takeNextStencilNumber();

    void drawFillings(const VERenderObject& object);
    void drawInnerOutlines(const VERenderObject& object);
    void drawOutlines(const VERenderObject& object);
    void drawIcons(const VERenderObject& object);
    void setTexture(const VETexture* texture, VEShaders::StyledPolygon::Mode mode);
    void setBand(float width, const VETexture* texture, bool textureRunsAlong);

    enum class Piece { Filling, Outline };
    /// Draws that piece of the wanted ones among the visible parts, in as few calls as their alphas allow.
    template <class IsWanted>
    void drawParts(Piece piece, const ColorRGBA& color, IsWanted isWanted);
    void gather(Piece piece, const VisiblePart& visible);
    void drawGathered(Piece piece);

    VEShaders::StyledPolygon& program_;
    const VEFrameView& view_;
    const VEViewVolume& volume_;
    VEFrameCounters& counters_;
    Scratch& scratch_;
    int32_t stencilNumber_ = 0;  ///< 1 to 31; 0 before the first object that needs one
    bool isTextured_ = false;
    GLSwitch stencilTest_{GL_STENCIL_TEST, false}, blending_{GL_BLEND, true};
};

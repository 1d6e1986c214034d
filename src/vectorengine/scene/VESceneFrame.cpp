/*
 * Draws one frame of a scene in a fixed order and counts what was drawn. `render` resets the
 * counters, clears the target, runs a temporary `Frame` and empties the immediate buffer. The
 * `Frame` first settles which labels have room, then draws the world group by group against a
 * shared depth buffer, and last the 2D shapes and the screen groups without a depth test. GL state
 * carries over from step to step, so the steps can't be reordered freely.
 */
#include <GL/glew.h>

#include "vectorengine/debug/VEStats.h"
#include "vectorengine/gpu/VEListDrawer.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/scene/VEScene.h"

namespace {

using AuxiliaryLayer = VERenderGroup3D::AuxiliaryLayer;

bool hasSomethingToShow(const VERenderGroup& group) { return group.alpha() > 0 && !group.isEmpty(); }

void clearDepthAndStencil() {
    // `glClear` obeys the write masks, and `drawSurfaces` leaves depth writing off. Without these
    // two lines the old depths would survive.
    glDepthMask(GL_TRUE);
    glStencilMask(0xFF);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
}

/// From now on a pixel that is drawn under the stencil test is marked, and a marked one isn't drawn again.
void beginMarking() {
    glStencilMask(0xFF);
    glClear(GL_STENCIL_BUFFER_BIT);
    // After the clear a pixel holds 0, which differs from 1, so the first fragment passes and
    // writes 1. The next finds 1 and fails. A fragment that fails the depth test leaves no mark.
    glStencilFunc(GL_NOTEQUAL, 1, 0xFF);
    glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
}

/// Returns the number of quads.
int32_t drawQuads(const VEElementBatch& batch, const VETexture* texture, int32_t vertexCount) {
    if (!texture || !texture->isAlive()) return 0;
    glBindTexture(GL_TEXTURE_2D, texture->glName());
    batch.bindVertexArray();
    glDrawArrays(GL_TRIANGLES, 0, vertexCount);
    glBindVertexArray(0);
    return vertexCount / verticesOfQuad;
}

/// With either of the two glyph programs, which is in use. Returns the number of quads.
template <class Program>
int32_t drawGlyphs(Program& program, const VETextBatch& batch, int32_t vertexCount, float groupAlpha) {
    const VETextLook& look = batch.look;
    program.vsuColor1.set(premultiplied(look.color, groupAlpha));
    // The programs choose between two colours by a quad's number. Without an outline each
    // character has a single quad, so both colours must be the same, or every other character
    // would come out in a colour left from an earlier batch.
    program.vsuColor2.set(premultiplied(look.hasOutline() ? *look.outlineColor : look.color, groupAlpha));
    return drawQuads(batch, look.font->atlas().texture(), vertexCount);
}

}  // namespace

/// The drawing of one frame into the framebuffer that is bound.
class VEScene::Frame {
public:
    explicit Frame(VEScene& scene)
        : scene_(scene),
          counters_(scene.counters_),
          projection_(scene.anchorProjection()),
          projection2D_(scene.custom2DProjection.value_or(
              VEMatrix4::ortho2D(0, 0, scene.viewport_.width, scene.viewport_.height))),
          drawer_({.cameraProjection = scene.cameraProjectionMatrix_,
                   .eye = scene.eye(),
                   .projection2D = projection2D_,
                   .viewportSize = {scene.viewport_.width, scene.viewport_.height},
                   .pixelSize = scene.pixelSize_,
                   .minPatternPixels = scene.minPatternPixels,
                   .minOutlineIconPixels = scene.minOutlineIconPixels,
                   .terrainAltitude = scene.terrainAltitude,
                   .animationSpeed = scene.animationSpeed},
                  counters_) {}

    /// Depth and stencil are clear before and after.
    void draw() {
        GLint savedProgram = 0;
        glGetIntegerv(GL_CURRENT_PROGRAM, &savedProgram);
        setUpState();

        // Comes first because a label may have to give way to one of a later group, while
        // `drawLabels` already runs group by group.
        placeLabels();
        // When no group was drawn, depth and stencil are still clear from the start and the clear
        // is spared.
        if (drawWorld()) clearDepthAndStencil();
        // This stops depth writing too, so from here on what is drawn later simply covers what was
        // drawn before.
        glDisable(GL_DEPTH_TEST);
        if (drawImmediate()) clearDepthAndStencil();
        drawScreenGroups();

        glEnable(GL_DEPTH_TEST);
        glUseProgram(static_cast<GLuint>(savedProgram));
    }

private:
    /// The canvas, which may have drawn last, works with another.
    void setUpState() const {
        const VERect& area = scene_.viewport_;
        glViewport(static_cast<GLint>(area.x), static_cast<GLint>(area.y), static_cast<GLsizei>(area.width),
                   static_cast<GLsizei>(area.height));
        glActiveTexture(GL_TEXTURE0);
        glEnable(GL_BLEND);
        // Expects colours already multiplied by their alpha, hence the calls of `premultiplied`.
        // White at alpha 0.5 is 0.5 in each channel, and over a grey of 0.2 it gives 0.5 + 0.2 *
        // 0.5 = 0.6.
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        // A fragment at exactly the stored depth passes, so an overlay that coincides with a solid
        // isn't lost.
        glDepthFunc(GL_LEQUAL);
        glDisable(GL_STENCIL_TEST);
        glDisable(GL_CULL_FACE);
    }

    /// The labels of all groups compete for the same room, so all are collected before any is drawn.
    void placeLabels() {
        for (VERenderGroup3D* group : scene_.renderGroups3D_) {
            // Runs even for a group that isn't shown, and before its alpha is read. `drawWorld`
            // relies on this and doesn't advance the groups again.
            group->advance();
            // Labels that can't be seen must not take room from others.
            if (!(group->alpha() > 0)) continue;
            for (const auto& [layer, batch] : group->labels) batch->collect(scene_, projection_);
        }
        scene_.declutter_.resolve(scene_.viewport_.width, scene_.viewport_.height);
    }

    /// False when there was nothing to draw.
    bool drawWorld() {
        bool hasDrawn = false;
        for (const VERenderGroup3D* group : scene_.renderGroups3D_) {
            if (!hasSomethingToShow(*group)) continue;
            // Needed for each group, since the one before ended with the test off for its sprites
            // and labels. Depth isn't cleared between groups, so nearer solids of an earlier group
            // still hide surfaces of a later one.
            glEnable(GL_DEPTH_TEST);
            drawSurfaces(*group);
            drawLinesAndAreas(*group);
            drawAuxiliaryLayers(*group);
            // Sprites and labels are never hidden by terrain or solids of their own group. They
            // leave no depth either, so surfaces of a later group can cover them.
            glDisable(GL_DEPTH_TEST);
            drawSprites(group->sprites, group->alpha());
            drawLabels(*group);
            hasDrawn = true;
        }
        return hasDrawn;
    }

    void drawSurfaces(const VERenderGroup3D& group) {
        const float alpha = group.alpha();
        glEnable(GL_CULL_FACE);
        glDepthMask(GL_TRUE);
        drawer_.drawSolid(group.solidList.objects(), alpha);
        // From here depth is tested but not written: solids hide the overlays behind them, while
        // overlays don't hide one another by depth. Writing comes back with the next group's
        // solids or with `clearDepthAndStencil`.
        glDepthMask(GL_FALSE);
        drawer_.drawSolid(group.overlaySolidList.objects(), alpha);
        drawer_.drawTextured(group.overlayTexturedList.objects(), alpha);
        drawer_.drawHeightColored(group.heightColorList.objects(), alpha, lightDirection(), scene_.focusPoint);
        drawer_.drawTerrainAwareness(group.terrainAwarenessList.objects(), alpha);
        glDisable(GL_CULL_FACE);
    }

    /// In the world. Light falls from the screen's upper left, however the map is turned.
    VEVector3 lightDirection() const {
        const VEVector3d onScreen = VEVector3d{1, -1, 0}.normalized();
        const auto along = [&](const VEVector3d& axis) {
            // Turns a world axis into the camera's space and measures it along the light, which
            // yields the light's component on that axis without an inverse matrix. With the
            // camera's x axis along the world's y and its y axis along the world's -x, the result
            // is about (0.71, 0.71, 0).
            return scene_.viewMatrix_.transformDirection(axis).dot(onScreen);
        };
        return toFloat({along({1, 0, 0}), along({0, 1, 0}), along({0, 0, 1})});
    }

    void drawLinesAndAreas(const VERenderGroup3D& group) {
        const float alpha = group.alpha();
        drawer_.drawExpandedLines(group.expandedLineList.objects(), alpha);
        drawer_.drawStyledLines(group.styledLineList.objects(), alpha);
        drawer_.drawAnimatedLines(group.animatedLineList.objects(), alpha);
        drawer_.drawStyledPolygons(group.styledPolygonList.objects(), alpha);
        drawer_.drawLines(group.lineList.objects(), alpha);
    }

    void drawAuxiliaryLayers(const VERenderGroup3D& group) {
        // True while the stencil holds marks that the next avoiding lines should respect. For
        // marking sprites, avoiding lines, plain lines and avoiding lines again, the first lines
        // keep clear of the sprites, the plain ones end the marking, and the last start on a
        // cleared stencil. An empty layer is skipped and changes nothing.
        bool isMarking = false;
        for (const AuxiliaryLayer& layer : group.auxiliaryLayers) {
            if (layer.kind == AuxiliaryLayer::Sprites && !layer.sprites.isEmpty()) {
                isMarking = layer.stencilMode == AuxiliaryLayer::Marking;
                if (isMarking) {
                    beginMarking();
                    glEnable(GL_STENCIL_TEST);
                }
                drawSprites(layer.sprites, group.alpha());
                // Sprites that don't mark are drawn with the test off, so they neither heed marks
                // nor leave any.
                glDisable(GL_STENCIL_TEST);
            } else if (layer.kind == AuxiliaryLayer::AnimatedLines && !layer.lines.isEmpty()) {
                const bool avoidsMarks = layer.stencilMode == AuxiliaryLayer::Avoiding;
                if (avoidsMarks && !isMarking) beginMarking();  // or it would avoid what some area has left behind
                drawer_.drawAnimatedLines(
                    layer.lines.objects(), group.alpha(),
                    avoidsMarks ? VEListDrawer::Stencil::AsLeft : VEListDrawer::Stencil::OncePerPixel);
                isMarking = avoidsMarks;
            }
        }
    }

    void drawSprites(const VEElementGroup<VESpriteBatch>& sprites, float groupAlpha) {
        for (const auto& [layer, batch] : sprites) {
            // This also advances the sprites' animations, so a batch must be filled only once a
            // frame.
            const int32_t vertexCount = batch->fill(projection_);
            if (vertexCount == 0) continue;
            shaders_.sprite.use();
            // Carries only the group's alpha; each sprite's own fade is in its vertices.
            shaders_.sprite.vsuMulColor.set(premultiplied(opaqueWhite, groupAlpha));
            shaders_.sprite.vsuZFade.set(scene_.fadeDepths_);
            counters_.sprites += drawQuads(*batch, batch->look, vertexCount);
        }
    }

    void drawLabels(const VERenderGroup3D& group) {
        for (const auto& [layer, batch] : group.labels) {
            const int32_t vertexCount = batch->fill(projection_);
            if (vertexCount == 0) continue;
            shaders_.glyph3D.use();
            shaders_.glyph3D.vsuZFade.set(scene_.fadeDepths_);
            counters_.glyphs3D += drawGlyphs(shaders_.glyph3D, *batch, vertexCount, group.alpha());
        }
    }

    /// False when there was nothing to draw.
    bool drawImmediate() {
        VEUniversalVB& buffer = *scene_.immediateBuffer;
        if (buffer.commands().empty()) return false;
        buffer.upload();
        buffer.draw(scene_.viewport_, counters_);
        return true;
    }

    void drawScreenGroups() {
        for (VERenderGroup2D* group : scene_.renderGroups2D_) {
            // Screen groups have no part in the placing of labels, so they advance only now.
            group->advance();
            if (!hasSomethingToShow(*group)) continue;
            drawer_.drawSolid2D(group->solidList.objects(), group->alpha());
            drawer_.drawLines2D(group->indexedLineList.objects(), group->alpha());
            drawer_.drawLines2D(group->lineStripList.objects(), group->alpha());
            drawTexts(*group);
        }
    }

    void drawTexts(const VERenderGroup2D& group) {
        for (const auto& [layer, batch] : group.texts) {
            const int32_t vertexCount = batch->fill();
            if (vertexCount == 0) continue;
            shaders_.glyph2D.use();
            // `fill` gets no projection here, unlike that of sprites and labels, so the program
            // needs the matrix to place the text.
            shaders_.glyph2D.vsuPrMatrix.set(projection2D_);
            counters_.glyphs2D += drawGlyphs(shaders_.glyph2D, *batch, vertexCount, group.alpha());
        }
    }

    VEScene& scene_;
    VEFrameCounters& counters_;
    VEShaders& shaders_ = VEShaders::shared();
    const VEAnchorProjection projection_;
    // Must stay above `drawer_`: members are initialised in the order of their declaration, and
    // the drawer is given this matrix.
    const VEMatrix4 projection2D_;
    VEListDrawer drawer_;
};

void VEScene::render(VERenderer* renderer, BaseColor* clearColor) {
    VERendererDisplay* display = VERendererDisplay::sharedRenderer();
    if (!renderer) renderer = display;

    counters_ = {};
    if (viewport_.width >= 1 && viewport_.height >= 1 && renderer->hasPixels()) {
        renderer->clear(clearColor, viewport_);
        Frame(*this).draw();
    }
    // Done even when nothing could be drawn, or the requests of several frames would pile up.
    immediateBuffer->reset();

    // Only frames for the window enter the statistics. After any other renderer the window's is
    // bound again, even if the frame was skipped.
    if (renderer == display)
        VEStats::sharedInstance()->add(counters_);
    else
        display->rebind();
}

void VEScene::addDeclutterCandidate(VEDeclutterElement* element) {
    // Starts at 0, 0 because label rectangles count from the viewport's corner, not the window's.
    // In a viewport 800 wide that begins at x = 100, a label starting at 850 is outside.
    if (overlap(element->rect, {0, 0, viewport_.width, viewport_.height}))
        declutter_.addCandidate(element);
    else
        element->hidden = true;
}

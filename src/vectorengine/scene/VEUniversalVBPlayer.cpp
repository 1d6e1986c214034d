/*
 * Plays the recorded commands through OpenGL. The player carries a running first vertex, the next
 * transform, the next scissor rectangle and the stencil level from one command to the next, so
 * each command must be played once and in order. Clips and polygons are drawn into the stencil,
 * after which the test is set back to the current level. The final cleanup leaves other drawing
 * unaffected by the stencil and scissor tests.
 */
#include <GL/glew.h>

#include "vectorengine/gpu/VEFrame.h"
#include "vectorengine/gpu/VEShaders.h"
#include "vectorengine/scene/VEUniversalVB.h"

namespace {

using Primitive = VEUniversalVB::Primitive;

GLenum modeOf(Primitive primitive) {
    switch (primitive) {
        case Primitive::Lines:
            return GL_LINES;
        case Primitive::LineStrip:
            return GL_LINE_STRIP;
        case Primitive::TriangleStrip:
            return GL_TRIANGLE_STRIP;
        case Primitive::TriangleFan:
            return GL_TRIANGLE_FAN;
        case Primitive::Triangles:
            break;
    }
    return GL_TRIANGLES;
}

}  // namespace

/// Carries out the commands of one frame in turn.
class VEUniversalVB::Player {
public:
    Player(const VEUniversalVB& buffer, const VERect& viewport, VEFrameCounters& counters)
        : viewport_(viewport),
          counters_(counters),
          nextTransform_(buffer.transforms_.data()),
          nextScissor_(buffer.scissors_.data()) {
        program_.use();
        // Holds until the first command that sets a transform, and is what an empty transform
        // stack gives.
        program_.vsuTrMatrix.set({});
        program_.vsuPrMatrix.set(VEMatrix4::ortho2D(0, 0, viewport.width, viewport.height));
        program_.vsuZLevel.set(0.99f);
        program_.fsuNoDiscard.set(false);
    }

    void play(const Command& command) {
        switch (command.operation) {
            case Operation::Draw:
                draw(command);
                break;
            case Operation::SetTransform:
                program_.vsuTrMatrix.set(*nextTransform_++);
                break;
            case Operation::SetScissor:
                setScissor(*nextScissor_++);
                break;
            case Operation::EndScissor:
                glDisable(GL_SCISSOR_TEST);
                break;
            case Operation::EnterStencilClip:
                // Passes the old level but has raised it by the time the call restores the test.
                // Going from 1 to 2, pixels at 1 become 2, so a nested rectangle counts only
                // inside its parent, and later drawing is held to 2.
                drawWithStencil(command, GL_EQUAL, level_++, GL_INCR, Invisibly);
                break;
            case Operation::LeaveStencilClip:
                // The reverse: pixels at 2 go back to 1, and drawing is then clipped to 1.
                drawWithStencil(command, GL_EQUAL, level_--, GL_DECR, Invisibly);
                break;
            case Operation::MarkPolygon:
                // Takes no notice of the clip, so pixels outside it are marked as well; the
                // covering has to deal with them.
                drawWithStencil(command, GL_ALWAYS, 0, GL_INVERT, Invisibly);
                break;
            case Operation::CoverPolygon:
                // Inverting a pixel as it is drawn puts its level back. At level 1, marked pixels
                // inside the clip hold 254 and return to 1, while those outside it hold 255 and
                // fail this test. The second pass catches them, as 255 is above 128, and makes
                // them 0. This works while levels stay below 127.
                drawWithStencil(command, GL_EQUAL, mark(), GL_INVERT, Visibly);
                // The polygon was also marked where it is clipped away.
                if (level_ != 0) drawWithStencil(command, GL_LESS, 128, GL_INVERT, Invisibly);
                break;
            case Operation::FillAndMark:
                // Once drawn, a pixel no longer equals the level, so overlapping triangles of one
                // shape do not blend twice.
                drawWithStencil(command, GL_EQUAL, level_, GL_INVERT, Visibly);
                break;
            case Operation::DrawInsideMark:
                drawWithStencil(command, GL_EQUAL, mark(), GL_INVERT, Visibly);
                break;
            case Operation::RemoveRestOfMark:
                // Clears the marks that the drawing inside did not cover; left in place, they
                // would fail the level test and block later drawing.
                drawWithStencil(command, GL_EQUAL, mark(), GL_INVERT, Invisibly);
                break;
        }
        // Also counts vertices whose drawing was skipped, or each later command would start at the
        // wrong place.
        firstVertex_ += command.vertexCount;
    }

private:
    enum Visibility : GLboolean { Invisibly = GL_FALSE, Visibly = GL_TRUE };

    // What GL_INVERT makes of the level in a stencil of 8 bits: 2 becomes 253.
    uint8_t mark() const { return level_ ^ 0xFF; }

    void setScissor(const VERect& rect) const {
        glEnable(GL_SCISSOR_TEST);
        // OpenGL counts scissor rectangles from the window's corner, the recorded ones from the
        // viewport's. Fractions are cut off: 10.7 becomes 10.
        glScissor(static_cast<GLint>(viewport_.x + rect.x), static_cast<GLint>(viewport_.y + rect.y),
                  static_cast<GLsizei>(rect.width), static_cast<GLsizei>(rect.height));
    }

    /// Even what is transparent reaches the stencil. Afterwards drawing is clipped to the level again.
    void drawWithStencil(const Command& command, GLenum comparison, uint8_t reference, GLenum change,
                         Visibility visibility) {
        glEnable(GL_STENCIL_TEST);
        glStencilFunc(comparison, reference, 0xFF);
        glStencilOp(GL_KEEP, GL_KEEP, change);
        glColorMask(visibility, visibility, visibility, visibility);
        program_.fsuNoDiscard.set(true);
        draw(command);
        program_.fsuNoDiscard.set(false);
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
        // The test stays on, so plain draws that follow are clipped by it without any setup of
        // their own.
        glStencilFunc(GL_EQUAL, level_, 0xFF);
    }

    void draw(const Command& command) {
        if (command.vertexCount == 0) return;
        // A font's atlas goes before a texture. A command with neither binds nothing and leaves
        // the last texture in place.
        if (const VETexture* texture = command.font ? command.font->atlas().texture() : command.texture.get()) {
            // A texture that is gone drops the whole command, along with any change it would make
            // to the stencil.
            if (!texture->isAlive()) return;
            glBindTexture(GL_TEXTURE_2D, texture->glName());
        }
        if (command.lineWidth > 0) glLineWidth(command.lineWidth);
        glDrawArrays(modeOf(command.primitive), firstVertex_, command.vertexCount);
        count(command);
    }

    void count(const Command& command) {
        if (command.lineWidth > 0) return;
        const int32_t vertices = command.vertexCount;
        // Strips and fans share vertices, so 5 make 3 triangles; the maximum keeps a single vertex
        // from counting as -1. Lines have already returned above.
        const int32_t triangles = command.primitive == Primitive::Triangles ? vertices / 3 : std::max(vertices - 2, 0);
        // Counts quads, so the outline of a glyph adds to the number as well.
        if (command.font)
            counters_.glyphs2D += vertices / verticesOfQuad;
        else if (command.texture)
            counters_.texturedTriangles2D += triangles;
        else
            counters_.solidTriangles2D += triangles;
    }

    VEShaders::Immediate2D& program_ = VEShaders::shared().immediate2D;
    const VERect viewport_;
    VEFrameCounters& counters_;
    const VEMatrix4* nextTransform_;
    const VERect* nextScissor_;
    int32_t firstVertex_ = 0;
    uint8_t level_ = 0;
};

void VEUniversalVB::draw(const VERect& viewport, VEFrameCounters& counters) const {
    Player player(*this, viewport, counters);
    bindVertexArray();
    for (const Command& command : commands_) player.play(command);
    glBindVertexArray(0);
    glDisable(GL_STENCIL_TEST);
    glDisable(GL_SCISSOR_TEST);
}

#include "vectorengine/gpu/VEListDrawer.h"

#include <GL/glew.h>

#include "core/values/performanceClock.h"
#include "vectorengine/gpu/GLSwitch.h"
#include "vectorengine/gpu/VEPolygonDrawer.h"
#include "vectorengine/gpu/VETexture.h"

namespace {

/// Binds a texture unless it was the last one.
class TextureBinder {
public:
    void bind(const VETexture* texture) {
        if (texture && texture != last_) glBindTexture(GL_TEXTURE_2D, texture->glName());
        if (texture) last_ = texture;
    }

private:
    const VETexture* last_ = nullptr;
};

/// Lets the lines of one list that ask for it draw no pixel twice, so that translucent ones don't darken each other.
class OncePerPixelStencil {
public:
    void setOn(bool on) {
        test_.set(on);
        if (!on || std::exchange(isPrepared_, true)) return;
        glClear(GL_STENCIL_BUFFER_BIT);
        glStencilFunc(GL_NOTEQUAL, 1, 0xFF);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    }

private:
    GLSwitch test_{GL_STENCIL_TEST, false};
    bool isPrepared_ = false;
};

/// Also in the very first frame of a fade-in, when the polygons that it takes over are hidden elsewhere already.
bool isShown(const VERenderObject& object) {
    return object.opacity > 0 && (object.visibility > 0 || object.visibilityDirection > 0) && object.mesh->isDrawable();
}

const VERenderObject* drawableCompanion(const VERenderObject& object) {
    const VERenderObject* companion = object.companion;
    return companion && companion->mesh->isDrawable() ? companion : nullptr;
}

template <class Draw>
void drawWithCompanion(const VERenderObject& line, Draw draw) {
    const VERenderObject* companion = drawableCompanion(line);
    const bool companionIsBelow = companion && companion->drawOrder < line.drawOrder;
    if (companionIsBelow) draw(*companion);
    draw(line);
    if (companion && !companionIsBelow) draw(*companion);
}

void setBand(VEShaders::Band& program, const VERenderObject& line, float pixelSize) {
    const bool isPlanar = line.mode == VERenderObject::PlanarTexture;
    program.vsuExpMul0.set((line.offset - line.width / 2) * pixelSize);
    program.vsuExpMul1.set((line.offset + line.width / 2) * pixelSize);
    program.vsu2DUVMode.set(isPlanar);
    program.fsuTextured.set(bool(line.texture));
    if (!line.texture) return;
    program.setPatternSize(std::abs(line.width) * pixelSize, line.texture->aspectRatio());
    if (isPlanar) program.setProjectionPlane(line.projectionPlane);
}

/// What a slope along the columns and one along the rows of a height map have of the light. On a cube's face these two
/// stand askew, and turn with the face.
VEVector2 alongAxesOf(const VETangentPlane& map, const VEVector3& light) {
    const VEVector3 acrossRows = map.yAxis.cross(map.origin), acrossColumns = map.origin.cross(map.xAxis);
    return {light.dot(acrossRows) / map.xAxis.dot(acrossRows), light.dot(acrossColumns) / map.yAxis.dot(acrossColumns)};
}

/// How many pixels the object may draw beside its vertices.
float pixelsBeside(const VERenderObject& object) {
    return std::max({std::abs(object.offset) + object.width / 2,
                     std::abs(object.innerOutlineOffset) + object.innerOutlineWidth / 2, object.iconSize / 2});
}

}  // namespace

VEListDrawer::VEListDrawer(const VEFrameView& view, VEFrameCounters& counters)
    : view_(view),
      counters_(counters),
      shaders_(VEShaders::shared()),
      volume_(view.cameraProjection, view.eye),
      origin_(toFloat(view.eye)),
      projectionFromOrigin_(
          (view.cameraProjection * VEMatrix4d::translation(origin_.x, origin_.y, origin_.z)).as<float>()) {}

bool VEListDrawer::mayBeSeen(const VERenderObject& object) const {
    return object.mesh->isFlat() ||
           volume_.mayShow(object.mesh->bounds, object.transform, pixelsBeside(object) * view_.pixelSize) ||
           (object.companion && mayBeSeen(*object.companion));
}

void VEListDrawer::use(VEShaders::World& program) const {
    program.use();
    program.vsuCPMatrix.set(projectionFromOrigin_);
    program.vsuOrigin.set(origin_);
}

void VEListDrawer::use(VEShaders::Solid2D& program) const {
    program.use();
    program.vsuPrMatrix.set(view_.projection2D);
}

template <class Program, class Draw>
void VEListDrawer::forVisible(Objects objects, float groupAlpha, Program& program, Draw draw) {
    bool hasBegun = false;
    for (const VERenderObject* object : objects) {
        if (!isShown(*object) || !mayBeSeen(*object)) continue;
        if (!std::exchange(hasBegun, true)) use(program);
        draw(*object, object->alpha() * groupAlpha);
    }
    if (hasBegun) glBindVertexArray(0);
}

template <class Program>
int32_t VEListDrawer::drawPlain(Objects objects, float groupAlpha, Program& program, Primitive primitive) {
    int32_t triangles = 0;
    GLSwitch blending(GL_BLEND, true);
    forVisible(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        const ColorRGBA color = premultiplied(object.color, alpha);
        blending.set(!isOpaque(color));
        program.vsuTrMatrix.set(object.transform);
        program.fsuObjColor.set(color);
        if (primitive == Primitive::Triangles) {
            triangles += object.mesh->drawTriangles();
        } else if (object.width > 0) {
            glLineWidth(object.width);
            object.mesh->drawLines();
        }
    });
    return triangles;
}

// Surfaces

void VEListDrawer::drawSolid(Objects objects, float groupAlpha) {
    counters_.solidTriangles3D += drawPlain(objects, groupAlpha, shaders_.solid, Primitive::Triangles);
}

template <class Program, class SetUniforms>
void VEListDrawer::drawTexturedSurfaces(Objects objects, float groupAlpha, Program& program, SetUniforms setUniforms) {
    TextureBinder textures;
    forVisible(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        if (!object.texture) return;
        textures.bind(object.texture);
        program.vsuTrMatrix.set(object.transform);
        setUniforms(object, alpha);
        counters_.texturedTriangles3D += object.mesh->drawTriangles();
    });
}

void VEListDrawer::drawTextured(Objects objects, float groupAlpha) {
    auto& program = shaders_.textured;
    drawTexturedSurfaces(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        program.fsuMulColor.set(premultiplied(object.color, alpha));
    });
}

void VEListDrawer::drawHeightColored(Objects objects, float groupAlpha, const VEVector3& lightDirection,
                                     const VEVector3& vertical) {
    auto& program = shaders_.heightColored;
    GLSwitch blending(GL_BLEND, true);
    drawTexturedSurfaces(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        const ColorRGBA color = premultiplied(object.color, alpha);
        blending.set(!isOpaque(color));
        const VEVector2 light = alongAxesOf(object.projectionPlane, lightDirection);
        program.fsuLightDir.set({light.x, light.y, lightDirection.dot(vertical)});
        program.fsuTexelDis.set({object.cellSize.x / static_cast<float>(object.texture->width),
                                 object.cellSize.y / static_cast<float>(object.texture->height)});
        program.fsuLightHeightMap.set(object.mode != 0);
        program.fsuMulColor.set(color);
    });
}

void VEListDrawer::drawTerrainAwareness(Objects objects, float groupAlpha) {
    if (std::isnan(view_.terrainAltitude)) return;  // the program would call all ground safe
    auto& program = shaders_.terrainAwareness;
    drawTexturedSurfaces(objects, groupAlpha, program,
                         [&](const VERenderObject&, float) { program.fsuAltitude.set(view_.terrainAltitude); });
}

void VEListDrawer::drawStyledPolygons(Objects objects, float groupAlpha) {
    VEPolygonDrawer drawer(shaders_.styledPolygon, view_, volume_, counters_);
    forVisible(objects, groupAlpha, shaders_.styledPolygon, [&](const VERenderObject& object, float) {
        drawer.draw(object, groupAlpha, pixelsBeside(object) * view_.pixelSize);
    });
}

// Lines

void VEListDrawer::drawExpandedLines(Objects objects, float groupAlpha) {
    auto& program = shaders_.expandedLine;
    GLSwitch blending(GL_BLEND, true);
    forVisible(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        for (const VERenderObject* line : {drawableCompanion(object), &object}) {
            if (!line) continue;
            const ColorRGBA color = premultiplied(line->color, alpha);
            blending.set(!isOpaque(color));
            program.vsuExpMul.set(line->width / 2 * view_.pixelSize);
            program.fsuColor.set(color);
            program.fsuCheckboard.set(line->mode != 0);
            program.fsuCheckPtSize.set(line->checkerSize);
            counters_.solidTriangles3D += line->mesh->drawTriangles();
        }
    });
}

template <class Program, class SetUniforms>
void VEListDrawer::drawBands(Objects objects, float groupAlpha, Stencil use, Program& program,
                             SetUniforms setUniforms) {
    TextureBinder textures;
    OncePerPixelStencil stencil;
    forVisible(objects, groupAlpha, program, [&](const VERenderObject& object, float alpha) {
        if (use == Stencil::OncePerPixel) stencil.setOn(object.drawsPixelsOnce);
        drawWithCompanion(object, [&](const VERenderObject& line) {
            textures.bind(line.texture);
            setBand(program, line, view_.pixelSize);
            setUniforms(line, alpha);
            counters_.triangles3D(bool(line.texture)) += line.mesh->drawTriangles();
        });
    });
}

void VEListDrawer::drawStyledLines(Objects objects, float groupAlpha) {
    auto& program = shaders_.styledLine;
    GLSwitch blending(GL_BLEND, true);
    drawBands(objects, groupAlpha, Stencil::OncePerPixel, program, [&](const VERenderObject& line, float alpha) {
        const ColorRGBA color = premultiplied(line.color, alpha);
        blending.set(line.texture || !isOpaque(color));
        program.fsuMulColor.set(color);
    });
}

void VEListDrawer::drawAnimatedLines(Objects objects, float groupAlpha, Stencil stencil) {
    if (objects.empty()) return;
    auto& program = shaders_.animatedLine;
    const double cycles = frameTime() * view_.animationSpeed;
    const auto patternOffset = static_cast<float>(1 - (cycles - std::floor(cycles)));
    if (stencil == Stencil::AsLeft) glEnable(GL_STENCIL_TEST);
    drawBands(objects, groupAlpha, stencil, program, [&](const VERenderObject& line, float alpha) {
        program.vsuTrMatrix.set(line.transform);
        program.vsuUOffset.set(line.mode & VERenderObject::Animated ? patternOffset : 0);
        program.fsuAlpha.set(alpha);
    });
    if (stencil == Stencil::AsLeft) glDisable(GL_STENCIL_TEST);
}

void VEListDrawer::drawLines(Objects objects, float groupAlpha) {
    drawPlain(objects, groupAlpha, shaders_.solid, Primitive::Lines);
}

// On the screen

void VEListDrawer::drawSolid2D(Objects objects, float groupAlpha) {
    counters_.solidTriangles2D += drawPlain(objects, groupAlpha, shaders_.solid2D, Primitive::Triangles);
}

void VEListDrawer::drawLines2D(Objects objects, float groupAlpha) {
    drawPlain(objects, groupAlpha, shaders_.solid2D, Primitive::Lines);
}

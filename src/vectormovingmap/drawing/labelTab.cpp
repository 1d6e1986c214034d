/*
 * Draws a text on a coloured tab into a texture of its own, by way of a small scene that is
 * rendered once. The font's measure of the text decides the size of the tab, and the tab that of
 * the texture. The lower half stays clear, so that the texture's middle line can follow an outline
 * with the tab standing on it.
 */
#include "vectormovingmap/drawing/labelTab.h"

#include <bit>

#include "core/values/BaseColor.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/gpu/VERenderer.h"
#include "vectorengine/scene/VEScene.h"

namespace {

// A fan from the lower left corner, up and round to the lower right one. With a height of 20 the
// radius is 4, and the left arc runs from (0, 16) to (4, 20) in four points, 30 degrees apart.
VERenderObject* tabShape(float width, float height) {
    const float radius = 0.2f * height;
    std::vector<VEVector2> points{{0, 0}};
    const auto appendCorner = [&](float centreX, int32_t firstAngle) {
        for (int32_t degrees = firstAngle; degrees >= firstAngle - 90; degrees -= 30) {
            const auto angle = static_cast<float>(degrees * degreesToRadians);
            points.push_back({centreX + radius * std::cos(angle), height - radius + radius * std::sin(angle)});
        }
    };
    appendCorner(radius, 180);
    appendCorner(width - radius, 90);
    points.push_back({width, 0});
    return VERenderObject::createPos2Fan(points);
}

// Rounds up to a power of two: 90.2 pixels need 128 texels, 64 need just 64.
int32_t texelsFor(float pixels) {
    return static_cast<int32_t>(std::bit_ceil(static_cast<uint32_t>(std::ceil(pixels))));
}

}  // namespace

VETexture* makeLabelTabTexture(BaseString* text, BaseString* fontName, uint32_t fontSize, const ColorRGBA& textColor,
                               const ColorRGBA& backgroundColor) {
    VEFont* font = VEFont::resourceFont(fontName, fontSize);
    const VEFont::Size textSize = font ? font->textSize(orEmpty(text)->view()) : VEFont::Size();
    // Written as a negation so that NaN fails too. An empty text or a missing font ends here,
    // before a texture of no size is made.
    if (!(textSize.width > 0 && textSize.height > 0)) return nullptr;
    // A text of 100 by 20 gets a tab of 150 by 24, and a texture of 256 by 64 texels for 150 by 48
    // pixels.
    const float width = 1.5f * textSize.width, height = 1.2f * textSize.height;
    const int32_t columns = texelsFor(width), rows = texelsFor(2 * height);

    auto* scene = make<VEScene>();
    scene->setViewport({0, 0, static_cast<float>(columns), static_cast<float>(rows)});
    // The view begins one tab height below zero, which puts the foot of the tab on the middle
    // line.
    scene->custom2DProjection = VEMatrix4::ortho2D(0, -height, width, 2 * height);
    VERenderGroup2D* group = scene->defaultRenderGroup2D();
    // A quarter of the text's width on the left leaves as much on the right, the tab being one and
    // a half times as wide.
    group->addText(text, {0.25f * textSize.width, 0.26f * textSize.height}, {font, textColor});
    group->addColorObject(tabShape(width, height))->color = backgroundColor;

    auto* target = make<VERendererTexture>(columns, rows);
    scene->render(target, BaseColor::clearColor());
    // The texture has to outlive the render target that it comes from.
    VETexture* texture = BaseObject::retainAutorelease(target->texture());
    if (!texture) return nullptr;
    // Repeats along the outline but not across it.
    texture->setWrap(true, false);
    // The size in pixels, not in texels, or the rounding to powers of two would stretch the text.
    texture->setDisplaySize(width, 2 * height);
    return texture;
}

/*
 * Splits a label into lines once, when it is made, and then in each frame projects its anchor and
 * writes its glyphs as quads. The batch does this in two passes. Collecting places the labels,
 * lists those in view and offers their rectangles to the scene; filling has to come after the
 * decluttering, because it multiplies in the alpha that results from it. Both passes share the
 * list, which the fill empties.
 */
#include "vectorengine/scene/VETextSprite.h"

#include <cmath>

#include "vectorengine/scene/VEScene.h"

namespace {

constexpr float lineSpacing = 1.1f;

/// How much of a text lies before its anchor.
float shareBeforeAnchor(VETextAlignment alignment) {
    // Of a block 60 pixels wide, 30 lie before the anchor for 0, all 60 for a positive alignment
    // and none for a negative one.
    if (alignment == 0) return 0.5f;
    return alignment > 0 ? 1 : 0;
}

/// A style that sets no offset leaves it NaN.
float orZero(float value) { return std::isnan(value) ? 0 : value; }

}  // namespace

VETextSprite::VETextSprite(const Description& description, VEFont& font)
    : Object(description.text, description.scale, description.elementId, description.pick),
      anchor(description.anchor),
      offset{orZero(description.offset.x), orZero(description.offset.y)},
      horizontalAlignment_(description.horizontalAlignment),
      verticalAlignment_(description.verticalAlignment),
      lineHeight_(static_cast<float>(font.pixelSize) * scale) {
    const std::string_view all = text->view();
    // The end itself is a valid start, so an empty text gives one empty line, and so does a final
    // newline. "ab\nc" starts at 0 and 3; the next start, 5, is past its size of 4. The lines are
    // views into the text, which must stay as it is while they are in use.
    for (std::size_t start = 0; start <= all.size(); start += lines_.back().text.size() + 1) {
        const std::string_view line = all.substr(start, all.find('\n', start) - start);
        lines_.push_back({line, font.textSize(line, scale).width});
        block_.width = std::max(block_.width, lines_.back().width);
    }
    // Three lines of height 20 make 2 * 1.1 * 20 + 20 = 64 pixels: the spacing applies between
    // baselines, not above the first line.
    block_.height = static_cast<float>(lines_.size() - 1) * lineSpacing * lineHeight_ + lineHeight_;
    if (description.declutterPriority != neverHidden)
        declutterElement_ =
            makeRetained<VEDeclutterElement>(block_.width, block_.height, description.declutterPriority, text);
}

void VETextSprite::update() {
    VEElement::update();
    if (anchorAnimation) anchorAnimation->apply(anchor);
}

bool VETextSprite::place(const VEAnchorProjection& projection) {
    const auto projected = projection.project(anchor);
    if (!projected) return false;
    block_.x = projected->x + offset.x - block_.width * shareBeforeAnchor(horizontalAlignment_);
    block_.y = projected->y + offset.y - block_.height * shareBeforeAnchor(verticalAlignment_);
    depth_ = projected->depth;
    const float overhang = lineHeight_;  // of descenders, accents and outlines
    return projection.shows(
        {block_.x - overhang, block_.y - overhang, block_.width + 2 * overhang, block_.height + 2 * overhang});
}

VETextSpriteBatch::VETextSpriteBatch(const Look& sharedLook) : Object(Type::Faded3D, sharedLook) {}

VETextSprite* VETextSpriteBatch::addText(const VETextSprite::Description& description, bool fadesIn) {
    return static_cast<VETextSprite*>(addElement(makeRetained<VETextSprite>(description, *look.font).get(), fadesIn));
}

void VETextSpriteBatch::collect(VEScene& scene, const VEAnchorProjection& projection) {
    const float step = VEElement::fadeStep();
    inView_.clear();
    update<VETextSprite>([&](VETextSprite& label) {
        const bool isInView = label.place(projection);
        if (isInView) inView_.push_back(&label);
        VEDeclutterElement* room = label.declutterElement_;
        if (!room) return;
        // A label out of view never reaches the fill, so its alpha has to advance here. One in
        // view advances in the fill instead, once the decluttering has decided, so neither takes
        // two steps in a frame.
        room->hidden = !isInView;
        if (!isInView) return room->advanceAlpha(step);
        room->rect = label.block_;
        room->setLeaving(label.fadingOut);
        scene.addDeclutterCandidate(room);
    });
}

int32_t VETextSpriteBatch::fill(const VEAnchorProjection& projection) {
    const float step = VEElement::fadeStep();
    vertices_.clear();
    for (const VETextSprite* label : inView_) {
        VEDeclutterElement* room = label->declutterElement_;
        if (room) room->advanceAlpha(step);
        const float alpha = label->alpha() * (room ? room->alpha : 1);
        if (alpha > 0) appendGlyphs(*label, alpha, projection);
    }
    // The list holds bare pointers, which must not outlast the frame, as labels may be removed
    // before the next one.
    inView_.clear();
    return upload(vertices_);
}

void VETextSpriteBatch::appendGlyphs(const VETextSprite& label, float alpha, const VEAnchorProjection& projection) {
    const VERect& block = label.block_;
    // With a block 64 high at y = 0 and a line height of 20, the baselines are 44, 22 and 0, so
    // the last one meets the block's lower edge.
    float baseline = block.y + block.height - label.lineHeight_;
    for (const VETextSprite::Line& line : label.lines_) {
        // Shorter lines align within the block: a centred line of 40 pixels in a block of 60
        // starts 10 pixels in.
        const float start = block.x + (block.width - line.width) * shareBeforeAnchor(label.horizontalAlignment_);
        layOutLine(line.text, {start, baseline}, label.scale, [&](const VETexturedVertex2D& corner) {
            vertices_.push_back(
                {{projection.clipX(corner.position.x), projection.clipY(corner.position.y), label.depth_},
                 corner.texCoords,
                 alpha});
        });
        baseline -= lineSpacing * label.lineHeight_;
    }
}

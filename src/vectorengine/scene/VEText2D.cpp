/*
 * Keeps the vertices of flat text lines ready and lays them out again only when something differs.
 * A moved line marks itself, and an added or removed one marks the batch. The fill gathers these
 * marks, rebuilds all lines together if it finds one, and otherwise returns the count of the
 * vertices it already has.
 */
#include "vectorengine/scene/VEText2D.h"

VEText2D::VEText2D(BaseString* content, const VEVector2& position, float textScale, BaseObject* pickPayload)
    : Object(content, textScale, noIdentifier, VEPickInfo{VEDataKind::kAny, noIdentifier, pickPayload}),
      position_(position) {}

void VEText2D::setPosition(const VEVector2& position) {
    position_ = position;
    hasMoved_ = true;
}

VEText2DBatch::VEText2DBatch(const Look& sharedLook) : Object(Type::Textured2D, sharedLook) {}

VEText2D* VEText2DBatch::addText(BaseString* text, const VEVector2& position, float scale, BaseObject* pickPayload,
                                 bool fadesIn) {
    const auto element = makeRetained<VEText2D>(text, position, scale, pickPayload);
    look.font->prepareGlyphs(element->text->view());
    addElement(element, fadesIn);
    return element;
}

int32_t VEText2DBatch::fill() {
    // The exchange both reads and clears the mark, so a move causes one rebuild and not one in
    // each later frame.
    update<VEText2D>([&](VEText2D& line) { hasChanged_ |= std::exchange(line.hasMoved_, false); });
    const VEGlyphAtlas& atlas = look.font->atlas();
    // The atlas may have grown for the text of others, so its size counts as a change even when no
    // line here did.
    if (hasChanged_ || capacity() < vertices_.size() || atlas.width() != atlasWidth_ ||
        atlas.height() != atlasHeight_) {
        vertices_.clear();
        for (const VEElement* element : elements()) {
            const auto& line = static_cast<const VEText2D&>(*element);
            layOutLine(line.text->view(), line.position_, line.scale,
                       [&](const VETexturedVertex2D& corner) { vertices_.push_back(corner); });
        }
        upload(vertices_);
        hasChanged_ = false;
        atlasWidth_ = atlas.width();
        atlasHeight_ = atlas.height();
    }
    return static_cast<int32_t>(vertices_.size());
}

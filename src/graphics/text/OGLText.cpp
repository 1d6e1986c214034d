/*
 * Draws, measures and wraps text with canvas fonts that are built on demand. Texts of the same
 * file and size share one font object in a cache; getFont finds or creates it, and build runs
 * again when a text needs characters or outlines that the font lacks. Drawing, measuring and
 * wrapping fetch the font through getFont each time, so after the cache has been emptied the next
 * use simply builds it anew. A pointer from getFont is therefore for immediate use, not for
 * keeping.
 */
#include "graphics/text/OGLText.h"

#include "canvas/text/CanvasText.h"
#include "core/io/CachedFileBinaryData.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/BaseBuffer.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/OGLDraw2D.h"
#include "vectorengine/gpu/VEFont.h"

namespace {

/// Under the file's path and the size. Glyphs can't be uploaded twice, so the fonts go with their context.
class FontObjectCache final : public BaseTypedDictionary<OGLText::FontObject> {
public:
    FontObjectCache() {
        NotificationCenter::subscribe(this, notification::contextDestroyed,
                                      [this](NotificationMessage&) { removeAllObjects(); });
    }
};

FontObjectCache& fontObjectCache() { return *sharedInstance<FontObjectCache>(); }

/// Sizes that no font has become 0, which no font has either.
int32_t wholePixels(float size) { return size >= 0 && size <= 4096 ? static_cast<int32_t>(size) : 0; }

}  // namespace

OGLText::OGLText(BaseString* name, float size, bool isExtended) : name_(name), size_(size), isExtended_(isExtended) {
    const BaseAutoreleaseInstance pool;
    // Without a file the key stays null, and getFont and vectorEngineFont then answer null.
    if (BaseString* path = StoragePaths::filePathFromResources(name)) key_ = formatted("%S|%.7g", path, size);
    // A text with the basic repertoire discards the shared font, so the next getFont under this
    // key starts afresh, even for other texts.
    if (key_ && !isExtended) fontObjectCache().removeObjectForKey(key_);
}

OGLText::~OGLText() = default;

OGLText* OGLText::textWithFont(BaseString* name, float size, BaseColor* fill, BaseColor* stroke,
                               CanvasAlignment alignment, bool isExtended) {
    auto* text = new (AUTORELEASE) OGLText(name, size, isExtended);
    text->setFillColor(fill);
    text->setStrokeColor(stroke);
    text->setAlignment(alignment);
    // Fixed here: a later setStrokeColor changes the canvas text but not which engine font is
    // chosen.
    text->wasMadeWithStroke_ = isVisibleColor(stroke);
    return text;
}

VEFont* OGLText::vectorEngineFont() const {
    // The engine's size is cut to whole pixels, 12.7 to 12, whereas build rounds up to 13. Sizes
    // below 1 have no engine font.
    if (!key_ || wholePixels(size_) == 0) return nullptr;
    return VEFont::resourceFont(name_, static_cast<uint32_t>(wholePixels(size_)),
                                wasMadeWithStroke_ ? engineOutlineWidth : 0);
}

OGLText::FontObject* OGLText::getFont() {
    if (!key_) return nullptr;
    auto* font = static_cast<FontObject*>(fontObjectCache().borrowedObjectForKey(key_));
    if (!font) {
        font = make<FontObject>();
        fontObjectCache().setObjectForKey(font, key_);
    }
    // A plain font is rebuilt once a text with a stroke asks for it; plain texts then use the
    // outlined one without another build.
    if (!font->isBuilt || (isExtended_ && !font->isExtended) || (strokeColor_ && !font->isOutlined)) build(*font);
    return font;
}

/// With what this text needs, and with what the font had for others.
void OGLText::build(FontObject& font) const {
    logDebug("Lazy creation of font '%S'", key_.get());
    // Set before the file is read, so that an unreadable file isn't tried again at every draw.
    font.isBuilt = true;
    font.isExtended = font.isExtended || isExtended_;
    font.isOutlined = font.isOutlined || strokeColor_;
    // Asked for anew: the file may be a temporary copy that is gone by now.
    const BaseBuffer* file = CachedFileBinaryData::getFileBinaryData(StoragePaths::filePathFromResources(name_));
    if (!file) return;
    constexpr uint32_t extended = FontObject::Basic | FontObject::ExtraList | FontObject::GreekAndCyrillic;
    font.openFromMemory({file->bytes(), file->length()}, wholePixels(std::ceil(size_)),
                        font.isExtended ? extended : FontObject::Basic, u"\u2032\u2033\u2034", font.isOutlined);
}

void OGLText::drawText(OGLDraw2D* draw, BaseString* text, double x, double y, float zOffset, bool rotatesWithView,
                       bool snapsToPixels) {
    if (!draw || !text) return;
    const CKVDraw2D::TextPlacement placement = {x, y, depth_, zOffset, 1, rotatesWithView, alignment_, snapsToPixels};
    const CanvasColor fill = canvasColorOf(fillColor_), stroke = canvasColorOf(strokeColor_);
    // The text is passed as an argument to "%s", so a percent sign in it is drawn and not read as
    // a format. With neither colour, no font is even built.
    if (fillColor_ && strokeColor_)
        draw->drawTextFilledStroked(getFont(), stroke, fill, placement, "%s", text->utf8());
    else if (fillColor_)
        draw->drawTextFilled(getFont(), fill, placement, "%s", text->utf8());
    else if (strokeColor_)
        draw->drawTextStroked(getFont(), stroke, placement, "%s", text->utf8());
}

LayerSize OGLText::measureText(OGLText* font, BaseString* text) {
    const FontObject* glyphs = font ? font->getFont() : nullptr;
    if (!glyphs || !glyphs->hasGlyphs()) return {};
    return {glyphs->measureTextWidth(BaseString::getCString(text), 1, false), glyphs->getLineHeight(1, true)};
}

std::size_t OGLText::breakLines(BaseString* text, Wrapping mode, double maxWidth, std::span<uint32_t> offsets) {
    const FontObject* font = text && mode != NoWrapping ? getFont() : nullptr;
    if (!font) return 0;

    std::size_t count = 0;
    uint32_t position = 0, lineStart = 0;
    uint32_t lastBlank = 0;  // of this line only where it lies behind its start
    double width = 0;
    // Going back to nextStart means that characters already measured behind the break are measured
    // again for the new line.
    const auto endLine = [&](uint32_t end, uint32_t nextStart) {
        offsets[count++] = end;
        position = lineStart = nextStart;
        width = 0;
    };
    // The check on count also keeps endLine from writing past the offsets.
    while (text->utf8()[position] && count < offsets.size()) {
        // The second unit stays 0 and ends the string that is measured.
        char16_t character[2] = {};
        const uint32_t here = position;
        position += static_cast<uint32_t>(utf8CharToUTF16Unit(character[0], text->utf8() + here));
        // The next line starts at the line feed itself, which is thus read twice. The second time
        // it stands at lineStart and passes as an ordinary character; otherwise the loop would
        // stay on it until the offsets were full.
        if (character[0] == u'\n' && here != lineStart) {
            endLine(here, here);
            continue;
        }
        if (character[0] == u' ') lastBlank = here;

        const double advance = font->measureCodesWidth(character, 1, false);
        // Gives up the whole text, including the offsets already written.
        if (advance > maxWidth) return 0;
        width += advance;
        if (!(width > maxWidth)) continue;
        // In "ab cd" with no room for d, wrapping by words ends the line at 2 and resumes at 3; by
        // characters, it ends and resumes at 4. A word without a blank before it isn't split but
        // runs on to the next blank.
        if (mode != WordWrap)
            endLine(here, here);
        else if (lastBlank > lineStart)
            endLine(lastBlank, lastBlank + 1);
        if (mode == FirstLineOnly) break;
    }
    // The last line has no offset of its own, so 0 is also the answer for a text that fits on one
    // line.
    return count;
}

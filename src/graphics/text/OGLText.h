#pragma once

#include <span>

#include "canvas/text/CKVFontTex2D.h"
#include "core/text/BaseString.h"
#include "core/values/BaseColor.h"
#include "graphics/layers/LayerGeometry.h"

class OGLDraw2D;
class VEFont;

/// A font of the resources in one size, with the colours and the alignment that it writes with on the canvas. It also
/// names the engine's font of that face and size.
///
/// Glyphs are made when they are first needed, and shared by all of one file and size. Belongs to the thread that
/// draws.
class OGLText final : public Object<"OGLText"> {
public:
    class FontObject final : public Object<"OGLText::FontObject">, public CKVFontTex2D {
    public:
        /// What it was built with, whether that succeeded or not.
        bool isBuilt = false, isExtended = false, isOutlined = false;
    };

    enum Wrapping : int32_t { WordWrap, CharacterWrap, FirstLineOnly, NoWrapping };

    /// The size is in pixels; a null colour is none. The extended repertoire adds Greek, Cyrillic and the primes.
    static OGLText* textWithFont(BaseString* name, float size, BaseColor* fill, BaseColor* stroke = nullptr,
                                 CanvasAlignment alignment = CanvasAlignment::Left, bool isExtended = true);
    ~OGLText() override;

    BaseString* name() const { return name_; }
    float size() const { return size_; }

    /// Null where the file is not among the resources. Lives until the context is lost or another font is made.
    FontObject* getFont();
    /// Null where the file can't be read.
    VEFont* vectorEngineFont() const;
    static constexpr uint32_t engineOutlineWidth = 2;  ///< pixels, where a text has a stroke

    void setFillColor(BaseColor* color) { fillColor_ = visibleOrNull(color); }
    void setStrokeColor(BaseColor* color) { strokeColor_ = visibleOrNull(color); }
    void setAlignment(CanvasAlignment alignment) { alignment_ = alignment; }
    void setDepth(float depth) { depth_ = depth; }

    /// With the baseline at y, in the draw context's world coordinates.
    void drawText(OGLDraw2D* draw, BaseString* text, double x, double y, float zOffset, bool rotatesWithView,
                  bool snapsToPixels);
    /// The height leaves room for an outline. Nothing for a null font.
    static LayerSize measureText(OGLText* font, BaseString* text);
    /// Writes the byte offsets at which lines end, as many as there is room for, and returns their number. A line feed
    /// that ends a line stands at its offset, and so does the blank between wrapped words. None where a single
    /// character is too wide.
    std::size_t breakLines(BaseString* text, Wrapping mode, double maxWidth, std::span<uint32_t> offsets);

private:
    OGLText(BaseString* name, float size, bool isExtended);
    static BaseColor* visibleOrNull(BaseColor* color) { return color && !color->isClear() ? color : nullptr; }
    void build(FontObject& font) const;

    const Retained<BaseString> name_;
    const float size_;
    const bool isExtended_;
    Retained<BaseString> key_;  ///< null where there is no such file
    Retained<BaseColor> fillColor_, strokeColor_;
    bool wasMadeWithStroke_ = false;
    CanvasAlignment alignment_ = CanvasAlignment::Left;
    float depth_ = 0;
};

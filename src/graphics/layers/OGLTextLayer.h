#pragma once

#include <optional>
#include <vector>

#include "graphics/layers/OGLLayer.h"
#include "graphics/text/OGLText.h"

/// Shows a text in one or more lines. Touches pass through it.
///
/// The lines are broken and measured once, and again only when the text, the font, the width or the way of drawing
/// changes.
class OGLTextLayer : public Object<"OGLTextLayer", OGLLayer> {
public:
    enum Alignment : int32_t { Left, Centre, RightWithGutter, Right };
    using Wrapping = OGLText::Wrapping;
    enum VerticalAlignment : int32_t { Top, Bottom, Middle };
    /// What the offset of the baseline counts from.
    enum BaselineMode : int32_t { FromBottom, FromTop, FromMiddle };

    explicit OGLTextLayer(const LayerRect& frame);
    ~OGLTextLayer() override;

    void setString(BaseString* string);
    BaseString* string() const { return string_; }
    void setTextColor(BaseColor* color);
    void setFont(OGLText* font);
    double fontSize() const { return font_ ? font_->size() : 0; }
    void setAlignment(Alignment alignment);
    void setWrapping(Wrapping wrapping);
    /// Asks for no new drawing.
    void setVerticalOffset(double offset, BaselineMode mode);
    /// Places the baseline for the present font.
    void setVerticalAlignment(VerticalAlignment alignment);

    /// Of the whole text in one line, as the layers are drawn now; nothing without a usable font.
    LayerSize textSize();
    /// A quarter of the height until it is placed.
    double baselineY() const;

    /// "fill" and "stroke" take colours, "string" anything, "fontName" a resource. "alignment" and "wrapping" are
    /// answered with `Invalid` though they are applied. The keys of other layers are unknown here.
    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override;
    BaseObject* valueForKey(BaseString*) override { return nullptr; }

    float rightInset = 0;  ///< kept free by the alignment `Right`

protected:
    void applyTheme(OGLTheme* theme) override;
    void drawContent(OGLDraw2D* draw) override;

private:
    struct Line {
        Retained<BaseString> text;
        double width;
    };
    struct Paragraph {
        bool isForEngine;
        double widthLimit;
        double lineHeight = 0;
        std::vector<Line> lines = {};
    };
    struct Baseline {
        double offset;
        BaselineMode mode;
    };

    void textDidChange();
    bool hasStroke() const { return strokeColor_ && !strokeColor_->isClear(); }
    VEFont* vectorEngineFont();
    const Paragraph& paragraph(bool isForEngine);
    void breakForEngine(Paragraph& paragraph);
    void breakForCanvas(Paragraph& paragraph);
    double lineStart(const Line& line) const;
    void drawLine(OGLDraw2D* draw, const Line& line, double y);

    Retained<BaseString> string_ = ""_S;
    Retained<BaseColor> textColor_ = BaseColor::whiteColor(), strokeColor_;
    Retained<OGLText> font_;
    Retained<VEFont> vectorEngineFont_;  ///< found on first use
    Alignment alignment_ = Left;
    Wrapping wrapping_ = OGLText::NoWrapping;
    VerticalAlignment verticalAlignment_ = Top;
    std::optional<Baseline> baseline_;
    double leftInset_;
    std::optional<Paragraph> paragraph_;
};

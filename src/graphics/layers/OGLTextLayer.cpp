/*
 * Breaks a text into lines, places them, and draws them on a canvas or, when drawContent gets a
 * null canvas, through the vector engine. Setters that affect where lines break drop the cached
 * paragraph; a new text colour or alignment only asks for a new drawing. At the next drawing
 * paragraph() breaks and measures again if it has to, drawContent goes down the lines from the
 * first baseline, and drawLine places each by its width. Heights count upwards, so a lower line
 * has a smaller y.
 */
#include "graphics/layers/OGLTextLayer.h"

#include "graphics/layers/OGLTheme.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/scene/drawing2D.h"

namespace {

constexpr float defaultFontSize = 12;
constexpr double lineSpacing = 1.1;
constexpr std::size_t mostBreaks = 256;

// One font shared by the layers that are given no other, made on first use and retained for good.
// Being shared, it needs its colours and alignment set before each canvas drawing, as drawContent
// does.
OGLText* defaultFont() {
    static OGLText* const font =
        retain(OGLText::textWithFont("OpenSans-Regular.ttf"_S, defaultFontSize, BaseColor::whiteColor()));
    return font;
}

}  // namespace

OGLTextLayer::OGLTextLayer(const LayerRect& frame)
    : Object(frame), font_(defaultFont()), leftInset_(OGLTheme::sharedInstance()->interTextGutter()) {
    setPremultipliedCache(true);
    setPassesTouchesThrough(true);
}

OGLTextLayer::~OGLTextLayer() = default;

// Settings

void OGLTextLayer::textDidChange() {
    paragraph_.reset();
    setNeedsDisplay();
}

void OGLTextLayer::setString(BaseString* string) {
    if (objectsAreEqual(string, string_)) return;
    string_ = string ? string->immutableCopy() : nullptr;
    textDidChange();
}

void OGLTextLayer::setTextColor(BaseColor* color) {
    if (color == textColor_.get()) return;
    textColor_ = color;
    setNeedsDisplay();
}

void OGLTextLayer::setFont(OGLText* font) {
    if (font == font_.get()) return;
    font_ = font;
    vectorEngineFont_ = nullptr;
    textDidChange();
}

void OGLTextLayer::setAlignment(Alignment alignment) {
    if (std::exchange(alignment_, alignment) != alignment) setNeedsDisplay();
}

void OGLTextLayer::setWrapping(Wrapping wrapping) {
    if (std::exchange(wrapping_, wrapping) != wrapping) textDidChange();
}

void OGLTextLayer::setVerticalOffset(double offset, BaselineMode mode) { baseline_ = Baseline{offset, mode}; }

// With a height of 40 and a font size of 12, baselineY then gives 28 for Top, 14 for Middle and 0
// for Bottom. The size is read now, so call this after setFont.
void OGLTextLayer::setVerticalAlignment(VerticalAlignment alignment) {
    verticalAlignment_ = alignment;
    if (alignment == Top)
        setVerticalOffset(-fontSize(), FromTop);
    else if (alignment == Middle)
        setVerticalOffset(-fontSize() / 2, FromMiddle);
    else
        setVerticalOffset(0, FromBottom);
    setNeedsDisplay();
}

void OGLTextLayer::applyTheme(OGLTheme* theme) {
    // The width limit that paragraph() compares depends on this inset, so the lines are broken
    // again without being dropped here.
    leftInset_ = theme->interTextGutter();
    setNeedsDisplay();
}

KeyValueSetResult OGLTextLayer::setValueForKey(BaseObject* value, BaseString* key) {
    const std::string_view name = orEmpty(key)->view();
    if (name == "fill") {
        setTextColor(cast<BaseColor>(value));
    } else if (name == "stroke") {
        strokeColor_ = cast<BaseColor>(value);
        vectorEngineFont_ = nullptr;
        textDidChange();
    } else if (name == "string") {
        setString(stringValueOfObject(value));
    } else if (name == "fontName") {
        setFont(OGLText::textWithFont(stringValueOfObject(value), defaultFontSize, textColor_));
    } else {
        if (name == "alignment") setAlignment(static_cast<Alignment>(intValueOfObject(value)));
        if (name == "wrapping") setWrapping(static_cast<Wrapping>(intValueOfObject(value)));
        return KeyValueSetResult::Invalid;
    }
    return keyApplied;
}

// Measuring

VEFont* OGLTextLayer::vectorEngineFont() {
    if (vectorEngineFont_ || !font_) return vectorEngineFont_;
    VEFont* font = font_->vectorEngineFont();
    const bool lacksOutline = font && hasStroke() && font->outlineWidth == 0;
    vectorEngineFont_ = lacksOutline ? font->fontWithOutline(OGLText::engineOutlineWidth) : font;
    return vectorEngineFont_;
}

LayerSize OGLTextLayer::textSize() {
    if (!layersUseVectorEngine) return OGLText::measureText(font_, string_);
    if (!vectorEngineFont()) return {};
    const VEFont::Size size = vectorEngineFont_->textSize(orEmpty(string_.get())->view());
    return {size.width, size.height};
}

double OGLTextLayer::baselineY() const {
    const double height = getBounds().height;
    if (baseline_ && baseline_->mode == FromBottom) return baseline_->offset;
    if (baseline_ && baseline_->mode == FromTop) return height + baseline_->offset;
    if (baseline_ && baseline_->mode == FromMiddle) return height / 2 + baseline_->offset;
    return height / 4;
}

const OGLTextLayer::Paragraph& OGLTextLayer::paragraph(bool isForEngine) {
    // The inset is taken off both sides: a width of 100 with an inset of 3 leaves 94. A resized
    // layer gets another limit and so new lines, without a call of textDidChange.
    const double widthLimit = getBounds().width - 2 * leftInset_;
    if (paragraph_ && paragraph_->isForEngine == isForEngine && paragraph_->widthLimit == widthLimit)
        return *paragraph_;

    const BaseAutoreleaseInstance pool;
    Paragraph& paragraph = paragraph_.emplace(Paragraph{isForEngine, widthLimit});
    if (!string_ || !font_) return paragraph;
    if (isForEngine)
        breakForEngine(paragraph);
    else
        breakForCanvas(paragraph);
    if (wrapping_ == OGLText::FirstLineOnly && paragraph.lines.size() > 1) paragraph.lines.resize(1);
    return paragraph;
}

void OGLTextLayer::breakForEngine(Paragraph& paragraph) {
    VEFont* font = vectorEngineFont();
    if (!font) return;
    std::array<uint32_t, mostBreaks> breaks;
    const std::string_view text = string_->view();
    const std::size_t count = font->lineBreaks(text, static_cast<VEFont::Wrapping>(wrapping_), breaks,
                                               static_cast<float>(paragraph.widthLimit));
    paragraph.lineHeight = font->pixelSize;
    // Each break is the index where the next line starts, so n breaks give n + 1 lines. "one two"
    // broken at 4 gives "one ", trimmed to "one", and then "two".
    for (std::size_t i = 0; i <= count; ++i) {
        const std::size_t start = i > 0 ? breaks[i - 1] : 0, end = i < count ? breaks[i] : text.size();
        std::string_view line = text.substr(start, end - start);
        // What it was broken at takes no room, or the line would stand off the middle and off the right edge.
        if (i < count && (line.ends_with(' ') || line.ends_with('\n'))) line.remove_suffix(1);
        paragraph.lines.push_back({str(line), font->textSize(line).width});
    }
}

void OGLTextLayer::breakForCanvas(Paragraph& paragraph) {
    const OGLText::FontObject* font = font_->getFont();
    if (!font) return;
    std::array<uint32_t, mostBreaks> breaks;
    const std::string_view text = string_->view();
    const std::size_t count = font_->breakLines(string_, wrapping_, paragraph.widthLimit, breaks);
    // Under word wrap a break is the index of the separator itself, which the next line skips:
    // "one two" broken at 3 gives "one" and, from 4, "two". Otherwise the next line starts at the
    // break.
    const std::size_t separator = wrapping_ == OGLText::WordWrap ? 1 : 0;
    paragraph.lineHeight = font->getLineHeight(1, false);
    for (std::size_t i = 0; i <= count; ++i) {
        const std::size_t start = i > 0 ? breaks[i - 1] + separator : 0, end = i < count ? breaks[i] : text.size();
        BaseString* line = str(text.substr(start, end - start));
        paragraph.lines.push_back({line, font->measureTextWidth(line->utf8(), 1, false)});
    }
}

// Drawing

void OGLTextLayer::drawContent(OGLDraw2D* draw) {
    OGLLayer::drawContent(draw);
    recordLayerRenderingPath({"OGLTextLayer"_S, LayerRenderingPath::VEFull});
    const Paragraph& text = paragraph(draw == nullptr);
    if (text.lines.empty()) return;
    if (draw) {
        selectText(font_, draw);
        font_->setFillColor(textColor_);
        font_->setStrokeColor(strokeColor_);
        font_->setAlignment(CanvasAlignment::Left);  // the widths are known here
    }

    const double step = lineSpacing * text.lineHeight;
    const double shareAbove = verticalAlignment_ == Top ? 0 : verticalAlignment_ == Middle ? 0.5 : 1;
    // The baseline belongs to the first line for Top, the last for Bottom, and the middle of the
    // block for Middle. Three lines of height 10 have a step of 11, so the first is raised by 0,
    // 22 or 11. The early return for no lines keeps size() - 1 from wrapping round.
    double y = baselineY() + shareAbove * step * static_cast<double>(text.lines.size() - 1);
    for (const Line& line : text.lines) {
        // Lines come from the top down, so once a baseline is below the bottom edge, those after
        // it are too. A single line is drawn in any case, and the engine gets all lines.
        if (draw && y < 0 && text.lines.size() > 1) break;
        drawLine(draw, line, y);
        y -= step;
    }
}

double OGLTextLayer::lineStart(const Line& line) const {
    // Negative for a line wider than the layer: a width of 100 and a line of 120 make a centred
    // line start at -10, sticking out equally on both sides.
    const double room = getBounds().width - line.width;
    if (alignment_ == Centre) return room / 2;
    if (alignment_ == RightWithGutter) return room - leftInset_;
    return alignment_ == Right ? room - rightInset : leftInset_;
}

void OGLTextLayer::drawLine(OGLDraw2D* draw, const Line& line, double y) {
    if (draw) return font_->drawText(draw, line.text, lineStart(line), y, 0, true, true);
    // The font can be read directly: there are lines for the engine only if breakForEngine found
    // one, and whatever drops the font drops the lines too.
    drawText2D(static_cast<float>(lineStart(line)), static_cast<float>(y), line.text, vectorEngineFont_,
               textColor_ ? textColor_.get() : BaseColor::clearColor(), hasStroke() ? strokeColor_.get() : nullptr);
}

/*
 * Fills four tables, for colours, fonts, pictures and sizes, and answers lookups by key. The first
 * call of sharedInstance loads them: sizes, then colours, then the fonts and pictures, which take
 * their colours from the colour table while they are being described. That lookup happens once, so
 * a colour put in place later does not reach the fonts and pictures already loaded. After loading,
 * only the two elevation setters here change the tables.
 */
#include "graphics/layers/OGLTheme.h"

#include "core/objects/SharedInstanceHolder.h"
#include "core/values/BaseScreen.h"
#include "graphics/context/OGLTexture.h"
#include "graphics/text/OGLText.h"

namespace {

/// In whole pixels.
double mm(double millimetres) { return BaseScreen::pixelsFromMillimeters(millimetres); }

// Opaque, with components from 0 to 255; colorWithRGBA, used beside it in the colour table, takes
// them from 0 to 1.
BaseColor* rgb(float red, float green, float blue) {
    return BaseColor::colorWith255Components({red, green, blue, 255});
}

}  // namespace

OGLTheme* OGLTheme::sharedInstance() {
    auto* theme = ::sharedInstance<OGLTheme>();
    // Costs next to nothing once the tables are filled, since load then returns at once. The ::
    // above is needed because this member hides the global function of the same name.
    theme->load();
    return theme;
}

void OGLTheme::load() {
    if (isLoaded_) return;
    const BaseAutoreleaseInstance pool;
    // Kept outside loadAll, so a subclass that overrides loadAll still gets the sizes.
    loadMetrics();
    loadAll();
    // Set last, so code that runs during loading must read the tables through this object: a call
    // of sharedInstance from there would start load again.
    isLoaded_ = true;
}

void OGLTheme::loadAll() {
    loadColors();
    loadFonts();
    loadImages();
}

OGLText* OGLTheme::fontForKey(BaseString* key) const { return fonts_->objectForKey<OGLText>(key); }
OGLTexture* OGLTheme::imageForKey(BaseString* key) const { return images_->objectForKey<OGLTexture>(key); }

void OGLTheme::setElevationBackgroundColor(BaseColor* color) {
    if (!color) return;
    // loadColors puts nothing under this key, so colorForKey gives null for it until a colour is
    // set here.
    colors_->setObjectForKey(color, "kElevationBackgroundColor"_S);
    // From now on imageForKey gives null for the gradient, and load does not bring it back, as it
    // fills the tables only once.
    images_->removeObjectForKey("kElevationChartBackgroundGradient"_S);
}

// Leaves the gradient where it is. This key too has no colour from loadColors.
void OGLTheme::setElevationBackgroundColor2(BaseColor* color) {
    colors_->setObjectForKey(color, "kElevationBackgroundColor2"_S);
}

// The tables

void OGLTheme::loadMetrics() {
    // Values in mm() are converted for the screen; the bare ones are stored as written, so
    // kCellCaptionColumnRatio gives 0.4 and kTitleHeightInMM gives 8.5, unconverted. A key is
    // found only in the exact spelling used here, and any other gives 0, so a key renamed here has
    // to be renamed at its callers as well.
    const struct {
        BaseString* key;
        double value;
    } metrics[] = {
        {"kToolbarHeight"_S, mm(11.5)},
        {"kTabbarHeight"_S, mm(11.5)},
        {"kSmallerTabbarHeight"_S, mm(6.25)},
        {"kTableRowHeight"_S, mm(8)},
        {"kTableSectionHeight"_S, mm(10.7)},
        {"kTitlelbarHeight"_S, mm(9.7)},
        {"kSecondarylbarHeight"_S, mm(8)},
        {"kGutterSize"_S, mm(2.2)},
        {"kButtonCornerRadius"_S, 0},
        {"kCellMarginSize"_S, mm(1)},
        {"kCellCaptionColumnRatio"_S, 0.4},
        {"kLinesThickness"_S, mm(0.5)},
        {"kInterTextGutter"_S, mm(0.75)},
        {"kBullet"_S, mm(2.5)},
        {"kRouteSummaryHeight"_S, mm(12)},
        {"kSearchFieldHeight"_S, mm(8)},
        {"kStatusIconTextGapSize"_S, mm(1)},
        {"kIconSetIconHeight"_S, mm(10.5)},
        {"kIconSetIconSpacing"_S, mm(0)},
        {"kDragRowIconSizeKey"_S, mm(7)},
        {"kDeleteRowIconSizeKey"_S, mm(3.5)},
        {"kToolbarButtonWidth"_S, mm(11.5)},
        {"kToolbarButtonHeight"_S, mm(10.5)},
        {"kToolbarWidth"_S, mm(13)},
        {"kToolbarButtonGap"_S, mm(1)},
        {"kWidgetHeight"_S, mm(8)},
        {"kUnitWidth"_S, mm(7)},
        {"kTitleHeightInMM"_S, 8.5},
        {"kElevationChartHeight"_S, mm(26)},
        {"kElevationChartLinesThickness"_S, 1.5},
        {"kSingleLineContentHeight"_S, mm(7.15)},
        {"kSingleLineEditorContentHeight"_S, mm(7.8)},
        {"kDoubleLineContentSeparationHeight"_S, mm(1.5)},
        {"kPopupButtonHeight"_S, mm(4.5)},
        {"kPopupWaypointButtonHeight"_S, mm(8.5)},
        {"kToolBarButtonFontSizeKey"_S, mm(2.5)},
    };
    for (const auto& [key, value] : metrics) metrics_->setDoubleForKey(value, key);
}

void OGLTheme::loadColors() {
    // Some keys end in Font yet stand for colours, such as kDarkTitleFont; they are looked up with
    // colorForKey and have nothing to do with the keys in fonts_. An entry with clearColor, such
    // as kInputsBorderColor, gives a colour that shows nothing, whereas a missing key gives null.
    // The fourth component of colorWithRGBA is the opacity: 0.85 lets 15 percent of what lies
    // behind show through.
    const struct {
        BaseString* key;
        BaseColor* color;
    } colors[] = {
        {"kMainBackgroundColor"_S, rgb(79, 115, 167)},
        {"kMainBackgroundSelectedColor"_S, rgb(79, 115, 167)},
        {"kInputTextColor"_S, rgb(255, 255, 255)},
        {"kDisabledInputTextColor"_S, rgb(255, 255, 255)},
        {"kIntectactiveBackgroundColor"_S, rgb(79, 115, 167)},
        {"kInputTextSelectedColor"_S, rgb(0, 0, 0)},
        {"kInputTextBackgroundSelectedColor"_S, BaseColor::colorWithRGBA(1, 1, 1, 0.85f)},
        {"kContentBackgroundColor"_S, rgb(227, 236, 245)},
        {"kalternateRowsBackgroundColor"_S, rgb(227, 236, 245)},
        {"kContentContentColor"_S, rgb(255, 255, 255)},
        {"kTitleBarButtonColor"_S, rgb(255, 255, 255)},
        {"kDarkTitleFont"_S, rgb(0, 0, 0)},
        {"kDarkValueLabelFont"_S, rgb(66, 66, 66)},
        {"kTextFieldErrorColor"_S, rgb(255, 0, 0)},
        {"kInterfaceButtonColor"_S, rgb(66, 66, 66)},
        {"kPlaceHolderImageColor"_S, BaseColor::colorWithRGBA(0.9f, 0.9f, 0.9f, 1)},
        {"kLightTitleFont"_S, rgb(255, 255, 255)},
        {"kLightValueLabelFont"_S, rgb(255, 255, 255)},
        {"kDimmedFont"_S, rgb(157, 157, 163)},
        {"kPlaceHolderTextFontColor"_S, rgb(157, 157, 163)},
        {"kInactiveWidgetColor"_S, rgb(157, 157, 163)},
        {"kInputsBorderColor"_S, BaseColor::clearColor()},
        {"kAxisColor"_S, rgb(239, 214, 191)},
        {"kEnvelopeAreaColor"_S, rgb(247, 237, 210)},
        {"kPopupsButtonBorderColor"_S, rgb(150, 150, 150)},
        {"kCheckboxTextColor"_S, rgb(255, 255, 255)},
        {"kCheckboxBgColor"_S, rgb(79, 115, 167)},
        {"kCheckboxMarkColor"_S, rgb(79, 115, 167)},
        {"kPopupBoderStrokeColor"_S, BaseColor::colorWithRGBA(0.9f, 0.9f, 0.9f, 1)},
        {"kStatusBarBgColor"_S, rgb(0, 0, 0)},
        {"kElevationChartMarkerLinesColor"_S, BaseColor::colorWithRGBA(1, 1, 1, 1)},
        {"kElevationProgressionRectColor"_S, BaseColor::colorWithRGBA(0, 0, 0, 0.5f)},
        {"kElevationCurrentAltitudeColor"_S, BaseColor::colorWithRGBA(1, 0.5f, 0, 1)},
        {"kElevationCorridorColor"_S, BaseColor::colorWithRGBA(0.3f, 0.42f, 0.18f, 1)},
        {"kElevationMsaColor"_S, BaseColor::colorWithRGBA(0, 0, 0, 0.65f)},
    };
    for (const auto& [key, color] : colors) colors_->setObjectForKey(color, key);
}

void OGLTheme::loadFonts() {
    using enum CanvasAlignment;
    BaseString *light = "OpenSans-Light.ttf"_S, *semibold = "OpenSans-Semibold.ttf"_S, *bold = "OpenSans-Bold.ttf"_S;
    // Null if loadColors has not run, and the fonts below would then be made with a null fill.
    BaseColor *lightTitle = lightTitleFontColor(), *darkTitle = colorForKey("kDarkTitleFont"_S);
    BaseColor *darkValue = colorForKey("kDarkValueLabelFont"_S),
              *placeholder = colorForKey("kPlaceHolderTextFontColor"_S);
    constexpr bool basic = false, extended = true;
    // The stroke stands last because it has a default: a row that leaves it out gets null. The
    // sizes of the Big rows are rounded first and scaled after, so they need not be whole: if
    // mm(2.4) is 9 pixels, the big font gets 12.6.
    const struct {
        BaseString *key, *file;
        double size;
        BaseColor* fill;
        CanvasAlignment alignment;
        bool isExtended;
        BaseColor* stroke = nullptr;
    } fonts[] = {
        {"kTopbarTitleFont"_S, light, mm(7), lightTitle, Centre, basic},
        {"kSecondarybarTitleFont"_S, light, mm(5), lightTitle, Centre, basic},
        {"kTabLabelFont"_S, light, mm(3.5), lightTitle, Centre, basic},
        {"kToggleButtonFont"_S, light, mm(2.5), lightTitle, Centre, basic},
        {"kTabbedLayerButtonFont"_S, semibold, mm(2.5), lightTitle, Centre, basic},
        {"kBoutonLabelFont"_S, light, mm(4), lightTitle, Centre, basic},
        {"kSecondaryBoutonLabelFont"_S, light, mm(4), lightTitle, Centre, basic},
        {"kTitleLabelFont"_S, semibold, mm(2.4), darkTitle, Left, extended},
        {"kValueLabelFont"_S, semibold, mm(3.25), darkValue, Right, extended},
        {"kUnitLabelFont"_S, semibold, mm(1.8), darkValue, Left, basic},
        {"kTitleLabelFontBig"_S, semibold, mm(2.4) * 1.4, darkTitle, Left, extended},
        {"kValueLabelFontBig"_S, semibold, mm(3.25) * 1.4, darkValue, Right, extended},
        {"kUnitLabelFontBig"_S, semibold, mm(1.8) * 1.4, darkValue, Left, basic},
        {"kSmallLabelBoldFont"_S, semibold, mm(1.8), darkValue, Left, extended},
        {"kScaleLabelFont"_S, semibold, mm(1.8), darkValue, Right, basic},
        {"kTableSectionFont"_S, light, mm(5), darkTitle, Centre, basic},
        {"kPopupButtonFont"_S, semibold, mm(3.5), darkTitle, Centre, basic},
        {"kPopupButtonListFont"_S, light, mm(3), darkTitle, Centre, basic},
        {"kMessageBoxFont"_S, light, mm(4), darkTitle, Centre, extended},
        {"kElevationChartWPFont"_S, bold, mm(3.5), darkTitle, Left, extended, BaseColor::whiteColor()},
        {"kScratchPadHeaderFont"_S, bold, mm(10), darkTitle, Left, extended},
        {"kScratchPadPageIndicatorFont"_S, semibold, mm(5), lightTitle, Centre, extended},
        {"kTextPlaceholderFont"_S, semibold, mm(3.25), placeholder, Centre, extended},
        {"kElevationChartTextInfoFont"_S, semibold, mm(3), lightTitle, Left, extended, BaseColor::blackColor()},
        {"kElevationChartMarkerFont"_S, semibold, mm(2.5), lightTitle, Left, extended, BaseColor::blackColor()},
        {"kCautionStripeFont"_S, semibold, mm(3), rgb(247, 199, 5), Left, extended},
    };
    // textWithFont takes the stroke before the alignment, unlike the rows, so the values are
    // passed in another order than they are unpacked in.
    for (const auto& [key, file, size, fill, alignment, isExtended, stroke] : fonts)
        fonts_->setObjectForKey(
            OGLText::textWithFont(file, static_cast<float>(size), fill, stroke, alignment, isExtended), key);
}

void OGLTheme::loadImages() {
    // The tint is the key of a colour, not a colour. One file can stand under several keys with
    // different tints: table_favorite_on.png takes kMainBackgroundSelectedColor for the unselected
    // state and kContentContentColor for the selected one.
    const struct {
        BaseString *key, *file, *tint = nullptr;
    } images[] = {
        {"kCheckBoxSelectedImage"_S, "switch_on.png"_S},
        {"kCheckBoxUnselectedImage"_S, "switch_off.png"_S},
        {"kEditableListAddImage"_S, "table_add.png"_S, "kContentBackgroundColor"_S},
        {"kEditableListDeleteImage"_S, "table_remove.png"_S, "kContentBackgroundColor"_S},
        {"kEditableListFavoriteImageOnUnselected"_S, "table_favorite_on.png"_S, "kMainBackgroundSelectedColor"_S},
        {"kEditableListFavoriteImageOffUnselected"_S, "table_favorite_off.png"_S, "kMainBackgroundSelectedColor"_S},
        {"kEditableListFavoriteImageOnSelected"_S, "table_favorite_on.png"_S, "kContentContentColor"_S},
        {"kEditableListFavoriteImageOffSelected"_S, "table_favorite_off.png"_S, "kContentContentColor"_S},
        {"kEditableListRefreshImage"_S, "refresh.png"_S, "kIntectactiveBackgroundColor"_S},
        {"kEditableListDragGripImage"_S, "table_cell_drag.png"_S, "kDimmedFont"_S},
        {"kEditableListDragGripImageSelected"_S, "table_cell_drag.png"_S, "kTitleBarButtonColor"_S},
        {"kElevationChartTerrainGradient"_S, "terrain_gradient.png"_S},
        {"kElevationChartBackgroundGradient"_S, "skygradient.png"_S},
        {"kTooltipImageQuestionMark"_S, "value_question.png"_S, "kIntectactiveBackgroundColor"_S},
        {"kTooltipImageWarning"_S, "value_warning.png"_S, "kIntectactiveBackgroundColor"_S},
        {"kTooltipActionImageTriangle"_S, "tooltipActionTriangle.png"_S, "kIntectactiveBackgroundColor"_S},
    };
    // A tint key that is not in the colour table gives null as well, so here it cannot be told
    // apart from a row without a tint.
    for (const auto& [key, file, tint] : images)
        images_->setObjectForKey(OGLTexture::tintedTextureFromResource(file, tint ? colorForKey(tint) : nullptr), key);
}

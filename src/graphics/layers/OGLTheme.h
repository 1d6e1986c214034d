#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseColor.h"

class OGLText;
class OGLTexture;

/// The look of the layers: colours, fonts, sizes in pixels and pictures, each under a key. A key that is not there
/// gives null, or 0.
///
/// Loading only describes fonts and pictures; they are built when they are first drawn. Belongs to the main thread.
class OGLTheme : public Object<"OGLTheme"> {
public:
    /// Loaded.
    static OGLTheme* sharedInstance();
    /// Once; later calls do nothing.
    void load();

    BaseColor* colorForKey(BaseString* key) const { return colors_->objectForKey(key); }
    OGLText* fontForKey(BaseString* key) const;
    OGLTexture* imageForKey(BaseString* key) const;
    double metricForKey(BaseString* key) const { return metrics_->doubleForKey(key); }

    double buttonCornerRadius() const { return metricForKey("kButtonCornerRadius"_S); }
    double gutterSize() const { return metricForKey("kGutterSize"_S); }
    double interTextGutter() const { return metricForKey("kInterTextGutter"_S); }
    BaseColor* disabledInputTextColor() const { return colorForKey("kDisabledInputTextColor"_S); }
    BaseColor* lightTitleFontColor() const { return colorForKey("kLightTitleFont"_S); }
    OGLText* messageBoxFont() const { return fontForKey("kMessageBoxFont"_S); }

    /// The colour takes the place of the elevation chart's gradient; null changes nothing.
    void setElevationBackgroundColor(BaseColor* color);
    void setElevationBackgroundColor2(BaseColor* color);

protected:
    virtual void loadMetrics();
    /// Colours first: fonts and pictures name them.
    virtual void loadAll();
    virtual void loadColors();
    virtual void loadFonts();
    virtual void loadImages();

    const Retained<BaseTypedDictionary<BaseColor>> colors_ = makeRetained<BaseTypedDictionary<BaseColor>>();
    const Retained<BaseDictionary> fonts_ = makeRetained<BaseDictionary>(), images_ = makeRetained<BaseDictionary>(),
                                   metrics_ = makeRetained<BaseDictionary>();

private:
    bool isLoaded_ = false;
};

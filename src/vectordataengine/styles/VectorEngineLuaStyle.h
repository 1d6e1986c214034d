#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "core/containers/BaseCache.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordataengine/styles/StyleList.h"

namespace setting {
/// Whether the chart is drawn for the night.
inline constexpr BaseString* darkMode = "darkMode"_S;
}  // namespace setting

namespace notification {
/// Everything styled before is out of date. If a sheet will be loaded, the data has its path as "style" and its
/// "theme".
inline constexpr BaseString* mapStyleChanged = "kMsgVectorMapStyleChanged"_S;
/// The sheet has been loaded: "theme" and "success". The sender is the sheet.
inline constexpr BaseString* mapStyleReloaded = "kMsgVectorMapStyleReloaded"_S;
}  // namespace notification

class BaseImage;
class LayerOrders;
class StyleSheet;

/// The map's looks: loads the style sheet in the theme that the settings ask for, and finds the styles of a feature.
///
/// For any thread. A sheet is loaded aside and then takes the place of the old one, so look-ups never wait for it.
/// Posts `notification::mapStyleChanged` {"style", "theme"} when `loadStyle` has work to do, and
/// `notification::mapStyleReloaded` {"theme", "success"} when it has done it.
class VectorEngineLuaStyle final : public Object<"VectorEngineLuaStyle"> {
public:
    using Style = VEStyleFactory::Style;
    /// Gets the feature's encoded message. Runs on several threads at once.
    using FilterCallback = std::function<bool(BaseBuffer* feature)>;

    /// The level of detail at which a style's own range of levels doesn't matter.
    static constexpr uint8_t anyLOD = 255;

    static constexpr BaseString* builtInSheet = "RES:map_base_style.lua"_S;  ///< travels inside the library
    /// The engine with the built-in sheet, until it is given another.
    static VectorEngineLuaStyle* sharedInstance();
    /// The path is a file that ends in ".lua", or any other chunk key of `LuaWrapper`. Loads it at once.
    explicit VectorEngineLuaStyle(BaseString* stylePath);
    ~VectorEngineLuaStyle() override;

    // Loading

    /// Loads the sheet if anything changed since the last call. False while the sheet is broken or there is none; no
    /// feature has a style then.
    bool loadStyle();
    BaseString* stylePath();
    void setStylePath(BaseString* path);
    /// From the next load on, an edit of the sheet's file counts as a change.
    void setWatchesStyleFile(bool watches) { watchesFile_ = watches; }
    /// Makes the next `loadStyle` load the sheet again, and posts `notification::mapStyleChanged`.
    void postStyleChanged();

    // Sections

    /// The `StyleList` of each section by its name, such as "Aero.Waypoint" or "Camera"; null where there is none.
    BaseCache* currentStyles();
    /// One entry of `currentStyles`.
    StyleList* stylesForClass(BaseString* className);
    /// The first style of a section, whatever its filter says; for those that hold parameters. Null without one.
    Style* firstStyle(BaseString* className);

    // Look-ups

    /// Lets styles of the class `group` name the callback under "filtfct". Outlasts reloads.
    void registerCallback(const char* group, const char* name, FilterCallback callback);

    // Styles live as long as their list, which may be null. Unless a style tests a text against a pattern, these take
    // no lock and allocate nothing. Without a class name no field is tested.

    /// Calls back with each style that takes the encoded feature, which is read once for all of them.
    template <class Visit>
    void forEachStyleOfObject(uint8_t lod, StyleList* styles, BaseBuffer* feature, BaseString* className, Visit visit) {
        visitStyles(lod, styles, feature, className, std::ref(visit));
    }
    /// The first style from `index` on that takes the encoded feature, or null; `index` is left behind it.
    Style* findStyleForObject(uint8_t lod, StyleList* styles, BaseBuffer* feature, BaseString* className, int& index);
    /// The same for a feature that is given as its values; one that it lacks is not tested.
    Style* findStyleForAttributes(uint8_t lod, StyleList* styles, BaseDictionary* attributes, int& index);
    /// The first style, at any level, for a feature of that "type" and further attributes. Logs when there is none.
    Style* getStyle(BaseString* className, BaseObject* type, BaseDictionary* extraAttributes = nullptr);
    /// The icon of that style in the style's colour, or null.
    BaseImage* iconImageForType(BaseString* className, BaseObject* type, bool flip = false);

    /// The render layer that a style's order belongs to.
    uint8_t layerForOrder(int32_t order);
    /// An array for each render layer: its index, its lowest order, its fade mode and perhaps its fading by distance.
    /// Null when the sheet has no layers.
    BaseArray* getLayers();
    /// How the tiles of a source file are painted into textures. False, with nothing written, when the sheet doesn't
    /// say.
    bool getTextureStyle(BaseString* file, ColorRGBA& color, bool& enable);

private:
    friend Style* findStyleForProtobuf(BaseString* className, BaseDictionary* attributes);

    static BaseObject* createSharedInstance();
    StyleSheet* loadSheet(BaseString* path);
    void updateTheme();
    void checkStyleFile();
    void announceChange(BaseString* theme);
    void visitStyles(uint8_t lod, StyleList* styles, BaseBuffer* feature, BaseString* className,
                     const std::function<void(Style*)>& visit);
    Style* findStyleForValues(BaseString* className, BaseDictionary* values);

    const std::shared_ptr<FilterCallbacks> callbacks_;
    const std::unique_ptr<LayerOrders> layerOrders_;
    LockedObjectSlot<BaseString> stylePath_;
    LockedObjectSlot<StyleSheet> sheet_;  ///< never null
    std::mutex loading_;
    std::atomic<bool> isCurrent_ = false, watchesFile_ = false;
    std::atomic<uint64_t> fileEdition_ = 0;  ///< of the watched file, when it was last looked at
};

/// The first style of the shared engine, at any level, for a feature that is given as its values; or null.
VEStyleFactory::Style* findStyleForProtobuf(BaseString* className, BaseDictionary* attributes);

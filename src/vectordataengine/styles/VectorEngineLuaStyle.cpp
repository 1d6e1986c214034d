/*
 * Keeps one style sheet loaded for the theme in the settings and answers style look-ups from it. A
 * change of a setting, of the path or of the watched file only clears `isCurrent_` and posts a
 * notification; the next `loadStyle` does the work. That builds a sheet under `loading_` and then
 * swaps it into `sheet_`, where look-ups take whichever sheet is there. Filter callbacks and layer
 * orders belong to the engine rather than to a sheet, so they carry over from one load to the
 * next.
 */
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

#include "core/images/BaseImage.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/settings/defaultSettings.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseColor.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/styles/LayerOrders.h"
#include "vectordataengine/styles/StyleMatcher.h"
#include "vectordataengine/styles/StyleSheet.h"
#include "vectordataengine/styles/mapType.h"

namespace {

constexpr double watchInterval = 0.3;  ///< seconds

const DefaultSettings defaults{{setting::darkMode, false}, {mapType::keyPath, mapType::Default}};

// The satellite picture overrides dark mode: map type 2 gives "satellite" even if dark mode is on,
// while with 0 or 1 dark mode decides.
BaseString* themeOfSettings() {
    if (mapType::isSatellite()) return "satellite"_S;
    return ConfigurationManager::sharedInstance()->getBoolValue(setting::darkMode) ? "dark"_S : "light"_S;
}

}  // namespace

VectorEngineLuaStyle* VectorEngineLuaStyle::sharedInstance() {
    // The holder is allocated and never deleted, so it outlives the destructors of static objects
    // at exit.
    static SharedInstanceHolder& holder = *new SharedInstanceHolder(createSharedInstance);
    return static_cast<VectorEngineLuaStyle*>(holder.instance());
}

BaseObject* VectorEngineLuaStyle::createSharedInstance() {
    BaseAutoreleaseInstance pool;
    // Every change of theme reads the sheet again: a temporary copy might have been cleared away by then.
    return new VectorEngineLuaStyle(builtInSheet);
}

VectorEngineLuaStyle::VectorEngineLuaStyle(BaseString* stylePath)
    : callbacks_(std::make_shared<FilterCallbacks>()),
      layerOrders_(std::make_unique<LayerOrders>()),
      stylePath_(stylePath),
      sheet_(make<StyleSheet>()) {
    // Observing starts before the load, so a setting that changes while the sheet is being read
    // marks it as out of date.
    for (BaseString* setting : {setting::darkMode, mapType::keyPath})
        ConfigurationManager::sharedInstance()->addObserver(this, setting,
                                                            [this](ConfigurationMessage&) { updateTheme(); });
    updateTheme();
    loadStyle();
}

VectorEngineLuaStyle::~VectorEngineLuaStyle() = default;

// Changes

BaseString* VectorEngineLuaStyle::stylePath() { return stylePath_.get(); }

// The path is stored before `announceChange` clears the flag; the other way round, a load in
// between could read the old path and still count as current.
void VectorEngineLuaStyle::setStylePath(BaseString* path) {
    stylePath_.set(path);
    postStyleChanged();
}

void VectorEngineLuaStyle::updateTheme() { announceChange(themeOfSettings()); }

void VectorEngineLuaStyle::postStyleChanged() { announceChange(sheet_.get()->theme()); }

void VectorEngineLuaStyle::checkStyleFile() {
    const uint64_t edition = BaseFile::editionAtPath(stylePath());
    // `exchange` stores the new edition and returns the old one, so an edit is announced once:
    // with 5 stored and 7 found a change is posted, and the next look compares 7 with 7.
    if (fileEdition_.exchange(edition) != edition) postStyleChanged();
}

void VectorEngineLuaStyle::announceChange(BaseString* theme) {
    // Cleared before the notification, so that an observer that calls `loadStyle` at once gets a
    // new sheet.
    isCurrent_ = false;
    NotificationCenter::notify(notification::mapStyleChanged, Dict("style"_S, stylePath(), "theme"_S, theme), this);
}

// Loading

bool VectorEngineLuaStyle::loadStyle() {
    BaseAutoreleaseInstance pool;
    std::unique_lock lock(loading_);
    // Tested under the lock: a thread that arrives during a load waits, then finds the flag set
    // and returns the new sheet's result instead of loading it again.
    if (isCurrent_.exchange(true)) return sheet_.get()->isLoaded();  // a change from here on counts for the next call
    BaseString* path = stylePath();
    // Without a path an empty sheet replaces the old one, and no reload is announced.
    StyleSheet* sheet = path ? loadSheet(path) : make<StyleSheet>();
    sheet_.set(sheet);
    // The mutex isn't recursive: an observer that runs on this thread and calls `loadStyle` would
    // deadlock if it were still held.
    lock.unlock();

    if (path)
        NotificationCenter::notify(notification::mapStyleReloaded,
                                   Dict("theme"_S, sheet->theme(), "success"_S, sheet->isLoaded()), this);
    return sheet->isLoaded();
}

StyleSheet* VectorEngineLuaStyle::loadSheet(BaseString* path) {
    if (watchesFile_) {
        fileEdition_ = BaseFile::editionAtPath(path);  // first, so that an edit during the load is noticed
        BaseTimer::startTimer(watchInterval, this, [this] { checkStyleFile(); });
    }
    auto* sheet = make<StyleSheet>(path, themeOfSettings(), callbacks_);
    // A sheet without layers, such as one whose script failed, leaves the previous orders in
    // force.
    if (sheet->layers()) layerOrders_->setLayers(sheet->layers());
    return sheet;
}

// Sections

BaseCache* VectorEngineLuaStyle::currentStyles() { return sheet_.get()->sections(); }

StyleList* VectorEngineLuaStyle::stylesForClass(BaseString* className) {
    return static_cast<StyleList*>(currentStyles()->objectForKey(className));
}

VectorEngineLuaStyle::Style* VectorEngineLuaStyle::firstStyle(BaseString* className) {
    StyleList* styles = stylesForClass(className);
    return styles ? styles->objectAtIndex(0) : nullptr;
}

// Look-ups

void VectorEngineLuaStyle::registerCallback(const char* group, const char* name, FilterCallback callback) {
    callbacks_->set(group, name, std::move(callback));
}

void VectorEngineLuaStyle::visitStyles(uint8_t lod, StyleList* styles, BaseBuffer* feature, BaseString* className,
                                       const std::function<void(Style*)>& visit) {
    if (styles && className) return styles->matcher().visitForMessage(lod, feature, visit);
    // Nothing is incremented here: the look-up leaves `index` behind the style that it found,
    // which moves the loop on, and null ends it.
    for (int index = 0; Style* style = findStyleForAttributes(lod, styles, nullptr, index);) visit(style);
}

VectorEngineLuaStyle::Style* VectorEngineLuaStyle::findStyleForObject(uint8_t lod, StyleList* styles,
                                                                      BaseBuffer* feature, BaseString* className,
                                                                      int& index) {
    if (!className) return findStyleForAttributes(lod, styles, nullptr, index);
    return styles ? styles->matcher().findForMessage(lod, feature, index) : nullptr;
}

VectorEngineLuaStyle::Style* VectorEngineLuaStyle::findStyleForAttributes(uint8_t lod, StyleList* styles,
                                                                          BaseDictionary* attributes, int& index) {
    return styles ? styles->matcher().findForAttributes(lod, attributes, index) : nullptr;
}

VectorEngineLuaStyle::Style* VectorEngineLuaStyle::findStyleForValues(BaseString* className, BaseDictionary* values) {
    StyleList* styles = stylesForClass(className);
    int index = 0;
    // A name with a dot, such as "Aero.Waypoint", is also the message type that the values are
    // encoded as, so that they are matched like a real feature. A name without one, such as
    // "Camera", is matched on the values directly.
    if (!styles || !BaseString::countOfByte(className, '.'))
        return findStyleForAttributes(anyLOD, styles, values, index);
    BaseBuffer* message = ProtobufEngine::sharedInstance()->serializeDictionary(orEmpty(values), className);
    return findStyleForObject(anyLOD, styles, message, className, index);
}

VectorEngineLuaStyle::Style* VectorEngineLuaStyle::getStyle(BaseString* className, BaseObject* type,
                                                            BaseDictionary* extraAttributes) {
    BaseDictionary* values = Dict("type"_S, type);
    values->addEntriesFromDictionary(orEmpty(extraAttributes));
    Style* style = findStyleForValues(className, values);
    if (!style) logError("No style %S in collection %S", toString(type, describe::Display), className);
    return style;
}

BaseImage* VectorEngineLuaStyle::iconImageForType(BaseString* className, BaseObject* type, bool flip) {
    Style* style = findStyleForValues(className, Dict("type"_S, type));
    if (!style || !style->file()) return nullptr;
    const auto [r, g, b, a] = style->color();
    return BaseImage::recoloredImageWithResource(style->file(), BaseColor::colorWithRGBA(r, g, b, a), nullptr, nullptr,
                                                 flip);
}

uint8_t VectorEngineLuaStyle::layerForOrder(int32_t order) { return layerOrders_->layerForOrder(order); }

// Asks the script at each call, unlike the layers kept from the load, which feed `layerOrders_`.
BaseArray* VectorEngineLuaStyle::getLayers() { return sheet_.get()->callGetLayers(); }

bool VectorEngineLuaStyle::getTextureStyle(BaseString* file, ColorRGBA& color, bool& enable) {
    const StyleSheet::TextureStyle* style = sheet_.get()->textureStyle(file);
    if (!style) return false;
    color = style->color;
    enable = style->enable;
    return true;
}

VEStyleFactory::Style* findStyleForProtobuf(BaseString* className, BaseDictionary* attributes) {
    return VectorEngineLuaStyle::sharedInstance()->findStyleForValues(className, attributes);
}

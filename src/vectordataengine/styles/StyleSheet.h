#pragma once

#include <memory>

#include "core/containers/BaseCache.h"
#include "vectordataengine/styles/styleValues.h"

class FilterCallbacks;

/// One load of the style sheet in one theme, with a Lua interpreter of its own. Sections are compiled on first use.
///
/// The style engine replaces it as a whole; any thread may go on using one that it holds.
class StyleSheet final : public Object<"StyleSheet"> {
public:
    struct TextureStyle final : Object<"TextureStyle"> {
        ColorRGBA color;
        bool enable = false;
    };

    /// An empty sheet.
    StyleSheet();
    /// Runs the script; without a theme, in the first that it offers. An error is logged and leaves it with nothing.
    StyleSheet(BaseString* path, BaseString* theme, std::shared_ptr<FilterCallbacks> callbacks);
    ~StyleSheet() override;

    bool isLoaded() const { return static_cast<bool>(module_); }
    BaseString* theme() const { return theme_.get(); }
    /// A `StyleList`, or null, for each name.
    BaseCache* sections() const { return sections_.get(); }
    /// Null where the script doesn't say.
    TextureStyle* textureStyle(BaseString* file) const;
    /// Asks the script; null where it doesn't say.
    BaseArray* callGetLayers() const;
    /// The script's answer from when the sheet was loaded.
    BaseArray* layers() const { return layers_.get(); }

private:
    class Module;

    void load(Module* module, BaseString* path);

    Retained<Module> module_;
    Retained<BaseString> theme_;
    Retained<BaseCache> sections_, textureStyles_;
    Retained<BaseArray> layers_;
};

/*
 * Runs the Lua script of a style sheet and answers questions from the table of functions that it
 * returns. `load` prepares the globals, runs the script, finds out which optional functions exist,
 * sets the theme and only then creates the caches. Their loaders call back into `Module`, which
 * compiles a section when it is first asked for. Script errors throw while loading and end in the
 * constructor; afterwards they only make a call fail, and the answer is null.
 */
#include "vectordataengine/styles/StyleSheet.h"

#include <algorithm>
#include <cmath>

#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/objects/Description.h"
#include "core/values/UnitText.h"
#include "corelua/LuaWrapper.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/messages/VMap0.h"
#include "vectordataengine/styles/StyleCompiler.h"
#include "vectordataengine/styles/StyleList.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

constexpr uint32_t cachedTextureStyles = 100;

void print(LuaCallbackContext& call) {
    // Checked first, as describing whole tables is wasted work when nothing is logged.
    if (!isLogged(LogLevel::Debug)) return;
    std::string text;
    for (int i = 0; i < call.argumentCount; ++i)
        text.append(i ? ", " : "").append(BaseObject::toString(call.toObject(i), describe::Lua)->view());
    logDebug("Lua output: %s", text.c_str());
}

void parseUnit(LuaCallbackContext& call) {
    // Without a text nothing is pushed, and the script gets no result.
    if (BaseString* text = call.optString(0, nullptr)) call.pushResult(numberFromString(text->view()));
}

/// What follows a "#" chooses among several looks of one class.
BaseString* messageClassOf(BaseString* sectionName) {
    // "Geo.Road#night" gives "Geo.Road". Without a "#", `find` returns `npos` and the whole name
    // is kept.
    return str(sectionName->view().substr(0, sectionName->view().find('#')));
}

/// A section may be asked for before any loader has had a reason to register the class that it filters.
void ensureStyledMessagesRegistered() {
    ensureAeroMessagesRegistered();
    ensureVMap0MessagesRegistered();
    ensureGeoMessagesRegistered();
    ensureOSMMessagesRegistered();
}

/// On the map it can't be told from what isn't there.
void warnOfMissingLayers(BaseTypedArray<VEStyleFactory::Style>* styles, BaseString* section) {
    // The first such style ends the search, so a section warns at most once.
    for (VEStyleFactory::Style* style : *styles)
        if (style->order() < 0)
            return logWarning("A style of %S names a layer that the sheet doesn't have: it lies below all others",
                              section);
}

}  // namespace

/// The table of functions that the script returned. The caches hold it, since they may outlive the sheet.
class StyleSheet::Module final : public Object<"StyleSheet::Module"> {
public:
    explicit Module(std::shared_ptr<FilterCallbacks> callbacks) : callbacks_(std::move(callbacks)) {}

    /// Kept for good, so that a small cache in front costs no second compilation.
    BaseObject* loadSectionStyles(BaseString* name) {
        return compiledSections_->objectForKeyCreating(name, [&]() -> BaseObject* {
            // Caught here, so that a section that can't be compiled yields null and the others
            // still work.
            try {
                return compileSection(name);
            } catch (const BaseException& exception) {
                logError("Can't read the styles of %s: %s", name, exception.getDescription());
            } catch (const std::runtime_error& error) {
                logError("Can't read the styles of %s: %s", name, error.what());
            }
            return nullptr;
        });
    }

    TextureStyle* loadTextureStyle(BaseString* file) {
        auto* style = make<TextureStyle>();
        uint32_t color = 0;
        // In the braces, plain values go into the script as `...`, and addresses receive what it
        // returns, in order. If the function returns nil, indexing `p` is an error, so the result
        // is null.
        if (!LuaWrapper::execute(
                lua, "local M,file=...; local p= M.getTextureStyle(file); return p.enable, p.color or 0xFF000000"_S,
                {table.get(), file, &style->enable, &color}))
            return nullptr;
        style->color = colorFromTransparencyARGB(color);
        return style;
    }

    // Asks the script anew at each call; null if it returns no list.
    BaseArray* callGetLayers() {
        BaseArray* layers = nullptr;
        LuaWrapper::execute(lua, "local M=...; return M.getLayers()"_S, {table.get(), &layers});
        return layers;
    }

    const Retained<LuaWrapper> lua = makeRetained<LuaWrapper>(true);
    // Declared after `lua`, so that it is released before the state that it belongs to.
    Retained<LuaObject> table;

private:
    // Fetches the section as a raw Lua object first, so that a wrong type can be named in the log,
    // and converts it to a dictionary in a second call. A section that the sheet doesn't know
    // gives null without a message.
    StyleList* compileSection(BaseString* name) {
        LuaObject* section = nullptr;
        LuaWrapper::execute(
            lua, "local M, protobufName=...;local style,fields = M.getSectionStyle(protobufName);return style"_S,
            {table.get(), name, &section});
        if (!section) return nullptr;
        if (!section->isTable()) {
            logError("Unsupported Lua type for style object (%s)", section->typeName());
            return nullptr;
        }
        BaseDictionary* tables = nullptr;
        if (!LuaWrapper::execute(lua, "return ..."_S, {section, &tables})) return nullptr;

        BaseString* className = messageClassOf(name);
        // Has to come before the compiler and the matcher, since both look the class up by name. A
        // name without a dot needs no registration.
        if (BaseString::countOfByte(className, '.')) ensureStyledMessagesRegistered();
        auto* styles = make<StyleList>(StyleCompiler(className).readStyles(tables), className, callbacks_);
        // Only possible now: `order()` reads what finishing the styles has set.
        warnOfMissingLayers(styles, name);
        return styles;
    }

    const std::shared_ptr<FilterCallbacks> callbacks_;
    const Retained<BaseDictionary> compiledSections_ = makeRetained<BaseDictionary>();
};

// The loader knows no section, so `sections_` can be asked even if no sheet was ever loaded.
StyleSheet::StyleSheet() : sections_(makeRetained<BaseCache>(1u, [](BaseImmutableObject*) { return nullptr; })) {}

StyleSheet::StyleSheet(BaseString* path, BaseString* theme, std::shared_ptr<FilterCallbacks> callbacks) : StyleSheet() {
    BaseAutoreleaseInstance pool;
    // Set before `load`, which chooses a theme itself only when there is none.
    theme_ = theme;
    try {
        // `load` replaces the caches only after its last script call, so an error in the script
        // leaves the empty one of the default constructor.
        load(make<Module>(std::move(callbacks)), path);
    } catch (const BaseException& exception) {
        logError("Lua error: %s", exception.getDescription());
    }
}

StyleSheet::~StyleSheet() = default;

void StyleSheet::load(Module* module, BaseString* path) {
    LuaWrapper* lua = module->lua;
    // While loading, the first error has to abort the rest, as each step builds on the one before.
    lua->setRethrows(true);
    // Must exist before the script runs, because its tables use `null` to hide inherited keys.
    LuaWrapper::execute(lua, "null=..."_S, {LuaArgument::userdata(BaseNull::sharedInstance())});
    lua->registerFunction("print", print);
    lua->registerFunction("parseUnit", parseUnit);

    LuaObject* table = nullptr;
    LuaWrapper::execute(lua, path, {&table});
    module->table = table;
    LuaWrapper::execute(lua, "NaN=..."_S, {std::nan("")});

    struct {
        bool getThemes = false, setTheme = false, getCacheSize = false, getTextureStyle = false, getLayers = false;
    } has;
    // Each of these functions is optional. Reading them as booleans tells whether they are there
    // without calling them.
    LuaWrapper::execute(
        lua, "local M=...; return M.getThemes, M.setTheme, M.getCacheSize, M.getTextureStyle, M.getLayers"_S,
        {table, &has.getThemes, &has.setTheme, &has.getCacheSize, &has.getTextureStyle, &has.getLayers});

    BaseTypedArray<BaseString>* themes = nullptr;
    if (has.getThemes) LuaWrapper::execute(lua, "local M=...; return M.getThemes()"_S, {table, &themes});
    // The caller's choice wins and isn't compared with the list; otherwise the first theme is
    // taken.
    if (!theme_ && themes) theme_ = themes->objectAtIndex(0);
    // Before the remaining calls, so that they already see the theme.
    if (has.setTheme && theme_)
        LuaWrapper::execute(lua, "local M,theme,isLightVE=...; return M.setTheme(theme,isLightVE)"_S,
                            {table, theme_.get(), false});

    BaseDictionary* cacheSizes = nullptr;
    if (has.getCacheSize) LuaWrapper::execute(lua, "local M=...; return M.getCacheSize()"_S, {table, &cacheSizes});
    if (has.getLayers) layers_ = module->callGetLayers();
    // From here on `execute` reports an error by returning false, which `loadTextureStyle` and
    // `compileSection` rely on.
    lua->setRethrows(false);

    module_ = module;
    // Clamped before the cast, or a negative size would become a huge one. 0 becomes 1, and a
    // sheet that gives no size gets 4.
    const auto capacity = static_cast<uint32_t>(std::clamp(orEmpty(cacheSizes)->intForKey("sections"_S, 4), 1, 10'000));
    // Captures a copy of the member, not the raw parameter, so that the cache keeps the module
    // alive.
    sections_ = make<BaseCache>(capacity, [module = module_](BaseImmutableObject* name) {
        return module->loadSectionStyles(BaseObject::toString(name, describe::Display));
    });
    // Without the function there is no cache, and `textureStyle` answers null for each file.
    if (has.getTextureStyle)
        textureStyles_ = make<BaseCache>(cachedTextureStyles, [module = module_](BaseImmutableObject* file) {
            return module->loadTextureStyle(static_cast<BaseString*>(file));
        });
}

StyleSheet::TextureStyle* StyleSheet::textureStyle(BaseString* file) const {
    return textureStyles_ ? static_cast<TextureStyle*>(textureStyles_->objectForKey(file)) : nullptr;
}

// `layers_` also serves as the sign that the sheet has the function. The script is asked again
// instead of handing out the stored list.
BaseArray* StyleSheet::callGetLayers() const { return layers_ ? module_->callGetLayers() : nullptr; }

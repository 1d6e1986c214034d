#include "corelua/LuaWrapper.h"

#include <algorithm>
#include <lua.hpp>

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/objects/BaseObjectWrapper.h"
#include "core/objects/Description.h"
#include "core/text/characters.h"
#include "core/values/BaseMutableBuffer.h"
#include "corelua/BaseObjectUserdata.h"
#include "platform/plain_locale.h"

extern "C" {
#include <lfs.h>
}

// Lua is built as C++: its errors are exceptions of a private type, which run our destructors on their way. For the
// same reason nothing here may catch (...), and whatever else reaches Lua's own handler loses its text.

namespace {

constexpr uint32_t cachedChunks = 8;

/// Gives a variable another value for a scope.
template <class T>
class Replacement {
public:
    Replacement(T& variable, T value) : variable_(variable), before_(std::exchange(variable, std::move(value))) {}
    ~Replacement() { variable_ = std::move(before_); }

private:
    T& variable_;
    T before_;
};

lua_State* newState() {
    if (lua_State* state = luaL_newstate()) return state;
    throw std::bad_alloc();
}

/// Pushes the function, or else the message and returns false. Precompiled chunks are refused.
bool compile(lua_State* state, std::string_view source, BaseString* chunkName) {
    return luaL_loadbufferx(state, source.data(), source.size(), chunkName->utf8(), "t") == LUA_OK;
}

/// Without what editors and shells put before a script. Line numbers stay right.
std::string_view scriptIn(BaseBuffer* file) {
    std::string_view text = characters::withoutByteOrderMark(file->view());
    if (text.starts_with('#')) text.remove_prefix(std::min(text.find('\n'), text.size()));
    return text;
}

BaseString* takeMessage(lua_State* state) {
    BaseString* message = lua_type(state, -1) == LUA_TSTRING
                              ? str(lua_tostring(state, -1))
                              : formatted("(error object is a %s value)", luaL_typename(state, -1));
    lua_pop(state, 1);
    return message;
}

}  // namespace

/// A compiled chunk, or why it doesn't compile.
class LuaWrapper::CacheItem final : public Object<"LuaWrapper::CacheItem"> {
public:
    explicit CacheItem(LuaObject* function) : function(function) {}
    explicit CacheItem(BaseString* errorText) : errorText(errorText) {}

    const Retained<LuaObject> function;
    const Retained<BaseString> errorText;
};

LuaWrapper::LuaWrapper(bool withLibraries)
    : mainState_(newState()),
      state_(mainState_),
      chunks_(makeRetained<BaseCache>(cachedChunks,
                                      [this](BaseImmutableObject* key) { return loadChunk(cast<BaseString>(key)); })) {
    protect([&] {
        lua_newtable(state_);
        lua_rawsetp(state_, LUA_REGISTRYINDEX, this);
        BaseObjectUserdata::registerMetatable(state_);
        if (withLibraries) openLibraries();
    });
}

LuaWrapper::~LuaWrapper() { lua_close(mainState_); }

void LuaWrapper::openLibraries() {
    luaL_openlibs(state_);
    lua_getglobal(state_, "assert");
    lua_setglobal(state_, "Assert");
    luaL_requiref(state_, "lfs", luaopen_lfs, true);

    // No module comes from the host's working directory or its environment.
    lua_getglobal(state_, "package");
    for (const char* searchPath : {"path", "cpath"}) {
        lua_pushliteral(state_, "");
        lua_setfield(state_, -2, searchPath);
    }
    lua_getfield(state_, -1, "searchers");
    lua_pushcfunction(state_, resourceSearcher);
    lua_seti(state_, -2, 3);
}

int LuaWrapper::resourceSearcher(lua_State* state) {
    BaseAutoreleaseInstance pool;
    const char* module = luaL_checkstring(state, 1);
    BaseString* file = formatted("%s.lua", module);
    BaseBuffer* source = StoragePaths::bufferFromResources(file);
    if (!source) {
        lua_pushfstring(state, "\nCannot find '%s' in resources", file->utf8());
        return 1;
    }
    if (!compile(state, scriptIn(source), formatted("@%S", file)))
        return luaL_error(state, "error loading module '%s' from resources:\n\t%s", module, lua_tostring(state, -1));
    lua_pushstring(state, file->utf8());
    return 2;
}

// Running chunks

bool LuaWrapper::execute(LuaWrapper* wrapper, BaseImmutableObject* chunkKey,
                         std::initializer_list<LuaArgument> arguments) {
    if (!wrapper) return false;
    try {
        wrapper->run(chunkKey, {arguments.begin(), arguments.size()});
        return true;
    } catch (const LuaException& exception) {
        if (wrapper->rethrows_) throw;
        logError("%s", exception.getDescription());
        if (isLogged(LogLevel::Debug)) logDebug("%s", exception.getStackTrace());
        return false;
    }
}

void LuaWrapper::run(BaseImmutableObject* chunkKey, std::span<const LuaArgument> arguments) {
    const auto firstOutput = std::ranges::find_if(arguments, &LuaArgument::isOutput);
    const std::span inputs(arguments.begin(), firstOutput), outputs(firstOutput, arguments.end());
    protect([&] {
        const Replacement running(chunkKey_, chunkKey);
        pushChunk();
        if (!std::ranges::all_of(outputs, &LuaArgument::isOutput))
            error("Intput argument found while expecting output one"_S, true);
        luaL_checkstack(state_, static_cast<int>(arguments.size()) + LUA_MINSTACK, nullptr);
        pushInputs(inputs);
        lua_call(state_, static_cast<int>(inputs.size()), static_cast<int>(outputs.size()));
        readOutputs(outputs);
    });
}

void LuaWrapper::protect(const std::function<void()>& work) {
    struct Call {
        const std::function<void()>& work;
        std::exception_ptr thrown;
    } call{work, nullptr};
    const lua_CFunction runCall = [](lua_State* state) {
        Call& given = *static_cast<Call*>(lua_touserdata(state, 1));
        lua_settop(state, 0);
        try {
            given.work();
        } catch (const BaseException&) {
            given.thrown = std::current_exception();
        } catch (const std::exception&) {
            given.thrown = std::current_exception();
        }
        return 0;
    };

    const Lock lock = scopedLock();
    const platform::PlainLocale numbers;  // Lua reads and writes them by the C library
    if (!lua_checkstack(state_, 2)) error("stack overflow"_S, false);
    lua_pushcfunction(state_, runCall);
    lua_pushlightuserdata(state_, &call);
    if (lua_pcall(state_, 1, 0, 0) != LUA_OK) error(takeMessage(state_), false);
    if (call.thrown) std::rethrow_exception(call.thrown);
}

void LuaWrapper::pushChunk() {
    BaseObject* function = chunkKey_;
    if (cast<BaseString>(chunkKey_)) {
        auto* item = static_cast<CacheItem*>(chunks_->objectForKey(chunkKey_));
        if (item->errorText) error(item->errorText, false);
        function = item->function;
    }
    luaL_checkstack(state_, 1, nullptr);
    lua_rawgetp(state_, LUA_REGISTRYINDEX, function);
}

BaseObject* LuaWrapper::loadChunk(BaseString* key) {
    std::string_view source = key->view();
    BaseString* chunkName = key;
    if (key->hasPrefix("RES:"_S)) {
        BaseString* name = key->stringByRemovingPrefix("RES:"_S);
        BaseBuffer* resource = StoragePaths::bufferFromResources(name);
        if (!resource) return make<CacheItem>(formatted("Cannot find '%S' in resources", name));
        source = scriptIn(resource);
    } else if (key->hasSuffix(".lua"_S)) {
        BaseBuffer* file = BaseFile::contentsAtPath(key);
        if (!file) return make<CacheItem>(formatted("cannot open %S", key));
        source = scriptIn(file);
        chunkName = formatted("@%S", key);
    }
    luaL_checkstack(state_, 1, nullptr);
    if (!compile(state_, source, chunkName)) return make<CacheItem>(takeMessage(state_));
    auto* item = make<CacheItem>(luaObjectAt(-1));
    lua_pop(state_, 1);
    return item;
}

void LuaWrapper::error(BaseString* message, bool withSource) {
    const Lock lock = scopedLock();
    if (withSource && chunkKey_) {
        pushChunk();
        lua_Debug chunk{};
        if (lua_isfunction(state_, -1) && lua_getinfo(state_, ">S", &chunk))
            message = formatted("%s: %s", static_cast<const char*>(chunk.short_src), message);
    }
    throwException<LuaException>(message);
}

// Functions that Lua calls

void LuaWrapper::registerFunction(std::string_view name, Function function) {
    BaseAutoreleaseInstance pool;
    BaseString* fullName = str(name);
    BaseTypedArray<BaseString>* parts = BaseString::matchRegex(fullName, "^(\\w+)\\.(\\w+)$"_S);
    protect([&] {
        BaseObjectUserdata::push(state_, make<BaseObjectWrapper<Function>>(std::move(function)));
        lua_pushlightuserdata(state_, this);
        lua_pushcclosure(state_, callFunctionTrampoline, 2);
        if (!parts) return lua_setglobal(state_, fullName->utf8());

        const char* table = parts->objectAtIndex(1)->utf8();
        if (lua_getglobal(state_, table) != LUA_TTABLE) lua_createtable(state_, 0, 1);
        lua_pushvalue(state_, 1);
        lua_setfield(state_, -2, parts->objectAtIndex(2)->utf8());
        lua_setglobal(state_, table);
    });
}

int LuaWrapper::callFunctionTrampoline(lua_State* state) {
    BaseAutoreleaseInstance pool;
    auto* function = cast<BaseObjectWrapper<Function>>(BaseObjectUserdata::objectAt(state, lua_upvalueindex(1)));
    auto& wrapper = *static_cast<LuaWrapper*>(lua_touserdata(state, lua_upvalueindex(2)));
    if (!function || wrapper.isUncounted()) return luaL_error(state, "the interpreter is closing");  // to a finalizer
    const Replacement coroutine(wrapper.state_, state);

    BaseString* message = nullptr;
    try {
        LuaCallbackContext context(wrapper, state);
        function->value(context);
        return lua_gettop(state) - context.argumentCount;
    } catch (const BaseException& exception) {
        message = toString(exception.info, describe::Lua);
    } catch (const std::exception& exception) {
        message = str(exception.what());
    }
    lua_settop(state, 0);
    lua_pushlstring(state, message->utf8(), message->length());
    return lua_error(state);
}

// Handles

LuaObject* LuaWrapper::luaObjectAt(int index) {
    if (lua_isnoneornil(state_, index)) return nullptr;
    index = lua_absindex(state_, index);
    luaL_checkstack(state_, 3, nullptr);
    lua_rawgetp(state_, LUA_REGISTRYINDEX, this);
    lua_pushvalue(state_, index);
    lua_rawget(state_, -2);
    auto* known = static_cast<LuaObject*>(lua_touserdata(state_, -1));
    lua_pop(state_, 1);

    // One that is dying is still in memory: its destructor waits for our lock.
    LuaObject* handle = known && retainIfAlive(known) ? known : make<LuaObject>(this, lua_type(state_, index));
    if (handle != known) {
        lua_pushvalue(state_, index);
        lua_rawsetp(state_, LUA_REGISTRYINDEX, handle);
        lua_pushvalue(state_, index);
        lua_pushlightuserdata(state_, handle);
        lua_rawset(state_, -3);
    }
    lua_pop(state_, 1);
    return handle;
}

void LuaWrapper::forgetHandle(LuaObject* handle) {
    // Only entries that exist are cleared, which can't fail.
    const Lock lock = scopedLock();
    if (!lua_checkstack(mainState_, 3)) return;
    const int top = lua_gettop(mainState_);
    lua_rawgetp(mainState_, LUA_REGISTRYINDEX, this);
    if (lua_rawgetp(mainState_, LUA_REGISTRYINDEX, handle) != LUA_TNIL) {
        lua_pushnil(mainState_);
        lua_rawsetp(mainState_, LUA_REGISTRYINDEX, handle);
        lua_pushvalue(mainState_, -1);
        lua_rawget(mainState_, top + 1);
        if (lua_touserdata(mainState_, -1) == handle) {
            lua_pop(mainState_, 1);
            lua_pushnil(mainState_);
            lua_rawset(mainState_, top + 1);
        }
    }
    lua_settop(mainState_, top);
}

BaseString* LuaWrapper::describeHandle(LuaObject* handle) {
    BaseString* text = nullptr;
    try {
        protect([&] {
            pushObject(handle);
            text = str(luaL_tolstring(state_, -1, nullptr));
        });
    } catch (const LuaException&) {  // of the value's own __tostring
        text = str(handle->typeName());
    }
    return formatted("LuaObject:%s", text);
}

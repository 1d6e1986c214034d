#pragma once

#include <functional>
#include <span>

#include "core/containers/BaseCache.h"
#include "core/threads/BaseLockableCollection.h"
#include "corelua/LuaArgument.h"
#include "corelua/LuaCallbackContext.h"
#include "corelua/LuaException.h"
#include "corelua/LuaObject.h"

/// One Lua interpreter, and the only way in which the engine runs Lua:
///
///     double sum = 0;
///     LuaWrapper::execute(lua, "local a, b = ...; return a + b"_S, {1, 2.5, &sum});
///
/// For any thread: they take turns. Nothing that goes wrong in Lua gets further than a `LuaException`.
class LuaWrapper final : public Object<"LuaWrapper">, public BaseLockableCollection {
public:
    using Function = std::function<void(LuaCallbackContext&)>;

    /// With the libraries come `lfs`, `Assert`, and a `require` that finds modules among the resources.
    explicit LuaWrapper(bool withLibraries);
    ~LuaWrapper() override;

    /// Runs a chunk with the inputs among the arguments, and writes its results to the outputs that follow them.
    ///
    /// The key is the `LuaObject` of a function, "RES:" and the name of a resource, a path that ends in ".lua", or else
    /// the source itself. False for a null wrapper, and after an error, which is logged; the outputs before a result
    /// of the wrong type have been written then.
    static bool execute(LuaWrapper* wrapper, BaseImmutableObject* chunkKey,
                        std::initializer_list<LuaArgument> arguments = {});
    /// While this is on, `execute` throws its errors in place of logging them.
    void setRethrows(bool rethrows) { rethrows_ = rethrows; }

    /// Makes the function a global, or for a name like "a.b" a field of one. It may call `execute` in turn.
    void registerFunction(std::string_view name, Function function);

    /// Throws a `LuaException`, which may begin with the name of the innermost chunk that runs.
    [[noreturn]] void error(BaseString* message, bool withSource);

private:
    class CacheItem;
    friend class LuaCallbackContext;
    friend class LuaObject;

    /// Runs work that uses Lua's stack, on an empty one and under the lock. Lua's errors come out as `LuaException`.
    void protect(const std::function<void()>& work);
    void run(BaseImmutableObject* chunkKey, std::span<const LuaArgument> arguments);
    void openLibraries();
    BaseObject* loadChunk(BaseString* key);
    void pushChunk();
    static int resourceSearcher(lua_State* state);
    static int callFunctionTrampoline(lua_State* state);

    // From the engine to Lua, and back; all inside `protect`.

    void pushInputs(std::span<const LuaArgument> inputs);
    void pushObject(BaseObject* object, int depth = 0);
    void readOutputs(std::span<const LuaArgument> outputs);
    void readOutput(int index, const LuaArgument& output);
    [[noreturn]] void outputTypeError(int output, const char* expected, int index);
    /// Nil is the null object. A table whose keys are 1 to n is an array, any other a dictionary. What has no class of
    /// its own, such as a function, is a `LuaObject`.
    BaseObject* toObject(int index, int depth = 0);
    BaseString* toStringObject(int index);  ///< null for what is neither string nor number
    BaseNumber* toNumberObject(int index);  ///< null for what is neither boolean nor number
    BaseDictionary* toDictionary(int index, int depth);
    template <class Items, class Convert>
    Items* readArray(int output, Convert convert);
    void enterNesting(int depth);

    // Handles. Lua's registry has the value of each handle under the handle's address and, under this wrapper's
    // address, a table from values to their handles.

    LuaObject* luaObjectAt(int index);
    void forgetHandle(LuaObject* handle);
    BaseString* describeHandle(LuaObject* handle);

    lua_State* const mainState_;
    lua_State* state_;  ///< of the coroutine whose call we are in, else the main one
    const Retained<BaseCache> chunks_;
    BaseImmutableObject* chunkKey_ = nullptr;  ///< of the innermost chunk that runs
    std::atomic<bool> rethrows_ = false;
};

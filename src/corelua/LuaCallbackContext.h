#pragma once

#include "core/text/BaseString.h"

class LuaWrapper;
struct lua_State;

/// The arguments of a function that Lua has called, counted from 0, and the way to give it results.
///
/// Valid during that call. What these functions throw becomes an error in the calling chunk.
class LuaCallbackContext {
public:
    LuaCallbackContext(LuaWrapper& wrapper, lua_State* state);

    /// Where the argument lies on Lua's stack; for one that wasn't given, a place without a value.
    int stackIndex(int argument) const;
    /// See `LuaWrapper::toObject`.
    BaseObject* toObject(int argument) const;
    /// The fallback for nil and for an argument that wasn't given. Throws for what is neither string nor number.
    BaseString* optString(int argument, BaseString* fallback) const;
    /// Throws when `converted`, which was made of the argument, is null.
    void checkArgument(const void* converted, int argument, const char* expectedTypeName) const;
    /// Null is nil.
    void pushResult(BaseObject* object);

    LuaWrapper& wrapper;
    lua_State* const state;
    const int argumentCount;
};

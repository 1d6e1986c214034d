#pragma once

class BaseObject;
struct lua_State;

/// An object as a Lua value that can only be passed around and printed. It keeps the object until Lua collects it.
struct BaseObjectUserdata {
    /// Call it once for each state, before the other functions.
    static void registerMetatable(lua_State* state);
    static void push(lua_State* state, BaseObject* object);
    /// Kept alive by the current pool; null for any other value.
    static BaseObject* objectAt(lua_State* state, int index);

    BaseObject* object;
};

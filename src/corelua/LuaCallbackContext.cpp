#include "corelua/LuaCallbackContext.h"

#include <lua.hpp>
#include <stdexcept>

#include "core/text/Format.h"
#include "corelua/LuaWrapper.h"

LuaCallbackContext::LuaCallbackContext(LuaWrapper& wrapper, lua_State* state)
    : wrapper(wrapper), state(state), argumentCount(lua_gettop(state)) {}

int LuaCallbackContext::stackIndex(int argument) const {
    if (argument >= 0 && argument < argumentCount) return argument + 1;
    luaL_checkstack(state, 1, nullptr);
    return lua_gettop(state) + 1;
}

BaseObject* LuaCallbackContext::toObject(int argument) const { return wrapper.toObject(stackIndex(argument)); }

BaseString* LuaCallbackContext::optString(int argument, BaseString* fallback) const {
    const int index = stackIndex(argument);
    if (lua_isnoneornil(state, index)) return fallback;
    BaseString* text = wrapper.toStringObject(index);
    checkArgument(text, argument, "string");
    return text;
}

void LuaCallbackContext::checkArgument(const void* converted, int argument, const char* expectedTypeName) const {
    if (converted) return;
    const char* actual = luaL_typename(state, stackIndex(argument));
    throw std::invalid_argument(
        formatted("bad argument #%d: %s expected, got %s", argument + 1, expectedTypeName, actual)->utf8());
}

void LuaCallbackContext::pushResult(BaseObject* object) { wrapper.pushObject(object); }

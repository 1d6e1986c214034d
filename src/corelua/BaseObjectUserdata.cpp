#include "corelua/BaseObjectUserdata.h"

#include <lua.hpp>

#include "core/objects/BaseAutoreleaseInstance.h"

namespace {

constexpr const char* metatableName = "BaseObject*";

BaseObject*& ownObject(lua_State* state) {
    return static_cast<BaseObjectUserdata*>(luaL_checkudata(state, 1, metatableName))->object;
}

int collect(lua_State* state) {
    release(std::exchange(ownObject(state), nullptr));
    return 0;
}

int toText(lua_State* state) {
    if (BaseObject* object = ownObject(state))
        lua_pushfstring(state, "Object of class %s at %p", object->getClass().text, static_cast<void*>(object));
    else
        lua_pushliteral(state, "NULL BaseObject*");
    return 1;
}

}  // namespace

void BaseObjectUserdata::registerMetatable(lua_State* state) {
    const luaL_Reg functions[] = {{"__gc", collect}, {"__tostring", toText}, {nullptr, nullptr}};
    luaL_newmetatable(state, metatableName);
    luaL_setfuncs(state, functions, 0);
    lua_pop(state, 1);
}

void BaseObjectUserdata::push(lua_State* state, BaseObject* object) {
    auto* userdata = new (lua_newuserdata(state, sizeof(BaseObjectUserdata))) BaseObjectUserdata{nullptr};
    luaL_setmetatable(state, metatableName);
    userdata->object = retain(object);
}

BaseObject* BaseObjectUserdata::objectAt(lua_State* state, int index) {
    auto* userdata = static_cast<BaseObjectUserdata*>(luaL_testudata(state, index, metatableName));
    return userdata ? BaseObject::retainAutorelease(userdata->object) : nullptr;
}

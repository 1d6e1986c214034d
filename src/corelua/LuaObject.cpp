#include "corelua/LuaObject.h"

#include <lua.hpp>

#include "corelua/LuaWrapper.h"

LuaObject::LuaObject(LuaWrapper* wrapper, int type) : wrapper_(wrapper), type_(type) { markWeaklyKnown(); }

LuaObject::~LuaObject() {
    BaseAutoreleaseInstance pool;
    if (LuaWrapper* wrapper = wrapper_.get()) wrapper->forgetHandle(this);
}

bool LuaObject::isTable() const { return type_ == LUA_TTABLE; }

const char* LuaObject::typeName() const { return lua_typename(nullptr, type_); }

BaseString* LuaObject::description(uint32_t) {
    LuaWrapper* wrapper = wrapper_.get();
    return wrapper ? wrapper->describeHandle(this) : "Orphan LuaObject"_S;
}

uint32_t LuaObject::computeHash() {
    return static_cast<uint32_t>(uint64_t{reinterpret_cast<uintptr_t>(this)} * 0x9e3779b1 >> 32);
}

#pragma once

#include "core/objects/WeakRefObject.h"

class LuaWrapper;

/// Keeps a Lua value, such as a table or a function, beyond the call that gave it. A value has one handle at a time.
///
/// Made by its wrapper, which it may outlive; any thread may hold and drop it.
class LuaObject final : public Object<"LuaObject", BaseImmutableObject> {
public:
    LuaObject(LuaWrapper* wrapper, int type);
    ~LuaObject() override;

    bool isTable() const;
    /// As Lua's `type` tells it.
    const char* typeName() const;

    BaseString* description(uint32_t flags) override;
    uint32_t computeHash() override;

private:
    const Weak<LuaWrapper> wrapper_;
    const int type_;
};

// How values cross between the engine and Lua.

#include <lua.hpp>
#include <optional>

#include "core/objects/BaseNull.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseNumber.h"
#include "corelua/BaseObjectUserdata.h"
#include "corelua/LuaWrapper.h"

namespace {

// The outermost value has depth 0, so 200 levels may lie inside it, and the next one is an error.
// Without a limit, a table that contains itself would recurse until the C++ stack ran out.
constexpr int deepestNesting = 200;

// Keeps the kind of the number. A Bool must not go over as an integer, since Lua takes 0 for true.
void pushNumber(lua_State* state, const BaseNumberValue& number) {
    if (number.isFloating())
        lua_pushnumber(state, number.real);
    else if (number.type == BaseNumberValue::Bool)
        lua_pushboolean(state, number.boolValue());
    else
        lua_pushinteger(state, number.integer);
}

/// n when the table's keys are 1 to n, in whatever order Lua keeps them.
std::optional<lua_Integer> arrayLength(lua_State* state, int table) {
    // Keys are distinct, so if none is below 1, the highest equals the count exactly when they are
    // 1 to n. Keys 1, 2 and 4 give a count of 3 and a highest of 4, hence no array; an empty table
    // gives 0 and 0, hence an array of length 0.
    lua_Integer count = 0, highest = 0;
    // The loop pushes onto the stack, so `table` must be an absolute index.
    for (lua_pushnil(state); lua_next(state, table); ++count) {
        // Drops the value but leaves the key, from which `lua_next` finds the following one.
        lua_pop(state, 1);
        // Looks at the key without converting it, because a key changed in place would confuse
        // `lua_next`. The string "1" and the number 1.5 both count as 0 here and end the search.
        const lua_Integer key = lua_isinteger(state, -1) ? lua_tointeger(state, -1) : 0;
        if (key < 1) {
            // `lua_next` pops the last key itself at the end of a table; a loop left early has to
            // do it.
            lua_pop(state, 1);
            return std::nullopt;
        }
        highest = std::max(highest, key);
    }
    return highest == count ? std::optional(count) : std::nullopt;
}

/// `convert` makes an item of the value on top of the stack.
template <class Items, class Convert>
Items* arrayFrom(lua_State* state, int table, lua_Integer length, Convert convert) {
    auto* items = make<Items>(static_cast<uint32_t>(length));
    for (lua_Integer i = 1; i <= length; ++i) {
        // Asking by position gives the items in order, which `lua_next` does not promise, and the
        // raw access runs no metamethod.
        lua_rawgeti(state, table, i);
        items->addObject(convert());
        lua_pop(state, 1);
    }
    return items;
}

// The type of the value decides how many bytes are overwritten, so it must be exactly that of the
// caller's variable. An object goes out as a bare pointer, without being retained here.
template <class T>
void write(const LuaArgument& output, T value) {
    std::memcpy(output.variable, &value, sizeof value);
}

}  // namespace

// Has to come before a level pushes anything. Lua guarantees a C function just 20 free slots, and
// a nested table keeps its key and value on the stack while its contents are converted.
void LuaWrapper::enterNesting(int depth) {
    if (depth > deepestNesting) error("Tables are nested too deeply, or contain themselves"_S, true);
    luaL_checkstack(state_, 4, nullptr);
}

// To Lua

void LuaWrapper::pushInputs(std::span<const LuaArgument> inputs) {
    // An argument's position among the inputs is its position in the chunk's `...`. A null object
    // marked as userdata falls through to `pushObject` and becomes nil, so later arguments do not
    // shift.
    for (const LuaArgument& input : inputs) {
        if (input.code == LuaTypeCode::Bool)
            lua_pushboolean(state_, input.integer != 0);
        else if (input.code == LuaTypeCode::Integer)
            lua_pushinteger(state_, input.integer);
        else if (input.code == LuaTypeCode::Double)
            lua_pushnumber(state_, input.real);
        else if (input.code == LuaTypeCode::Text)
            lua_pushstring(state_, input.text);
        else if (input.code == LuaTypeCode::Userdata && input.object)
            BaseObjectUserdata::push(state_, input.object);
        else
            pushObject(input.object);
    }
}

// Leaves one value on the stack, whatever the object. Arrays and dictionaries are copied into new
// tables, so changes that Lua makes to them do not reach the engine's object.
void LuaWrapper::pushObject(BaseObject* object, int depth) {
    enterNesting(depth);
    if (!object || cast<BaseNull>(object)) {
        lua_pushnil(state_);
    } else if (auto* string = cast<BaseString>(object)) {
        lua_pushlstring(state_, string->utf8(), string->length());
    } else if (auto* number = cast<BaseNumber>(object)) {
        pushNumber(state_, number->value());
    } else if (auto* buffer = cast<BaseBuffer>(object)) {
        lua_pushlstring(state_, buffer->view().data(), buffer->length());
    } else if (auto* array = cast<BaseArray>(object)) {
        lua_createtable(state_, static_cast<int>(array->count()), 0);
        // The position advances for null items too, which keeps the others in place but leaves a
        // hole. An array of "a", null and "b" gets the keys 1 and 3, and `toObject` would turn
        // that table into a dictionary.
        lua_Integer position = 0;
        for (BaseObject* item : *array) {
            pushObject(item, depth + 1);
            lua_rawseti(state_, -2, ++position);
        }
    } else if (auto* dictionary = cast<BaseDictionary>(object)) {
        lua_createtable(state_, 0, static_cast<int>(dictionary->count()));
        for (const auto& [key, value] : *dictionary) {
            // `lua_rawset` takes the key from below the value and pops both, so the key goes
            // first. A null value leaves no entry, and a null key is an error in Lua.
            pushObject(key, depth + 1);
            pushObject(value, depth + 1);
            lua_rawset(state_, -3);
        }
    } else if (auto* date = cast<BaseDate>(object)) {
        // Lua sees a plain number, so `toObject` gives back a `BaseNumber`; it takes an `OutDate`
        // output to get a date again.
        lua_pushnumber(state_, date->seconds());
    } else if (auto* handle = cast<LuaObject>(object)) {
        lua_rawgetp(state_, LUA_REGISTRYINDEX, handle);
    } else {
        BaseObjectUserdata::push(state_, object);
    }
}

// From Lua

BaseObject* LuaWrapper::toObject(int index, int depth) {
    enterNesting(depth);
    // A relative index such as -1 would mean another value as soon as something is pushed below.
    index = lua_absindex(state_, index);
    switch (lua_type(state_, index)) {
        case LUA_TNONE:
        case LUA_TNIL:
            return BaseNull::sharedInstance();
        case LUA_TBOOLEAN:
        case LUA_TNUMBER:
            return toNumberObject(index);
        case LUA_TSTRING:
            return toStringObject(index);
        case LUA_TTABLE:
            // An empty table passes as an array, so an empty dictionary that went to Lua comes
            // back from here as an empty array.
            if (const auto length = arrayLength(state_, index))
                return arrayFrom<BaseArray>(state_, index, *length, [&] { return toObject(-1, depth + 1); });
            return toDictionary(index, depth);
        default:
            // An object that went over as userdata comes back as itself. Other values that reach
            // this case, such as functions and coroutines, get a handle.
            if (BaseObject* object = BaseObjectUserdata::objectAt(state_, index)) return object;
            return luaObjectAt(index);
    }
}

// `lua_tolstring` turns a number into a string in place, on the stack. That would break a running
// `lua_next` if it hit the key, which is why `toObject` calls this for real strings alone.
BaseString* LuaWrapper::toStringObject(int index) {
    std::size_t length = 0;
    const char* bytes = lua_tolstring(state_, index, &length);
    return bytes ? str({bytes, length}) : nullptr;
}

BaseNumber* LuaWrapper::toNumberObject(int index) {
    if (lua_isboolean(state_, index)) return BaseNumber::numberWithBool(lua_toboolean(state_, index));
    // Integers are tested first, so 3 stays an integer and 3.0 becomes a double. The type check
    // below refuses a string like "3", which `lua_tonumber` would convert.
    if (lua_isinteger(state_, index)) return BaseNumber::numberWithInteger(lua_tointeger(state_, index));
    return lua_type(state_, index) == LUA_TNUMBER ? BaseNumber::numberWithDouble(lua_tonumber(state_, index)) : nullptr;
}

BaseDictionary* LuaWrapper::toDictionary(int index, int depth) {
    auto* dictionary = make<BaseDictionary>();
    for (lua_pushnil(state_); lua_next(state_, index); lua_pop(state_, 1)) {
        // A key such as a table can't be a dictionary's; its handle can.
        auto* key = lua_istable(state_, -2) ? nullptr : cast<BaseImmutableObject>(toObject(-2, depth + 1));
        // The handle stands for the table itself, so `pushObject` later gives Lua the same key and
        // not a copy. Keys whose object is not immutable are handled alike.
        dictionary->setObjectForKey(toObject(-1, depth + 1), key ? key : luaObjectAt(-2));
    }
    return dictionary;
}

void LuaWrapper::readOutputs(std::span<const LuaArgument> outputs) {
    // The results must be all that is on the stack; then result n lies at index n. Too many are
    // refused as well as too few.
    const int expected = static_cast<int>(outputs.size()), given = lua_gettop(state_);
    if (given != expected)
        error(formatted("Wrong number of output arguments: expected %d, given %d", expected, given), true);
    int index = 0;
    for (const LuaArgument& output : outputs) readOutput(++index, output);
}

// `convert` finds each item at index -1, as a copy of the table's slot, so a number that becomes a
// string there does not change the table. Holes are refused like other keys: 1 and 3 without 2 is
// an error.
template <class Items, class Convert>
Items* LuaWrapper::readArray(int output, Convert convert) {
    if (!lua_istable(state_, output)) outputTypeError(output, "table", output);
    const auto length = arrayLength(state_, output);
    if (!length) error("Non numeric key found in table, expected an array"_S, true);
    return arrayFrom<Items>(state_, output, *length, convert);
}

void LuaWrapper::readOutput(int index, const LuaArgument& output) {
    // `index` names the output in the message, while `place` is where the offending value lies. A
    // table among the strings of output 3 reads "Output #3: string expected, got table".
    const auto expect = [&](auto* converted, const char* type, int place) {
        if (!converted) outputTypeError(index, type, place);
        return converted;
    };
    // The flag is needed because 0 is also a proper result. These conversions accept the string
    // "3", and for integers 2.0 but not 2.5; booleans fail.
    const auto number = [&](auto read) {
        int isNumber = 0;
        const auto value = read(state_, index, &isNumber);
        if (!isNumber) outputTypeError(index, "number", index);
        return value;
    };
    const auto stringAt = [&](int place) { return expect(toStringObject(place), "string", place); };
    const auto numberAt = [&](int place) { return expect(toNumberObject(place), "number", place); };

    switch (output.code) {
        case LuaTypeCode::OutBool:
            // Follows Lua's notion of truth and accepts any value: nil and false give false, 0 and
            // "" give true.
            return write(output, lua_toboolean(state_, index) != 0);
        case LuaTypeCode::OutInt8:
            // The cast sets the width that `write` copies and keeps the low bits, so 300 arrives
            // as 44.
            return write(output, static_cast<int8_t>(number(lua_tointegerx)));
        case LuaTypeCode::OutInt16:
            return write(output, static_cast<int16_t>(number(lua_tointegerx)));
        case LuaTypeCode::OutInt32:
            return write(output, static_cast<int32_t>(number(lua_tointegerx)));
        case LuaTypeCode::OutInt64:
            return write(output, static_cast<int64_t>(number(lua_tointegerx)));
        case LuaTypeCode::OutFloat:
            return write(output, static_cast<float>(number(lua_tonumberx)));
        case LuaTypeCode::OutDouble:
            return write(output, number(lua_tonumberx));
        case LuaTypeCode::OutString:
            return write(output, stringAt(index));
        case LuaTypeCode::OutNumber:
            return write(output, numberAt(index));
        case LuaTypeCode::OutBuffer: {
            // Unlike `OutString`, this raises no type error for a value that is neither string nor
            // number.
            BaseString* text = orEmpty(toStringObject(index));
            return write(output, BaseBuffer::bufferWithBytes(text->utf8(), text->length()));
        }
        case LuaTypeCode::OutDate:
            return write(output, make<BaseDate>(number(lua_tonumberx)));
        case LuaTypeCode::OutArray:
            // Items start at depth 1, since the output table itself is level 0.
            return write(output, readArray<BaseArray>(index, [&] { return toObject(-1, 1); }));
        case LuaTypeCode::OutStrings:
            return write(output, readArray<BaseTypedArray<BaseString>>(index, [&] { return stringAt(-1); }));
        case LuaTypeCode::OutNumbers:
            return write(output, readArray<BaseTypedArray<BaseNumber>>(index, [&] { return numberAt(-1); }));
        case LuaTypeCode::OutDictionary:
            if (!lua_istable(state_, index)) outputTypeError(index, "table", index);
            // Skips the array test of `toObject`, so an empty table stays a dictionary and {10,
            // 20} gets the keys 1 and 2.
            return write(output, toDictionary(index, 0));
        case LuaTypeCode::OutHandle:
            return write(output, luaObjectAt(index));
        case LuaTypeCode::OutUserdata:
            return write(output, expect(BaseObjectUserdata::objectAt(state_, index), "BaseObject*", index));
        default:
            return write(output, toObject(index));
    }
}

void LuaWrapper::outputTypeError(int output, const char* expected, int index) {
    error(formatted("Output #%d: %s expected, got %s", output, expected, luaL_typename(state_, index)), true);
}

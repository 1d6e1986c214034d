#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>

class BaseArray;
class BaseBuffer;
class BaseDate;
class BaseDictionary;
class BaseNumber;
class BaseObject;
class BaseString;
class LuaObject;
template <class T>
class BaseTypedArray;

/// What kind of value goes into a chunk, or is expected from it.
enum class LuaTypeCode : uint8_t {
    Bool = 1,
    Integer = 6,
    Double = 8,
    Text = 9,
    Object = 17,    ///< as the Lua value that its class stands for, else as userdata
    Userdata = 18,  ///< as userdata, whatever its class

    OutBool = 22,
    OutInt8 = 23,
    OutInt16 = 26,
    OutInt32 = 28,
    OutInt64 = 32,
    OutFloat = 34,
    OutDouble = 35,
    OutString = 36,
    OutNumber = 37,
    OutBuffer = 38,
    OutDate = 39,
    OutObject = 40,
    OutArray = 41,
    OutStrings = 42,
    OutNumbers = 43,
    OutDictionary = 44,
    OutHandle = 45,
    OutUserdata = 46,
};

/// One input of a chunk, or the address of a variable for one of its results. Its C++ type chooses the conversion.
struct LuaArgument {
    LuaArgument(bool value) : code(LuaTypeCode::Bool), integer(value) {}
    template <std::integral T>
    LuaArgument(T value) : code(LuaTypeCode::Integer), integer(static_cast<int64_t>(value)) {}
    LuaArgument(double value) : code(LuaTypeCode::Double), real(value) {}
    LuaArgument(const char* value) : code(LuaTypeCode::Text), text(value) {}
    LuaArgument(BaseObject* value) : code(LuaTypeCode::Object), object(value) {}  ///< null is nil
    LuaArgument(std::nullptr_t) : code(LuaTypeCode::Object), object(nullptr) {}
    static LuaArgument userdata(BaseObject* value) { return {LuaTypeCode::Userdata, value}; }

    // Objects that are written live until the current pool drains.

    LuaArgument(bool* result) : LuaArgument(LuaTypeCode::OutBool, result) {}
    template <std::integral T>
    requires(!std::is_const_v<T> && !std::is_same_v<T, char>) LuaArgument(T* result)
        : LuaArgument(integerCode(sizeof(T)), result) {}
    LuaArgument(float* result) : LuaArgument(LuaTypeCode::OutFloat, result) {}
    LuaArgument(double* result) : LuaArgument(LuaTypeCode::OutDouble, result) {}
    LuaArgument(BaseString** result) : LuaArgument(LuaTypeCode::OutString, result) {}
    LuaArgument(BaseNumber** result) : LuaArgument(LuaTypeCode::OutNumber, result) {}
    /// Empty for what is neither string nor number.
    LuaArgument(BaseBuffer** result) : LuaArgument(LuaTypeCode::OutBuffer, result) {}
    LuaArgument(BaseDate** result) : LuaArgument(LuaTypeCode::OutDate, result) {}
    /// See `LuaWrapper::toObject`.
    LuaArgument(BaseObject** result) : LuaArgument(LuaTypeCode::OutObject, result) {}
    LuaArgument(BaseArray** result) : LuaArgument(LuaTypeCode::OutArray, result) {}
    LuaArgument(BaseTypedArray<BaseString>** result) : LuaArgument(LuaTypeCode::OutStrings, result) {}
    LuaArgument(BaseTypedArray<BaseNumber>** result) : LuaArgument(LuaTypeCode::OutNumbers, result) {}
    LuaArgument(BaseDictionary** result) : LuaArgument(LuaTypeCode::OutDictionary, result) {}
    /// Null for nil.
    LuaArgument(LuaObject** result) : LuaArgument(LuaTypeCode::OutHandle, result) {}
    /// Takes nothing but an object that went in as userdata.
    static LuaArgument userdata(BaseObject** result) { return {LuaTypeCode::OutUserdata, result}; }

    bool isOutput() const { return code >= LuaTypeCode::OutBool; }

    LuaTypeCode code;
    union {
        int64_t integer;
        double real;
        const char* text;
        BaseObject* object;
        void* variable;
    };

private:
    LuaArgument(LuaTypeCode type, BaseObject* value) : code(type), object(value) {}
    LuaArgument(LuaTypeCode type, void* result) : code(type), variable(result) {}

    static constexpr LuaTypeCode integerCode(std::size_t bytes) {
        if (bytes == 1) return LuaTypeCode::OutInt8;
        if (bytes == 2) return LuaTypeCode::OutInt16;
        return bytes == 4 ? LuaTypeCode::OutInt32 : LuaTypeCode::OutInt64;
    }
};

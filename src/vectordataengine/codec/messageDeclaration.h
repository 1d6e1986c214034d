#pragma once

#include "core/containers/BaseArray.h"
#include "core/values/DynamicArray.h"
#include "vectordataengine/codec/ProtobufMessage.h"

/// How enumerations and message classes are written, so that names, members and schema come from one table:
///
///     PROTOBUF_ENUM(Geo, Surface, Unknown, Rock, Ice=4);
///
///     struct Summit final : Message<Summit, "Geo.Summit"> {
///         PROTOBUF_FIELDS((name, string, 1)(height, float_m, 2)(surface, Surface, 3)(huts, Repeated<Hut>, 4));
///     };
///
/// The members are:
///  - numbers and enumerations: themselves, 0 at first;
///  - `string`, `bytes` and messages: a `Retained` of `BaseString`, `BaseBuffer` or the class, null when absent;
///  - repeated objects: a `Retained` of a `BaseTypedArray`, null when absent: walk it with `ItemsOf`;
///  - repeated numbers: a `Retained` of a `DynamicArray` of signed integers of their width, which holds floating
///    values as their bits; null when absent: read it with `valuesOf`.
namespace protobuf {

struct EnumerationDeclaration {
    const char* name;
    const char* text;  ///< as `SmartEnumBase` reads it
};

/// The words of a table, for `using namespace` in the namespace of a family.
namespace vocabulary {

/// Base of a message class.
template <class Self, FixedText Name>
class Message : public Object<Name, ProtobufMessage> {
public:
    static ProtobufMessage* factory() { return make<Self>(); }
    static BaseArray* arrayFactory() { return make<BaseTypedArray<Self>>(); }
    static bool isInstance(BaseObject* object) { return object->getClass() == literal<Name>; }
};

template <FixedText Name, class Value>
struct Type;
template <class Element>
struct Repeated;

using int32 = Type<"int32", int32_t>;
using int64 = Type<"int64", int64_t>;
using uint32 = Type<"uint32", uint32_t>;
using uint64 = Type<"uint64", uint64_t>;
using sint32 = Type<"sint32", int32_t>;
using sint64 = Type<"sint64", int64_t>;
using fixed32 = Type<"fixed32", uint32_t>;
using fixed64 = Type<"fixed64", uint64_t>;
using sfixed32 = Type<"sfixed32", int32_t>;
using sfixed64 = Type<"sfixed64", int64_t>;
using uint8 = Type<"uint8", uint8_t>;
using sint8 = Type<"sint8", int8_t>;
using uint16 = Type<"uint16", uint16_t>;
using sint16 = Type<"sint16", int16_t>;
using float_m = Type<"float_m", float>;
using float_deg = Type<"float_deg", float>;
using float_Hz = Type<"float_Hz", float>;
using string = Type<"string", BaseString>;
using bytes = Type<"bytes", BaseBuffer>;

}  // namespace vocabulary

/// The members for one value and for many.
template <class Value, bool isObject = std::is_class_v<Value>>
struct Storage {
    using Member = Retained<Value>;
    using Array = BaseTypedArray<Value>;
    static constexpr bool repeated = false;
};
template <class Value>
struct Storage<Value, false> {
    using Member = Value;
    using Array = DynamicArray<std::conditional_t<
        sizeof(Value) == 1, signed char,
        std::conditional_t<sizeof(Value) == 2, short, std::conditional_t<sizeof(Value) == 4, int, long long>>>>;
    static constexpr bool repeated = false;
};

/// What a type of a table means for member and schema. Unless it is one of those below: an enumeration or a message.
template <class T>
struct TypeTraits : Storage<T> {
    static constexpr const char* prefix = std::is_enum_v<T> ? "enum." : "msg.";
    static constexpr const char* name() {
        if constexpr (std::is_enum_v<T>)
            return declarationOf(T()).name;
        else
            return T::className;
    }
};
template <FixedText Name, class Value>
struct TypeTraits<vocabulary::Type<Name, Value>> : Storage<Value> {
    static constexpr const char* prefix = "";
    static constexpr const char* name() { return Name.text; }
};
template <>
struct TypeTraits<bool> : TypeTraits<vocabulary::Type<"bool", bool>> {};
template <>
struct TypeTraits<float> : TypeTraits<vocabulary::Type<"float", float>> {};
template <>
struct TypeTraits<double> : TypeTraits<vocabulary::Type<"double", double>> {};
template <class Element>
struct TypeTraits<vocabulary::Repeated<Element>> : TypeTraits<Element> {
    using Member = Retained<typename TypeTraits<Element>::Array>;
    static constexpr bool repeated = true;
};

template <class T>
DeclaredField declaredField(const char* name, uint32_t number, const typename TypeTraits<T>::Member& member) {
    return {name,    TypeTraits<T>::prefix, TypeTraits<T>::name(), number, TypeTraits<T>::repeated,
            &member, sizeof member};
}

}  // namespace protobuf

/// The elements of a repeated number; none where the field is absent.
template <class T>
std::span<T> valuesOf(const Retained<DynamicArray<T>>& field) {
    return field ? field->values() : std::span<T>();
}

#define PROTOBUF_ENUM(family, name, ...)                             \
    enum class name : int32_t;                                       \
    constexpr protobuf::EnumerationDeclaration declarationOf(name) { \
        return {#family "." #name, #__VA_ARGS__ ",S32"};             \
    }                                                                \
    enum class name : int32_t { __VA_ARGS__ }

#define PROTOBUF_FIELDS(rows)                                              \
    PROTOBUF_WALK(PROTOBUF_MEMBER_ODD rows)                                \
    std::vector<protobuf::DeclaredField> declaredFields() const override { \
        return {PROTOBUF_WALK(PROTOBUF_ROW_ODD rows)};                     \
    }                                                                      \
    static_assert(true)

// A macro can't call itself, so two take the rows in turn. The name that is left over at the end becomes an empty one.
// clang-format off
#define PROTOBUF_WALK(...) PROTOBUF_END_WALK(__VA_ARGS__)
#define PROTOBUF_END_WALK(...) __VA_ARGS__##_END
#define PROTOBUF_MEMBER_ODD(name, type, number) protobuf::TypeTraits<type>::Member name = {}; PROTOBUF_MEMBER_EVEN
#define PROTOBUF_MEMBER_EVEN(name, type, number) protobuf::TypeTraits<type>::Member name = {}; PROTOBUF_MEMBER_ODD
#define PROTOBUF_ROW_ODD(name, type, number) protobuf::declaredField<type>(#name, number, name), PROTOBUF_ROW_EVEN
#define PROTOBUF_ROW_EVEN(name, type, number) protobuf::declaredField<type>(#name, number, name), PROTOBUF_ROW_ODD
#define PROTOBUF_MEMBER_ODD_END
#define PROTOBUF_MEMBER_EVEN_END
#define PROTOBUF_ROW_ODD_END
#define PROTOBUF_ROW_EVEN_END
// clang-format on

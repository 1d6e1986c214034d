#pragma once

#include <atomic>
#include <map>
#include <vector>

#include "core/text/BaseString.h"
#include "vectordataengine/codec/wireFormat.h"

class ProtobufMessage;

namespace protobuf {

/// The types that a schema can name. The last four are varints on the wire, kept in one or two bytes.
enum class FieldType : uint8_t {
    Int32,
    Int64,
    UInt32,
    UInt64,
    SInt32,
    SInt64,
    Bool,
    Enum,
    Fixed64,
    SFixed64,
    Double,
    String,
    Bytes,
    Message,
    Fixed32,
    SFixed32,
    Float,
    UInt8,
    SInt8,
    UInt16,
    SInt16,
};

struct StructDefinition;

/// One row of a schema, and where its value lies in an instance.
struct FieldDefinition {
    Retained<BaseString> name;
    Retained<BaseString> typeName;  ///< of the enumeration or the nested class; null for other types
    uint16_t offset = 0;
    FieldType type = FieldType::Int32;
    uint8_t size = 0;  ///< bytes; of one element where the field is repeated
    WireType wireType = WireType::Varint;
    SignMode signMode = SignMode::Plain;
    bool repeated = false;
    bool byReference = false;  ///< the instance holds an object, not the value
    uint8_t unitKind = 0;

    /// The class of a message field. Throws "Unknown message name" while that is not registered.
    const StructDefinition& nested() const {
        const StructDefinition* known = resolved.load(std::memory_order_acquire);
        return known ? *known : resolveNested();
    }

private:
    const StructDefinition& resolveNested() const;

    mutable std::atomic<const StructDefinition*> resolved = nullptr;
};

/// What the codec knows of one message class, read from its schema text.
///
/// Belongs to the engine, which keeps it for ever and never changes it: any thread may read it.
struct StructDefinition {
    /// Both make an empty object that lives until the current pool drains.
    using Factory = ProtobufMessage* (*)();
    using ArrayFactory = BaseArray* (*)();

    /// Bytes of an instance before its first field.
    static constexpr uint32_t baseSize = 32;

    Retained<BaseString> name;
    uint32_t size = baseSize;  ///< of an instance
    Factory factory = nullptr;
    ArrayFactory arrayFactory = nullptr;
    std::map<uint32_t, FieldDefinition> fields;  ///< by number

    /// Null for a number that is no field of the class.
    const FieldDefinition* fieldWithNumber(uint32_t number) const {
        return number < fieldsByLowNumber.size() ? fieldsByLowNumber[number] : fieldWithHighNumber(number);
    }
    /// The entry of `fields`, or null.
    const std::pair<const uint32_t, FieldDefinition>* fieldNamed(BaseString* fieldName) const;

    /// Takes the fields from the schema text of an instance. False, with the reason in the log, when a row names an
    /// unknown type or the members of the class do not lie where the rows say.
    bool readSchema(ProtobufMessage* instance);

private:
    const FieldDefinition* fieldWithHighNumber(uint32_t number) const;

    std::vector<const FieldDefinition*> fieldsByLowNumber;
};

/// The names of the types with their `FieldType`s as numbers.
BaseDictionary* fieldTypeNames();

}  // namespace protobuf

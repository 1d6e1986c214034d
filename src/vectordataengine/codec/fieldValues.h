#pragma once

#include <cstring>

#include "core/values/BaseNumber.h"
#include "vectordataengine/codec/ProtobufMessage.h"
#include "vectordataengine/codec/StructDefinition.h"

/// The values of fields: in an instance, as raw bits, and as objects. A raw value is a number after `decodeSign`, or
/// the bits of a floating one; only as many of its low bytes count as the field is wide.
namespace protobuf {

/// Of a scalar field. Floating values know their unit kind.
BaseNumberValue valueOfRaw(uint64_t raw, const FieldDefinition& field);
/// Null for strings, bytes and messages.
BaseNumber* numberForValue(uint64_t raw, const FieldDefinition& field);
uint64_t rawValueForNumber(BaseObject* number, FieldType type);

/// An empty typed array for the elements of a repeated field, as objects.
BaseArray* newArrayForField(const FieldDefinition& field);

/// The raw value in the bytes of a scalar field or of one element.
uint64_t rawValueAt(const uint8_t* bytes, const FieldDefinition& field);

inline uint8_t* placeIn(ProtobufMessage* message, const FieldDefinition& field) {
    return reinterpret_cast<uint8_t*>(message) + field.offset;
}

inline uint64_t scalarIn(ProtobufMessage* message, const FieldDefinition& field) {
    return rawValueAt(placeIn(message, field), field);
}
void storeScalar(ProtobufMessage* message, const FieldDefinition& field, uint64_t raw);

inline BaseObject* referenceIn(ProtobufMessage* message, const FieldDefinition& field) {
    BaseObject* object;
    std::memcpy(&object, placeIn(message, field), sizeof object);
    return object;
}
/// Releases what the field held before.
inline void storeReference(ProtobufMessage* message, const FieldDefinition& field, Retained<BaseObject> value) {
    const auto previous = Retained<BaseObject>::adopt(referenceIn(message, field));
    BaseObject* object = value.detach();
    std::memcpy(placeIn(message, field), &object, sizeof object);
}

}  // namespace protobuf

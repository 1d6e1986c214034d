/*
 * Converts scalar field values between the bytes in an instance, a 64-bit raw value and number
 * objects, steered by the field's definition. Reading goes from rawValueAt through valueOfRaw to
 * numberForValue; the way back is rawValueForNumber, then storeScalar or the encoder. The
 * functions share no state, but rely on the size and offset in the definition matching the member.
 */
#include "vectordataengine/codec/fieldValues.h"

#include <bit>

#include "core/containers/BaseArray.h"
#include "core/values/BaseBuffer.h"

// Copying field.size bytes from the start of a uint64_t yields its low bytes only in this byte
// order.
static_assert(std::endian::native == std::endian::little, "a field holds the first bytes of its raw value");

namespace protobuf {

BaseNumberValue valueOfRaw(uint64_t raw, const FieldDefinition& field) {
    switch (field.type) {
        case FieldType::Bool:
            return BaseNumberValue::fromBool(raw != 0);
        case FieldType::Double:
            return BaseNumberValue::fromDouble(std::bit_cast<double>(raw), field.unitKind);
        case FieldType::Float:
            return BaseNumberValue::fromFloat(std::bit_cast<float>(static_cast<uint32_t>(raw)), field.unitKind);
        case FieldType::Int32:
        case FieldType::SInt32:
        case FieldType::Enum:
        case FieldType::SFixed32:
            // The casts drop the upper bits and then set the sign: raw 0xFFFFFFFF is -1 here, but
            // 4294967295 for the unsigned types below.
            return BaseNumberValue::fromInteger(static_cast<int32_t>(raw));
        case FieldType::UInt32:
        case FieldType::Fixed32:
            return BaseNumberValue::fromInteger(static_cast<uint32_t>(raw));
        case FieldType::UInt8:
            return BaseNumberValue::fromInteger(static_cast<uint8_t>(raw));
        case FieldType::SInt8:
            return BaseNumberValue::fromInteger(static_cast<int8_t>(raw));
        case FieldType::UInt16:
            return BaseNumberValue::fromInteger(static_cast<uint16_t>(raw));
        case FieldType::SInt16:
            return BaseNumberValue::fromInteger(static_cast<int16_t>(raw));
        default:
            // An unsigned 64-bit value from 2^63 on comes out negative.
            return BaseNumberValue::fromInteger(static_cast<int64_t>(raw));
    }
}

BaseNumber* numberForValue(uint64_t raw, const FieldDefinition& field) {
    return field.wireType == WireType::Delimited ? nullptr : BaseNumber::numberWithValue(valueOfRaw(raw, field));
}

uint64_t rawValueForNumber(BaseObject* number, FieldType type) {
    switch (type) {
        case FieldType::Bool:
            return boolValueOfObject(number);
        case FieldType::Double:
            return std::bit_cast<uint64_t>(doubleValueOfObject(number));
        case FieldType::Float:
            return std::bit_cast<uint32_t>(static_cast<float>(doubleValueOfObject(number)));
        case FieldType::Int64:
        case FieldType::UInt64:
        case FieldType::SInt64:
        case FieldType::Fixed64:
        case FieldType::SFixed64:
            return static_cast<uint64_t>(longLongValueOfObject(number));
        default:
            // Negative numbers keep 32 bits only: -1 becomes 0xFFFFFFFF, which valueOfRaw turns
            // back into -1 for Int32.
            return static_cast<uint32_t>(longLongValueOfObject(number));
    }
}

BaseArray* newArrayForField(const FieldDefinition& field) {
    switch (field.type) {
        case FieldType::String:
            return make<BaseTypedArray<BaseString>>();
        case FieldType::Bytes:
            return make<BaseTypedArray<BaseBuffer>>();
        case FieldType::Message:
            return field.nested().arrayFactory();
        default:
            return make<BaseTypedArray<BaseNumber>>();
    }
}

uint64_t rawValueAt(const uint8_t* bytes, const FieldDefinition& field) {
    // Starts at zero because narrow fields fill only the low bytes; field.size must not exceed 8.
    uint64_t raw = 0;
    std::memcpy(&raw, bytes, field.size);
    // Narrow signed values are extended to 64 bits: the SInt8 byte FE becomes -2, not 254.
    if (field.type == FieldType::SInt8 || field.type == FieldType::SInt16)
        return static_cast<uint64_t>(valueOfRaw(raw, field).integer);
    return raw;
}

void storeScalar(ProtobufMessage* message, const FieldDefinition& field, uint64_t raw) {
    // Without this, a raw value of 256 would store its low byte 0, which is false.
    if (field.type == FieldType::Bool) raw = raw != 0;
    std::memcpy(placeIn(message, field), &raw, field.size);
}

}  // namespace protobuf

/*
 * Turns the schema text of a message class into the field table that the codec works from. For
 * each row, readSchema has readType fill in the type's properties, computes the offset by laying
 * the fields out one after another, and compares the result with the actual member of a sample
 * instance. Fields with low numbers then get a vector for direct lookup, while the others are
 * found in the map. The class of a nested message is looked up in the engine only when first
 * needed.
 */
#include "vectordataengine/codec/StructDefinition.h"

#include "core/containers/BaseDictionary.h"
#include "core/formats/JSONParser.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/UnitText.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace protobuf {
namespace {

/// Each type is aligned to its width.
struct TypeProperties {
    std::string_view name;
    // Bytes in an instance; for the delimited types this is the pointer to the object.
    uint8_t width;
    WireType wireType;
    SignMode signMode = SignMode::Plain;
};

/// In the order of `FieldType`.
constexpr TypeProperties fieldTypes[] = {
    {"int32", 4, WireType::Varint, SignMode::TwosComplement32},
    {"int64", 8, WireType::Varint},
    {"uint32", 4, WireType::Varint},
    {"uint64", 8, WireType::Varint},
    {"sint32", 4, WireType::Varint, SignMode::ZigZag32},
    {"sint64", 8, WireType::Varint, SignMode::ZigZag64},
    {"bool", 1, WireType::Varint},
    {"enum", 4, WireType::Varint, SignMode::TwosComplement32},
    {"fixed64", 8, WireType::EightBytes},
    {"sfixed64", 8, WireType::EightBytes},
    {"double", 8, WireType::EightBytes},
    {"string", 8, WireType::Delimited},
    {"bytes", 8, WireType::Delimited},
    {"message", 8, WireType::Delimited},
    {"fixed32", 4, WireType::FourBytes},
    {"sfixed32", 4, WireType::FourBytes},
    {"float", 4, WireType::FourBytes},
    {"uint8", 1, WireType::Varint},
    {"sint8", 1, WireType::Varint, SignMode::ZigZag32},
    {"uint16", 2, WireType::Varint},
    {"sint16", 2, WireType::Varint, SignMode::ZigZag32},
};
// Indices run from 0 to one below this, so readType can use it as the answer for "not found".
constexpr int32_t fieldTypeCount = std::size(fieldTypes);

constexpr uint32_t referenceSize = 8;
// Bounds the vector for direct lookup: a single field with number 100000 would otherwise need
// 100001 pointers.
constexpr uint32_t firstHighNumber = 256;

// Rounds up to a multiple: offset 33 with alignment 8 gives 40 / 8 * 8 = 40, while 32 stays 32.
// The alignment must not be 0.
uint32_t alignedTo(uint32_t alignment, uint32_t offset) { return (offset + alignment - 1) / alignment * alignment; }

/// Reads "enum.NAME", "msg.NAME", "TYPE_UNIT" or "TYPE". False for a text that names no type.
bool readType(std::string_view text, FieldDefinition& field) {
    const bool isEnumeration = text.starts_with("enum.");
    if (isEnumeration || text.starts_with("msg.")) {
        field.type = isEnumeration ? FieldType::Enum : FieldType::Message;
        // Cuts at the first dot only, so "msg.Aero.Waypoint" names the class "Aero.Waypoint".
        field.typeName = str(text.substr(text.find('.') + 1));
    } else {
        const std::size_t underscore = text.find('_');
        if (underscore != text.npos) field.unitKind = unitForName(text.substr(underscore + 1)).kind;
        // Without an underscore, substr keeps the whole text. A bare "enum" is found as well and
        // leaves typeName null, which is why registerMessageSchema tests for that.
        const int32_t index = fieldTypeNames()->intForKey(str(text.substr(0, underscore)), fieldTypeCount);
        if (index == fieldTypeCount) return false;
        field.type = static_cast<FieldType>(index);
    }
    const TypeProperties& properties = fieldTypes[static_cast<int>(field.type)];
    field.size = properties.width;
    field.wireType = properties.wireType;
    field.signMode = properties.signMode;
    // A repeated number is held in an array object, so it is a reference even though its elements
    // are plain values. The caller must therefore set repeated before calling readType.
    field.byReference = field.repeated || field.wireType == WireType::Delimited;
    return true;
}

bool liesAt(const DeclaredField& member, const FieldDefinition& field, const ProtobufMessage* instance) {
    // The address shows a member in the wrong place; the size also catches one that starts in the
    // right place but has another width.
    return member.address == reinterpret_cast<const uint8_t*>(instance) + field.offset &&
           member.size == (field.repeated ? referenceSize : field.size);
}

}  // namespace

BaseDictionary* fieldTypeNames() {
    static SharedInstanceHolder& holder = *new SharedInstanceHolder([]() -> BaseObject* {
        auto* names = new BaseDictionary(fieldTypeCount);
        // The value comes first and the name is the key. The index equals the FieldType, as both
        // lists have the same order.
        for (int32_t i = 0; i < fieldTypeCount; ++i) names->setObjectForKey(i, str(fieldTypes[i].name));
        return names;
    });
    return static_cast<BaseDictionary*>(holder.instance());
}

const StructDefinition& FieldDefinition::resolveNested() const {
    // Waiting until first use lets classes refer to themselves or to each other, whatever the
    // order of registration.
    const StructDefinition& definition = ProtobufEngine::sharedInstance()->getDefinition(typeName);
    // Several threads may get here at once. Each stores a complete definition that is never
    // removed, so it does not matter whose store is last.
    resolved.store(&definition, std::memory_order_release);
    return definition;
}

const FieldDefinition* StructDefinition::fieldWithHighNumber(uint32_t number) const {
    // Also reached for low numbers past the end of the vector; the map then has no entry and the
    // answer is null.
    const auto found = fields.find(number);
    return found == fields.end() ? nullptr : &found->second;
}

const std::pair<const uint32_t, FieldDefinition>* StructDefinition::fieldNamed(BaseString* fieldName) const {
    for (const auto& entry : fields)
        if (entry.second.name->view() == orEmpty(fieldName)->view()) return &entry;
    return nullptr;
}

bool StructDefinition::readSchema(ProtobufMessage* instance) {
    const std::vector<DeclaredField> members = instance->declaredFields();
    // Advances together with the rows, so both must list the fields in the same order.
    auto member = members.begin();
    uint32_t cursor = baseSize;
    for (auto* row : ItemsOf<BaseArray>(cast<BaseArray>(JSONParser::parseJSON(instance->getSchema(), true)))) {
        const auto number = static_cast<uint32_t>(row->intAtIndex(2));
        // A number that comes twice gets a fresh definition and the later row wins. Erasing is
        // needed because the atomic member rules out assigning a new value. The earlier row's
        // space remains part of the layout.
        fields.erase(number);
        FieldDefinition& field = fields[number];
        field.name = row->stringAtIndex(0, ""_S);
        field.repeated = row->boolAtIndex(3);
        if (!readType(row->stringAtIndex(1, ""_S)->view(), field)) {
            logError("Unknown type '%S' of %S.%S", row->stringAtIndex(1), name.get(), field.name.get());
            return false;
        }

        const uint32_t width = field.repeated ? referenceSize : field.size;
        // A bool, a double and a uint32 go to 32, 40 and 48: the bool ends at 33, which the double
        // rounds up to 40. The cursor then stands at 52 and the instance size becomes 56.
        field.offset = static_cast<uint16_t>(alignedTo(width, cursor));
        cursor = field.offset + width;
        // Running out of members fails in the same way as a member in the wrong place.
        if (member == members.end() || !liesAt(*member++, field, instance)) {
            logError("%S.%S has no member at offset %u", name.get(), field.name.get(), field.offset);
            return false;
        }
    }
    size = alignedTo(referenceSize, cursor);

    for (const auto& [number, field] : fields) {
        // The map is sorted by number, so the first high one ends the loop.
        if (number >= firstHighNumber) break;
        // New places are null: fields 1 and 4 give a length of 5 with null at 0, 2 and 3. The
        // pointers stay good because map nodes do not move.
        fieldsByLowNumber.resize(number + 1);
        fieldsByLowNumber[number] = &field;
    }
    return true;
}

}  // namespace protobuf

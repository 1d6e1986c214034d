// How `ProtobufEngine` writes instances and dictionaries.

#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/codec/fieldValues.h"

using namespace protobuf;

namespace {

/// Appends the fields of one message to an output, in the order of their numbers.
class Encoder {
public:
    // Engine and output are held by reference, so both must outlive the encoder.
    Encoder(const ProtobufEngine& engine, std::string& output, uint32_t flags)
        : engine(engine), output(output), flags(flags) {}

    void serialize(ProtobufMessage* message);
    void serialize(BaseDictionary* dictionary, const StructDefinition& definition);

private:
    void writeScalar(uint32_t number, const FieldDefinition& field, uint64_t raw);
    /// `rawValue(i)` gives the elements.
    template <class RawValue>
    void writePacked(uint32_t number, const FieldDefinition& field, std::size_t count, RawValue rawValue);
    void writeArray(uint32_t number, const FieldDefinition& field, BaseObject* value);
    void writeObject(uint32_t number, const FieldDefinition& field, BaseObject* value);
    /// The content alone. False, with nothing written, for a value of another kind than the field.
    bool serializeObject(BaseObject* value, const FieldDefinition& field);
    void serializeNested(BaseObject* value, const FieldDefinition& field);
    /// Puts tag and length in front of what was written from `start` on.
    void enclose(uint32_t number, std::size_t start);

    BaseString* prepared(BaseString* string) const;
    uint64_t rawValueOfEntry(BaseObject* value, const FieldDefinition& field, BaseDictionary* dictionary) const;

    const ProtobufEngine& engine;
    std::string& output;
    const uint32_t flags;
};

// Only logs. Callers return right after it, so the unsuitable value is left out and the remaining
// fields are still written.
void warnOfUnsuitableValue(BaseObject* value, const FieldDefinition& field) {
    logWarning("A %s does not suit the field '%S'", value->getClass(), field.name.get());
}

void Encoder::serialize(ProtobufMessage* message) {
    for (const auto& entry : engine.getDefinition(message).fields) {
        const uint32_t number = entry.first;
        const FieldDefinition& field = entry.second;
        if (!field.byReference) {
            // A scalar whose raw bits are all zero is left out. The test is on bits, not on the
            // number: a float of -0.0 has its sign bit set and is written.
            if (const uint64_t raw = scalarIn(message, field)) writeScalar(number, field, raw);
            continue;
        }
        BaseObject* value = referenceIn(message, field);
        if (!value) continue;
        // A field held by reference with another wire type than Delimited is a repeated number,
        // kept as a buffer of field.size bytes per element: 12 bytes at size 4 make 3 elements.
        // The cast is unchecked and relies on the definition matching the member.
        if (field.wireType != WireType::Delimited) {
            const auto* elements = static_cast<BaseBuffer*>(value);
            writePacked(number, field, elements->length() / field.size,
                        [&](std::size_t i) { return rawValueAt(elements->bytes() + i * field.size, field); });
        } else if (field.repeated) {
            writeArray(number, field, value);
        } else {
            writeObject(number, field, value);
        }
    }
}

void Encoder::serialize(BaseDictionary* dictionary, const StructDefinition& definition) {
    for (const auto& [number, field] : definition.fields) {
        BaseObject* value = dictionary->objectForKey(field.name);
        auto* asNumber = cast<BaseNumber>(value);
        // Absent, null, zero and false entries are left out, much as zero members of an instance
        // are.
        if (!value || cast<BaseNull>(value) || (asNumber && !asNumber->boolValue())) continue;
        // Repeated is tested first because repeated fields are held by reference as well; the
        // other way round, an array would end up in writeObject.
        if (field.repeated)
            writeArray(number, field, value);
        else if (field.byReference)
            writeObject(number, field, value);
        else
            writeScalar(number, field, rawValueOfEntry(value, field, dictionary));
    }
}

// An enumeration may be given by name, which is replaced by its number here. A name without a
// number gives 0, with a warning unless the name is empty; a value that is neither gives 0
// silently. That 0 is still written, since writeScalar does not test for it.
uint64_t Encoder::rawValueOfEntry(BaseObject* value, const FieldDefinition& field, BaseDictionary* dictionary) const {
    if (auto* name = cast<BaseString>(value); name && field.type == FieldType::Enum) {
        value = engine.enumerationForName(field.typeName).numberForName(name);
        if (!value && !name->isEmpty())
            logWarning("Unknown enumeration value '%s' in %s, message=%s", name->utf8(), field.typeName->utf8(),
                       BaseObject::toString(dictionary)->utf8());
    }
    return cast<BaseNumber>(value) ? rawValueForNumber(value, field.type) : 0;
}

void Encoder::writeScalar(uint32_t number, const FieldDefinition& field, uint64_t raw) {
    writeTag({number, field.wireType}, output);
    writeValue(raw, output, field.wireType, field.signMode);
}

template <class RawValue>
void Encoder::writePacked(uint32_t number, const FieldDefinition& field, std::size_t count, RawValue rawValue) {
    // No elements means no bytes at all, not even a tag with length 0.
    if (count == 0) return;
    // The length in bytes is known only after the elements are written, so the content goes first
    // and enclose adds the head. With 1 and 300 in a uint32 field number 4, the content is 01 AC
    // 02 and the result 22 03 01 AC 02.
    const std::size_t start = output.size();
    for (std::size_t i = 0; i < count; ++i) writeValue(rawValue(i), output, field.wireType, field.signMode);
    enclose(number, start);
}

void Encoder::writeArray(uint32_t number, const FieldDefinition& field, BaseObject* value) {
    auto* array = cast<BaseArray>(value);
    if (!array) return warnOfUnsuitableValue(value, field);
    // Strings, bytes and messages can't be packed: each element gets a tag and length of its own,
    // while numbers share one.
    if (field.wireType == WireType::Delimited) {
        for (BaseObject* element : *array) writeObject(number, field, element);
        return;
    }
    writePacked(number, field, array->count(), [&](std::size_t i) {
        return rawValueForNumber(array->objectAtIndex(static_cast<uint32_t>(i)), field.type);
    });
}

// In a field that is not repeated, an empty string, buffer or message leaves no trace in the
// output, just like an absent one.
void Encoder::writeObject(uint32_t number, const FieldDefinition& field, BaseObject* value) {
    const std::size_t start = output.size();
    if (!serializeObject(value, field)) return warnOfUnsuitableValue(value, field);
    // An empty element keeps its place, since elements of different fields belong together by their index.
    if (field.repeated || output.size() > start) enclose(number, start);
}

bool Encoder::serializeObject(BaseObject* value, const FieldDefinition& field) {
    if (field.type == FieldType::String) {
        auto* string = cast<BaseString>(value);
        if (string) output += prepared(string)->view();
        return string != nullptr;
    }
    // A buffer counts as content that is already encoded. It is copied unchanged, for a message
    // field too, without a check against the schema.
    if (auto* buffer = cast<BaseBuffer>(value))
        output += buffer->view();
    else if (field.type == FieldType::Message)
        serializeNested(value, field);
    else
        return false;
    return true;
}

void Encoder::serializeNested(BaseObject* value, const FieldDefinition& field) {
    // The nested encoder appends to the same output, so the caller's start still marks where this
    // content begins. Its flags are 0, so prepared leaves the strings inside as they are.
    Encoder nested(engine, output, 0);
    // A dictionary doesn't know its schema and takes it from the field; a message is looked up by
    // the engine. Anything else throws instead of logging, and the output built so far is lost
    // with the local string of the public method.
    if (auto* dictionary = cast<BaseDictionary>(value))
        nested.serialize(dictionary, field.nested());
    else if (auto* message = cast<ProtobufMessage>(value))
        nested.serialize(message);
    else
        throwException("Unknown message type for serialization"_S);
}

// Needs start to be the output size from before the content was written. Inner content is enclosed
// before outer, so an outer length includes the inner heads. The text "Ben" in field 1 turns from
// 42 65 6E into 0A 03 42 65 6E.
void Encoder::enclose(uint32_t number, std::size_t start) {
    std::string head;
    writeTag({number, WireType::Delimited}, head);
    writeVarInt(output.size() - start, head);
    output.insert(start, head);
}

BaseString* Encoder::prepared(BaseString* string) const {
    // Repair runs before normalization, so that NFC works on the repaired characters.
    if (flags & ProtobufEngine::RepairStrings) string = string->stringByReplacingInvalidUTF8()->fixDoubleUTF8Encoding();
    if (flags & ProtobufEngine::NormalizeStrings) string = orEmpty(string->normalizedString(NormalForm::NFC));
    return string;
}

}  // namespace

BaseMutableBuffer* ProtobufEngine::serializeMessage(ProtobufMessage* message, uint32_t flags) const {
    std::string output;
    // A null message gives an empty buffer, not null.
    if (message) Encoder(*this, output, flags).serialize(message);
    return make<BaseMutableBuffer>(output.data(), output.size());
}

BaseMutableBuffer* ProtobufEngine::serializeDictionary(BaseDictionary* dictionary, BaseString* messageName,
                                                       uint32_t flags) const {
    std::string output;
    // A null dictionary is treated as one without entries; the definition is looked up all the
    // same.
    Encoder(*this, output, flags).serialize(orEmpty(dictionary), getDefinition(messageName));
    return make<BaseMutableBuffer>(output.data(), output.size());
}

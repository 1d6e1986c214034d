// How `ProtobufEngine` reads bytes: into instances, into dictionaries, and field by field.

#include "core/containers/BaseSet.h"
#include "core/logging/BaseException.h"
#include "core/values/DynamicArray.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/codec/fieldValues.h"

using namespace protobuf;

namespace {

/// Calls `take` with the raw value of each of the first elements of a packed run.
template <class Take>
void readElements(Bytes run, std::size_t count, const FieldDefinition& field, Take take) {
    // Numbers of fixed width are passed on as they are read; their types all have the plain sign
    // mode, so there is nothing to convert.
    if (field.wireType != WireType::Varint) {
        for (WireReader reader(run); count > 0; --count) take(reader.parseNumber(field.wireType));
        return;
    }
    WireReader reader(run);  // never passed on, so that it stays in registers
    // The kind of element is settled once for the run, not again for each element. Any varint
    // other than 0 becomes true, so a 2 is stored as 1.
    if (field.type == FieldType::Bool) {
        while (count-- > 0) take(reader.readVarInt() != 0);
    } else if (field.signMode == SignMode::ZigZag32) {  // coordinates and heights: nearly all bytes of a tile
        while (count-- > 0) take(decodeSign(reader.readVarInt(), SignMode::ZigZag32));
    } else {
        while (count-- > 0) take(decodeSign(reader.readVarInt(), field.signMode));
    }
}

template <class Element>
void readPackedArray(Bytes run, const FieldDefinition& field, ProtobufMessage* message) {
    // Counted in advance, so that the array grows once for the whole run.
    const std::size_t count = packedCount(run, field.wireType);
    if (!referenceIn(message, field))
        storeReference(message, field, Retained<BaseObject>::adopt(new DynamicArray<Element>(count * sizeof(Element))));
    // By now an empty run has given the field an empty array, or left the existing one as it was.
    if (count == 0) return;

    auto* array = static_cast<DynamicArray<Element>*>(referenceIn(message, field));
    // New elements go behind those already there, so several runs of one field add up. The length
    // is in bytes: 3 ints and a run of 2 make 20.
    const std::size_t before = array->count(), length = (before + count) * sizeof(Element);
    if (!array->Grow(length + 1)) throw std::bad_alloc();
    array->setLength(length);
    // Taken only after the growth and the new length, so that it points into the storage that has
    // room for all the elements.
    Element* next = array->values().data() + before;
    // Nothing checks the end of the array here: readElements must deliver exactly count values.
    // The cast keeps the low bits, so a decoded -2 is still -2 as a short.
    readElements(run, count, field, [&next](uint64_t raw) { *next++ = static_cast<Element>(raw); });
}

void readPackedArray(Bytes run, const FieldDefinition& field, ProtobufMessage* message) {
    // Only the width matters for storage. A float therefore goes through int and a double through
    // long long, both as bits.
    switch (field.size) {
        case 1:
            return readPackedArray<signed char>(run, field, message);
        case 2:
            return readPackedArray<short>(run, field, message);
        case 4:
            return readPackedArray<int>(run, field, message);
        default:
            return readPackedArray<long long>(run, field, message);
    }
}

void readPackedNumbers(Bytes run, const FieldDefinition& field, BaseArray* numbers) {
    // Dictionaries hold number objects instead of a DynamicArray; these are appended, so here too
    // the runs of one field add up.
    readElements(run, packedCount(run, field.wireType), field,
                 [&](uint64_t raw) { numbers->addObject(numberForValue(raw, field)); });
}

uint64_t readScalar(WireReader& reader, const FieldDefinition& field) {
    // A sint32 that arrives as varint 3 becomes -2, since zigzag counts 0, -1, 1, -2.
    return decodeSign(reader.parseNumber(field.wireType), field.signMode);
}

/// Calls `read` at the value of each field of the definition, and passes over the others.
template <class Read>
void walkFields(Bytes bytes, const StructDefinition& definition, Read read) {
    // The next tag is read from wherever the last value ended, so read has to consume its value
    // completely, even one that is not wanted.
    for (WireReader reader(bytes); !reader.atEnd();) {
        const Tag tag = reader.readTag();
        if (const FieldDefinition* field = definition.fieldWithNumber(tag.number))
            read(*field, reader);
        else
            reader.skipValue(tag.wireType);
    }
}

/// One run of decoding, with all messages nested in the first.
class Decoder {
public:
    // Decides what nested messages become: objects of their classes, or dictionaries under field
    // names.
    enum class Form { Instances, Dictionaries };

    Decoder(Form form, const ProtobufFieldCallback& callback) : form(form), callback(callback) {}

    // Fields that the bytes do not mention keep their values, and repeated ones grow.
    void fill(ProtobufMessage* message, const StructDefinition& definition, Bytes bytes);
    BaseDictionary* newDictionary(const StructDefinition& definition, Bytes bytes);
    /// A string, bytes or a message; null when the callback refuses it.
    BaseObject* parseObject(WireReader& reader, const FieldDefinition& field, BaseObject* parent);

private:
    // Nesting is followed by recursion, so this bounds the stack that an input can use. The
    // outermost message is not counted: level 100 still decodes, level 101 throws.
    static constexpr int deepestNesting = 100;

    bool isWanted(Bytes value, ProtobufCallback::Kind kind, const FieldDefinition& field, BaseObject* parent) const {
        // Without a callback everything is wanted. The data pointer leads straight into the bytes
        // being decoded and is of no use once their buffer is gone.
        return !callback || callback({value.data(), value.size(), kind, parent, field.name, field.typeName});
    }
    BaseObject* newNestedMessage(const StructDefinition& definition, Bytes bytes);

    const Form form;
    // Only a reference, so the function must outlive the decoder.
    const ProtobufFieldCallback& callback;
    // Stays raised when an exception passes through, which does no harm because the decoder ends
    // with it.
    int depth = 0;
};

void Decoder::fill(ProtobufMessage* message, const StructDefinition& definition, Bytes bytes) {
    walkFields(bytes, definition, [&](const FieldDefinition& field, WireReader& reader) {
        // Stored at once, so the last of several occurrences wins.
        if (!field.byReference) return storeScalar(message, field, readScalar(reader, field));
        if (field.wireType != WireType::Delimited) {
            // Read before the callback is asked, so that a refused run has already been passed
            // over.
            const Bytes run = reader.readPackedRun();
            if (isWanted(run, ProtobufCallback::PackedArray, field, message)) readPackedArray(run, field, message);
            return;
        }
        // Frees the temporaries of each field before the next one, or a long message would pile
        // them up. The message retains what it stores.
        BaseAutoreleaseInstance pool;
        BaseObject* value = parseObject(reader, field, message);
        if (!field.repeated) return storeReference(message, field, value);
        // Each element of a repeated string, bytes or message field has a tag of its own; the
        // first one makes the array and the later ones join it.
        if (!referenceIn(message, field)) storeReference(message, field, newArrayForField(field));
        static_cast<BaseArray*>(referenceIn(message, field))->addObject(value);
    });
}

BaseDictionary* Decoder::newDictionary(const StructDefinition& definition, Bytes bytes) {
    auto* dictionary = make<BaseDictionary>();
    // Finds the array of a repeated field or puts a new one in place, so that all occurrences end
    // up in the same one.
    const auto arrayFor = [dictionary](const FieldDefinition& field) {
        if (!dictionary->containsKey(field.name)) dictionary->setObjectForKey(newArrayForField(field), field.name);
        return dictionary->arrayForKey(field.name);
    };
    walkFields(bytes, definition, [&](const FieldDefinition& field, WireReader& reader) {
        // Opened for each field, inside the walk; the dictionary was made outside and outlives it.
        BaseAutoreleaseInstance pool;
        // The value declared in the third condition is still in scope in the last branch, where
        // the single objects are stored.
        if (!field.byReference)
            dictionary->setObjectForKey(numberForValue(readScalar(reader, field), field), field.name);
        else if (field.wireType != WireType::Delimited)
            readPackedNumbers(reader.readPackedRun(), field, arrayFor(field));
        else if (BaseObject* value = parseObject(reader, field, dictionary); field.repeated)
            arrayFor(field)->addObject(value);
        else
            dictionary->setObjectForKey(value, field.name);
    });
    return dictionary;
}

BaseObject* Decoder::parseObject(WireReader& reader, const FieldDefinition& field, BaseObject* parent) {
    // Moves the reader past the value before the callback is asked, so refusing needs no skipping.
    const Bytes value = reader.readObject();
    switch (field.type) {
        case FieldType::String:
            if (!isWanted(value, ProtobufCallback::String, field, parent)) return nullptr;
            return str({reinterpret_cast<const char*>(value.data()), value.size()});
        case FieldType::Bytes:
            if (!isWanted(value, ProtobufCallback::Bytes, field, parent)) return nullptr;
            return BaseBuffer::bufferWithBytes(value.data(), value.size());
        // Only messages are left: callers come here with delimited types alone, and the other two
        // are handled above.
        default:
            if (!isWanted(value, ProtobufCallback::Message, field, parent)) return nullptr;
            // The class is looked up only for a wanted value, so an unregistered one throws
            // nothing if the callback refuses it.
            return newNestedMessage(field.nested(), value);
    }
}

BaseObject* Decoder::newNestedMessage(const StructDefinition& definition, Bytes bytes) {
    // Lowered again at the end, so it measures depth and not number: three messages side by side
    // reach 1, three inside one another reach 3.
    if (++depth > deepestNesting) throwException("Messages nested too deeply in parseObject"_S);
    BaseObject* nested = nullptr;
    if (form == Form::Dictionaries) {
        nested = newDictionary(definition, bytes);
    } else {
        // Always a fresh instance, which is why a second occurrence replaces the first instead of
        // being merged into it.
        ProtobufMessage* message = definition.factory();
        fill(message, definition, bytes);
        nested = message;
    }
    --depth;
    return nested;
}

// Numbers past the end of the mask are not selected: a mask of 5 bytes speaks for 0 to 4 only.
bool selects(BaseBuffer* mask, uint32_t number) { return number < mask->length() && mask->bytes()[number] != 0; }

BaseObject* defaultValue(const FieldDefinition& field) {
    // Comes before the switch because the type of a repeated field is that of its elements.
    if (field.repeated) return newArrayForField(field);
    switch (field.type) {
        case FieldType::Bool:
            return BaseNumber::numberWithBool(false);
        case FieldType::Double:
            return BaseNumber::numberWithDouble(0);
        case FieldType::Float:
            return BaseNumber::numberWithFloat(0);
        case FieldType::String:
            return ""_S;
        case FieldType::Bytes:
            return BaseBuffer::bufferWithBytes(nullptr, 0);
        case FieldType::Message:
            // Matches the form in which nested messages stand in decoded dictionaries.
            return make<BaseDictionary>();
        // Covers the integers of all widths and the enumerations, which dictionaries hold as
        // numbers.
        default:
            return BaseNumber::numberWithInteger(0);
    }
}

}  // namespace

void ProtobufEngine::parse(ProtobufMessage* instance, BaseBuffer* buffer, const ProtobufFieldCallback& callback) const {
    // An instance of an unregistered class gets a definition without fields, so the bytes are
    // walked and nothing is stored.
    Decoder(Decoder::Form::Instances, callback).fill(instance, getDefinition(instance), unreadBytes(buffer));
}

BaseDictionary* ProtobufEngine::parse(BaseString* messageName, BaseBuffer* buffer,
                                      const ProtobufFieldCallback& callback) const {
    // Checked before the name is looked up, so a null buffer gives null even for an unknown class.
    if (!buffer) return nullptr;
    return Decoder(Decoder::Form::Dictionaries, callback)
        .newDictionary(getDefinition(messageName), unreadBytes(buffer));
}

ProtobufMessage* ProtobufEngine::parseNewObject(BaseBuffer* buffer, BaseString* messageName,
                                                const ProtobufFieldCallback& callback) const {
    // An unknown name throws here, before an object is made.
    const StructDefinition& definition = getDefinition(messageName);
    ProtobufMessage* message = definition.factory();
    Decoder(Decoder::Form::Instances, callback).fill(message, definition, unreadBytes(buffer));
    return message;
}

BaseObject* ProtobufEngine::parseSingleObject(BaseString* messageName, BaseBuffer* buffer,
                                              BaseString* fieldName) const {
    const StructDefinition& definition = getDefinition(messageName);
    // An empty function accepts every value. It is a named variable because the decoder keeps only
    // a reference to it.
    const ProtobufFieldCallback takeAll;
    BaseArray* elements = nullptr;
    for (WireReader reader(buffer); !reader.atEnd();) {
        const Tag tag = reader.readTag();
        const FieldDefinition* field = definition.fieldWithNumber(tag.number);
        // Only the wanted field is decoded. A name that the class does not have matches nothing,
        // so the walk reaches the end and returns null.
        if (!field || field->name->view() != orEmpty(fieldName)->view()) {
            reader.skipValue(tag.wireType);
            continue;
        }
        // Ends at the first occurrence, unlike parse, where the last one wins: for a field written
        // as 5 and then 7, this gives 5 and parse gives 7.
        if (!field->byReference) return numberForValue(readScalar(reader, *field), *field);
        // Made only when the field turns up, so that an absent one gives null and not an empty
        // array.
        if (field->repeated && !elements) elements = newArrayForField(*field);
        if (field->wireType != WireType::Delimited) {
            readPackedNumbers(reader.readPackedRun(), *field, elements);
            // Further packed runs of the field are not read, whereas parse would append them.
            break;
        }
        BaseObject* value = Decoder(Decoder::Form::Dictionaries, takeAll).parseObject(reader, *field, nullptr);
        if (!field->repeated) return value;
        elements->addObject(value);
    }
    return elements;
}

void ProtobufEngine::addDefaultValues(BaseString* messageName, BaseDictionary* dictionary,
                                      BaseBuffer* fieldMask) const {
    // A field that is present keeps its entry, even an empty one.
    for (const auto& [number, field] : getDefinition(messageName).fields)
        if ((!fieldMask || selects(fieldMask, number)) && !dictionary->containsKey(field.name))
            dictionary->setObjectForKey(defaultValue(field), field.name);
}

// Selecting fields

BaseBuffer* ProtobufEngine::fieldMaskForNames(BaseString* messageName, BaseObject* fieldNames) const {
    BaseSet* names = cast<BaseSet>(fieldNames);
    // Whatever is neither a set nor an array counts as no names and leads to an empty mask.
    if (!names) names = BaseSet::setWithArray(orEmpty(cast<BaseArray>(fieldNames)));
    std::vector<uint8_t> mask;
    for (const auto& [number, field] : getDefinition(messageName).fields) {
        if (!names->containsObject(field.name)) continue;
        // The map delivers ascending numbers, so this only lengthens the mask and fills gaps with
        // 0: fields 2 and 5 give 0 0 1 0 0 1. The sum is made in size_t so that the largest number
        // cannot wrap round to 0.
        mask.resize(std::size_t{number} + 1);
        mask[number] = 1;
    }
    return BaseBuffer::bufferWithBytes(mask.data(), mask.size());
}

BaseBuffer* ProtobufEngine::extractFields(BaseBuffer* buffer, BaseBuffer* fieldMask) {
    if (!buffer || !fieldMask || fieldMask->length() == 0) return BaseBuffer::bufferWithBytes(nullptr, 0);
    // The selection cannot be longer than the input, since each stretch of it is copied at most
    // once.
    auto* selection = make<BaseMutableBuffer>(buffer->length());
    for (WireReader reader(buffer); !reader.atEnd();) {
        // Taken before the tag, so that tag and value are copied together, unchanged and in their
        // old order. No definition is needed for this.
        const uint8_t* start = reader.position();
        const Tag tag = reader.readTag();
        const bool isWhole = reader.skipValue(tag.wireType);
        // Tested before completeness, so a value that is cut short throws only if its field is
        // selected.
        if (!selects(fieldMask, tag.number)) continue;
        if (!isWhole) throwException("Unexpected end of data in extractFields"_S);
        selection->appendBytes(start, static_cast<std::size_t>(reader.position() - start));
    }
    return selection;
}

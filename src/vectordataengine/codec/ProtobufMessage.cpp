/*
 * Provides schema text, comparison, copying and conversion to a dictionary for message classes, so
 * that they need no such code of their own. The ProtobufMessage methods hand over to the shared
 * ProtobufEngine, which walks the fields of the registered definition and reads or writes each
 * value in the instance. Comparison and conversion share nonEmptyValue as their measure of what
 * counts as empty.
 */
#include "vectordataengine/codec/ProtobufMessage.h"

#include "core/containers/BaseDictionary.h"
#include "core/logging/BaseException.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/codec/fieldValues.h"

using namespace protobuf;

// readSchema lays out fields from baseSize onwards. If the base class had another size, the
// computed offsets would miss the members.
static_assert(sizeof(ProtobufMessage) == StructDefinition::baseSize);

BaseString* ProtobufMessage::getSchema() {
    std::string rows;
    // A repeated uint32 named ids with number 3 gives the row ["ids","uint32",3,1] and a comma.
    // The rows keep the order of the members, which readSchema relies on.
    for (const DeclaredField& field : declaredFields())
        rows += formatted("[\"%s\",\"%s%s\",%u,%d],\n", field.name, field.typePrefix, field.typeName, field.number,
                          field.repeated ? 1 : 0)
                    ->view();
    return str("[\n" + (rows.empty() ? "\n" : rows) + "]");
}

bool ProtobufMessage::isEqualTyped(BaseObject* other) {
    // The cast needs both objects to be of one class, as does isEqualMessage, which takes the
    // fields from the first one's definition alone.
    return ProtobufEngine::sharedInstance()->isEqualMessage(this, static_cast<ProtobufMessage*>(other));
}

BaseObject* ProtobufMessage::copy(CopyMode mode) { return copyProtobufMessage(this, mode); }

BaseObject* ProtobufMessage::forwardingTarget() { return ProtobufEngine::sharedInstance()->dictionaryForMessage(this); }

ProtobufMessage* copyProtobufMessage(ProtobufMessage* message, CopyMode mode) {
    return ProtobufEngine::sharedInstance()->copyObject(message, mode);
}

// What the engine does for every class

BaseObject* ProtobufEngine::nonEmptyValue(BaseObject* value) const {
    if (auto* string = cast<BaseString>(value)) return string->isEmpty() ? nullptr : value;
    if (auto* number = cast<BaseNumber>(value)) return number->boolValue() ? value : nullptr;
    if (auto* buffer = cast<BaseBuffer>(value)) return buffer->length() ? value : nullptr;
    // Only the length counts: an array of empty messages is still a value.
    if (auto* array = cast<BaseArray>(value)) return array->count() ? value : nullptr;
    if (auto* dictionary = cast<BaseDictionary>(value)) {
        auto* rest = make<BaseDictionary>();
        // Entries are reduced in the same way, so a dictionary with only an empty string and a 0
        // ends as null.
        for (auto [key, entry] : *dictionary) rest->setObjectForKey(nonEmptyValue(entry), key);
        return rest->count() ? rest : nullptr;
    }
    auto* message = cast<ProtobufMessage>(value);
    if (!message) return value;
    const StructDefinition& definition = getDefinition(message);
    // One scalar other than 0 or one object that is set makes the message a value; the object
    // itself is not examined further.
    for (const auto& [number, field] : definition.fields)
        if (field.byReference ? referenceIn(message, field) != nullptr : scalarIn(message, field) != 0) return value;
    // Without a factory the class is not registered and nothing is known of its fields, so the
    // message is kept rather than taken for empty.
    return definition.factory ? nullptr : value;
}

bool ProtobufEngine::isEqualMessage(ProtobufMessage* a, ProtobufMessage* b) const {
    // Frees the reduced dictionaries that nonEmptyValue makes for the comparison.
    BaseAutoreleaseInstance pool;
    for (const auto& [number, field] : getDefinition(a).fields) {
        const bool isEqual = field.byReference ? objectsAreEqual(nonEmptyValue(referenceIn(a, field)),
                                                                 nonEmptyValue(referenceIn(b, field)))
                                               : scalarIn(a, field) == scalarIn(b, field);
        if (!isEqual) return false;
    }
    return true;
}

ProtobufMessage* ProtobufEngine::copyObject(ProtobufMessage* message, CopyMode mode) const {
    // Looked up by name, because this way throws for an unregistered class. The lookup by instance
    // would return a definition whose factory is null.
    const StructDefinition& definition = getDefinition(str(message->getClass().text));
    ProtobufMessage* copy = definition.factory();
    // Opened after the copy is made: the copy has to outlive this pool, the temporary copies of
    // its values do not.
    BaseAutoreleaseInstance pool;
    // A null reference is passed over and stays as the factory left it. In the deeper modes the
    // mode is handed on to the copies of the values.
    for (const auto& [number, field] : definition.fields) {
        if (!field.byReference)
            storeScalar(copy, field, scalarIn(message, field));
        else if (BaseObject* value = referenceIn(message, field))
            storeReference(copy, field, mode == ShareValues ? value : value->copy(mode));
    }
    return copy;
}

BaseDictionary* ProtobufEngine::dictionaryForMessage(ProtobufMessage* message) const {
    auto* dictionary = make<BaseDictionary>();
    for (const auto& [number, field] : getDefinition(message).fields) {
        if (field.byReference) {
            BaseObject* value = referenceIn(message, field);
            // nonEmptyValue only decides here; what goes into the dictionary is the value itself,
            // not its reduced form.
            if (nonEmptyValue(value)) dictionary->setObjectForKey(value, field.name);
        } else if (const uint64_t value = scalarIn(message, field)) {
            dictionary->setObjectForKey(numberForValue(value, field), field.name);
        }
    }
    return dictionary;
}

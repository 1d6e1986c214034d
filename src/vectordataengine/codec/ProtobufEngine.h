#pragma once

#include <functional>
#include <memory>

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/SmartEnum.h"
#include "vectordataengine/codec/ProtobufMessage.h"
#include "vectordataengine/codec/StructDefinition.h"

/// A value of variable length that the decoder has met.
struct ProtobufCallback {
    enum Kind : uint32_t { String, Bytes, Message, PackedArray };

    const uint8_t* data;
    uint64_t length;
    Kind kind;
    BaseObject* parent;  ///< the message or dictionary that is being filled
    BaseString* name;
    BaseString* typeName;  ///< of a message or an enumeration, else null
};

/// Tells whether to decode the value. A refused one counts as null: it clears a single field, and leaves a repeated one
/// with an array but without this element. A refused packed run changes nothing; while a dictionary is filled, the
/// callback isn't asked about packed runs.
using ProtobufFieldCallback = std::function<bool(ProtobufCallback)>;

/// The codec of the feature messages, and the registry of their classes and enumerations.
///
/// The wire format is protobuf's, with rules of its own: the schema, not the tag, says how a known field is read;
/// repeated numbers are always packed; a later message replaces an earlier one; empty values are not written. Decoding
/// begins at a buffer's position and does not move it. Damaged bytes and unknown class names throw a `BaseException`.
///
/// One shared instance. Any thread may use it at any time, and none waits for another to decode or encode.
class ProtobufEngine final : public Object<"ProtobufEngine"> {
public:
    using FieldDefinition = protobuf::FieldDefinition;
    using StructDefinition = protobuf::StructDefinition;

    /// What is done to the message's own strings, not those of nested ones, before they are written.
    enum EncodingFlag : uint32_t { RepairStrings = 1, NormalizeStrings = 2 };

    ProtobufEngine();
    ~ProtobufEngine() override;
    static ProtobufEngine* sharedInstance();

    // The registry

    /// The text must live for ever. Enumerations come before the classes that use them.
    void registerEnumeration(BaseString* name, const char* declaration);
    /// A class whose schema does not fit its members is refused, with an error in the log.
    void registerMessageSchema(StructDefinition::Factory factory, StructDefinition::ArrayFactory arrayFactory);
    template <class... Enumerations>
    void registerEnumerations() {
        (registerEnumeration(str(declarationOf(Enumerations()).name), declarationOf(Enumerations()).text), ...);
    }
    template <class... Classes>
    void registerClasses() {
        (registerMessageSchema(Classes::factory, Classes::arrayFactory), ...);
    }

    /// A "#" and what follows it are no part of the name. Throws "Unknown message name".
    const StructDefinition& getDefinition(BaseString* messageName) const;
    /// As `getDefinition`, but null for an unknown name.
    const StructDefinition* findDefinition(BaseString* messageName) const;
    /// One without fields for a class that is not registered.
    const StructDefinition& getDefinition(ProtobufMessage* instance) const;
    /// By its own name or that of a field, such as "Aero.Waypoint.type". One without values for an unknown name.
    SmartEnumBase enumerationForName(BaseString* name) const;
    static BaseDictionary* fieldTypeNames() { return protobuf::fieldTypeNames(); }

    // Decoding

    /// Adds to what the instance holds. What was decoded before an error stays.
    void parse(ProtobufMessage* instance, BaseBuffer* buffer, const ProtobufFieldCallback& callback = {}) const;
    /// Values under the names of their fields, enumerations as numbers; null for a null buffer.
    BaseDictionary* parse(BaseString* messageName, BaseBuffer* buffer,
                          const ProtobufFieldCallback& callback = {}) const;
    ProtobufMessage* parseNewObject(BaseBuffer* buffer, BaseString* messageName,
                                    const ProtobufFieldCallback& callback = {}) const;
    /// The first occurrence of one field as a dictionary would hold it, of repeated objects all; null when absent.
    BaseObject* parseSingleObject(BaseString* messageName, BaseBuffer* buffer, BaseString* fieldName) const;
    /// Gives the masked fields that a dictionary lacks their empty values. A null mask means every field.
    void addDefaultValues(BaseString* messageName, BaseDictionary* dictionary, BaseBuffer* fieldMask) const;

    // Selecting fields. A mask has a byte for each field number, which is not 0 for the selected ones.

    /// The names are an array or a set.
    BaseBuffer* fieldMaskForNames(BaseString* messageName, BaseObject* fieldNames) const;
    /// The same message with only the selected fields. A null or empty mask selects none.
    static BaseBuffer* extractFields(BaseBuffer* buffer, BaseBuffer* fieldMask);

    // Encoding

    BaseMutableBuffer* serializeMessage(ProtobufMessage* message, uint32_t flags = 0) const;
    /// Enumerations may be given by name, nested messages as dictionaries, instances or encoded bytes.
    BaseMutableBuffer* serializeDictionary(BaseDictionary* dictionary, BaseString* messageName,
                                           uint32_t flags = 0) const;

    // On behalf of `ProtobufMessage`

    /// Both are of one class.
    bool isEqualMessage(ProtobufMessage* a, ProtobufMessage* b) const;
    ProtobufMessage* copyObject(ProtobufMessage* message, CopyMode mode) const;
    BaseDictionary* dictionaryForMessage(ProtobufMessage* message) const;

private:
    class DefinitionTable;

    /// Null for a value that the encoder would leave out.
    BaseObject* nonEmptyValue(BaseObject* value) const;

    const std::unique_ptr<DefinitionTable> definitions;
    const Retained<BaseDictionary> enumerations = makeRetained<BaseDictionary>();  ///< wrapped `SmartEnumBase`s
};

/// Decodes into the message; a null buffer changes nothing.
inline void parseProtobufMessage(ProtobufMessage* message, BaseBuffer* buffer,
                                 const ProtobufFieldCallback& callback = {}) {
    ProtobufEngine::sharedInstance()->parse(message, buffer, callback);
}

/// A new message of a class: `parseProtobufMessage<Aero::Waypoint>(bytes)`.
template <class Message>
Message* parseProtobufMessage(BaseBuffer* buffer, const ProtobufFieldCallback& callback = {}) {
    auto* message = make<Message>();
    ProtobufEngine::sharedInstance()->parse(message, buffer, callback);
    return message;
}

inline BaseMutableBuffer* serializeProtobufMessage(ProtobufMessage* message, uint32_t flags = 0) {
    return ProtobufEngine::sharedInstance()->serializeMessage(message, flags);
}

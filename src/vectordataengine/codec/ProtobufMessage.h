#pragma once

#include <vector>

#include "core/objects/BaseObject.h"

namespace protobuf {

/// A member of a message class as the compiler sees it: its row of the schema, and its place in one instance.
struct DeclaredField {
    const char* name;
    const char* typePrefix;  ///< "enum.", "msg." or ""
    const char* typeName;
    uint32_t number;
    bool repeated;
    const void* address;
    std::size_t size;
};

}  // namespace protobuf

/// Base of the feature messages: records of fields, which the codec reads and writes at the offsets that follow from
/// the schema. It also compares, copies and describes them. `messageDeclaration.h` shows how a class is written.
///
/// Has no lock: one thread fills a message, after that any number may read it.
class ProtobufMessage : public BaseObject {
public:
    /// A JSON array with one row for each field: name, type, number, and 1 where it is repeated.
    virtual BaseString* getSchema();
    /// In the order of the members.
    virtual std::vector<protobuf::DeclaredField> declaredFields() const { return {}; }

    /// A missing string, array or message equals an empty one.
    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode mode) override;
    /// A dictionary of the fields that are not empty.
    BaseObject* forwardingTarget() override;

private:
    /// Keeps the first field out of the padding of `BaseObject`: fields begin at byte 32.
    [[maybe_unused]] uint8_t reserved[12] = {};
};

/// With `ShareValues` the copy has the same strings, arrays and nested messages, otherwise copies of them.
ProtobufMessage* copyProtobufMessage(ProtobufMessage* message, CopyMode mode);

#pragma once

#include "vectordataengine/codec/ProtobufEngine.h"

/// Decodes a few fields of an encoded message and passes over the rest. For any thread; the message's family must be
/// registered. One that is static must never be destroyed: workers may outlive the program's static objects.
template <class Message>
class SelectedFields {
public:
    explicit SelectedFields(BaseArray* names)
        : mask_(ProtobufEngine::sharedInstance()->fieldMaskForNames(BaseString::stringWithLiteral(Message::className),
                                                                    names)) {}

    Message* decode(BaseBuffer* encoded) const { return parseProtobufMessage<Message>(extract(encoded)); }
    bool areIn(BaseBuffer* encoded) const {
        BaseBuffer* fields = extract(encoded);
        return fields && fields->length() > 0;
    }

private:
    BaseBuffer* extract(BaseBuffer* encoded) const { return ProtobufEngine::extractFields(encoded, mask_); }

    Retained<BaseBuffer> mask_;
};

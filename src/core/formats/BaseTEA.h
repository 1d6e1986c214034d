#pragma once

#include <array>

#include "core/text/BaseString.h"

class BaseBuffer;

/// The Tiny Encryption Algorithm with a key made from a pass string.
///
/// Equal content gives equal bytes, so that storing a password again shows as no change. The envelope is the enciphered
/// content, padded to whole blocks of 8 bytes, and its length in 4 more.
class BaseTEA final : public Object<"BaseTEA"> {
public:
    explicit BaseTEA(BaseString* passString);

    BaseBuffer* encipherBuffer(BaseBuffer* buffer);  ///< null for null
    BaseBuffer* encipherString(BaseString* string);
    /// Null for what is no envelope. A wrong key gives other bytes.
    BaseBuffer* decipherBuffer(BaseBuffer* envelope);
    BaseString* decipherString(BaseBuffer* envelope);

private:
    BaseBuffer* encipher(const void* bytes, std::size_t length);
    void encipherBlock(uint8_t* block) const;
    void decipherBlock(uint8_t* block) const;

    std::array<uint32_t, 4> key_;
};

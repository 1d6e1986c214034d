#pragma once

#include <type_traits>

#include "core/text/BaseString.h"
#include "core/values/BaseBuffer.h"

/// The CRC-64 of the reflected polynomial 0x95AC9329AC4BC9B5: begun with 0, it gives CRC-64/REDIS.
class BaseCRC64 final : public Object<"BaseCRC64"> {
public:
    static BaseCRC64* sharedInstance();
    BaseCRC64();

    /// The register after more bytes; null bytes leave it as it is.
    uint64_t update(uint64_t crc, const void* bytes, std::size_t length) const;

private:
    /// Entry [n][b] is what the byte b does to the register when n more bytes follow it.
    uint64_t table_[8][256];
};

/// Folds values into a content hash, which begins at 0: strings and buffers with their bytes, null ones with none, all
/// else with its memory. The hash keeps the complement of the register, so that leading zeros count.
template <class... V>
void crc64UpdateWithValues(uint64_t& hash, const V&... values) {
    const BaseCRC64& crc = *BaseCRC64::sharedInstance();
    uint64_t state = ~hash;
    const auto fold = [&](const auto& value) {
        using Value = std::decay_t<decltype(value)>;
        if constexpr (std::is_convertible_v<const Value&, BaseString*> ||
                      std::is_convertible_v<const Value&, BaseBuffer*>) {
            if (value) state = crc.update(state, value->view().data(), value->view().size());
        } else {
            static_assert(std::has_unique_object_representations_v<Value> || std::is_floating_point_v<Value>,
                          "padding would enter the hash");
            static_assert(!std::is_pointer_v<Value>, "an address is no content");
            state = crc.update(state, &value, sizeof value);
        }
    };
    (fold(values), ...);
    hash = ~state;
}

#pragma once

#include <mutex>

#include "core/containers/BaseCache.h"
#include "core/values/BaseBuffer.h"

/// An object that the first thread to ask for it makes, while the others wait. If making throws, the next one tries.
template <class T>
class MadeOnce {
public:
    /// The object lives as long as this `MadeOnce`.
    template <class Make>
    T* get(Make make) {
        std::lock_guard lock(mutex_);
        if (!object_) object_ = make();
        return object_;
    }

private:
    std::mutex mutex_;
    Retained<T> object_;
};

/// Keeps the decoded form of the last tiles from which finer ones were cut: a view may need one of them hundreds of
/// times. Entries are found by the tile's stored bytes, so that data which a source has replaced is never returned. For
/// any thread.
template <class Decoded>
class DecodedTileCache {
public:
    template <class Decode>
    Decoded* objectForBlob(BaseBuffer* blob, Decode decode) const {
        return static_cast<Entry*>(entries_->objectForKey(blob))->decoded.get(decode);
    }

private:
    static constexpr uint32_t capacity = 16;

    struct Entry final : BaseObject {
        MadeOnce<Decoded> decoded;
    };

    const Retained<BaseCache> entries_ = makeRetained<BaseCache>(capacity, [](BaseObject*) { return make<Entry>(); });
};

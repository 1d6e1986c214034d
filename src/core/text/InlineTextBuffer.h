#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>

class BaseString;
template <class... A>
struct Format;

/// Text under construction: the first kilobyte lies in the buffer itself, the rest on the heap.
class InlineTextBuffer {
public:
    InlineTextBuffer() = default;
    ~InlineTextBuffer() { freeHeap(); }
    InlineTextBuffer(const InlineTextBuffer&) = delete;
    InlineTextBuffer& operator=(const InlineTextBuffer&) = delete;

    void append(std::string_view text) {
        if (text.empty()) return;  // an empty view may point nowhere
        std::memcpy(reserve(text.size()), text.data(), text.size());
        end_ += text.size();
    }
    void appendByte(char byte) {
        *reserve(1) = byte;
        ++end_;
    }
    void appendBytes(const char* bytes, std::size_t n) { append({bytes, n}); }
    /// Comes with "Format.h".
    template <class... A>
    void appendFormat(Format<std::type_identity_t<A>...> format, const A&... arguments);
    void appendString(BaseString* string);  ///< null appends nothing
    void appendUnicodeCharacter(uint32_t codePoint);

    /// Room for n more bytes behind the text; `advance` makes what was written there part of it.
    char* reserve(std::size_t n) {
        if (static_cast<std::size_t>(capacity_ - end_) < n) grow(n);
        return end_;
    }
    void advance(std::size_t n) { end_ += n; }
    void truncate(std::size_t size) { end_ = begin_ + size; }

    std::size_t size() const { return static_cast<std::size_t>(end_ - begin_); }
    bool isEmpty() const { return end_ == begin_; }
    std::string_view view() const { return {begin_, size()}; }
    char* data() { return begin_; }
    BaseString* toString() const;

private:
    static constexpr std::size_t inlineCapacity = 1024;
    void grow(std::size_t n);
    void freeHeap();

    char inlineBytes_[inlineCapacity];
    char* begin_ = inlineBytes_;
    char* end_ = inlineBytes_;
    char* capacity_ = inlineBytes_ + inlineCapacity;
};

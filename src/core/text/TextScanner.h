#pragma once

#include <optional>
#include <string_view>

#include "core/text/numberText.h"

/// Reads a text from its start, piece by piece. A piece that isn't there leaves the scanner where it was.
class TextScanner {
public:
    explicit TextScanner(std::string_view text) : rest_(text) {}

    std::string_view rest() const { return rest_; }

    /// The next byte; NUL at the end.
    char character() {
        if (rest_.empty()) return 0;
        const char next = rest_.front();
        rest_.remove_prefix(1);
        return next;
    }

    /// A number, with the blanks before it.
    std::optional<double> number() {
        const auto scanned = numberText::scanDouble(rest_);
        if (!scanned) return std::nullopt;
        rest_.remove_prefix(scanned->length);
        return scanned->value;
    }
    std::optional<int64_t> integer() {
        const auto scanned = numberText::scanInteger(rest_);
        if (!scanned) return std::nullopt;
        rest_.remove_prefix(scanned->length);
        return scanned->value;
    }

    bool skip(std::string_view mark) {
        if (!rest_.starts_with(mark)) return false;
        rest_.remove_prefix(mark.size());
        return true;
    }

private:
    std::string_view rest_;
};

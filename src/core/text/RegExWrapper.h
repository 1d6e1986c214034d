#pragma once

#include <mutex>
#include <regex>

#include "core/text/BaseString.h"

/// A compiled regular expression, for any number of threads at once.
///
/// The grammar is that of ECMAScript. A pattern may begin with options in the form "(?i)": i ignores case, n makes
/// groups without capture, o takes time to match faster, c orders ranges by collation, and b, x, a, g, e and E choose
/// the grammar: basic or extended POSIX, awk, grep, egrep, ECMAScript.
class RegExWrapper final : public Object<"RegExWrapper"> {
public:
    /// Throws a `std::regex_error` for an invalid pattern.
    explicit RegExWrapper(std::string_view pattern);

    /// The expression in the form that suits a text of that length. The usual matcher needs stack for every byte; the
    /// one for long texts does not, but prefers the longest alternative and throws for patterns with back-references.
    const std::regex& forLength(std::size_t length);

private:
    static constexpr std::size_t longestForStack = 256;

    const std::string pattern_;
    const std::regex::flag_type options_;
    const std::regex expression_;
    std::once_flag longTextsCompiled_;
    std::regex forLongTexts_;
};

/*
 * Matches and replaces text with standard regular expressions that are compiled once per immutable
 * pattern string and kept with it. Options in front of a pattern are cut off and turned into
 * syntax flags before the rest is compiled. A search first gets the wrapper through `regex`, then
 * asks `forLength` for the expression that suits the text. Results are arrays of groups, the whole
 * match first, or null without a match; the replacing functions build a new text instead.
 */
#include "core/text/RegExWrapper.h"

#include "core/containers/BaseArray.h"
#include "core/containers/BaseDictionary.h"
#include "core/text/InlineTextBuffer.h"
#include "core/text/Utf8.h"
#include "core/text/characters.h"

namespace {

using Match = std::match_results<const char*>;
using Syntax = std::regex_constants::syntax_option_type;

/// The length of the options in front of a pattern, both brackets included.
std::size_t lengthOfOptions(std::string_view pattern) {
    // The letter tells options from other groups: "(?i)ab" gives 4, "(?:a)b" gives 0. Without a
    // closing bracket the whole pattern counts as options, so "(?i" gives 3.
    const bool hasOptions = pattern.starts_with("(?") && pattern.size() > 2 && characters::isLetter(pattern[2]);
    return hasOptions ? std::min(pattern.find(')'), pattern.size() - 1) + 1 : 0;
}

Syntax optionsOf(std::string_view pattern) {
    auto options = Syntax(), grammar = Syntax();
    // Brackets and unknown letters fall through to `default`. Flags add up, while of several
    // grammar letters the last one wins.
    for (const char letter : pattern.substr(0, lengthOfOptions(pattern))) {
        switch (letter) {
            case 'E':
                grammar = std::regex::ECMAScript;
                break;
            case 'b':
                grammar = std::regex::basic;
                break;
            case 'x':
                grammar = std::regex::extended;
                break;
            case 'a':
                grammar = std::regex::awk;
                break;
            case 'g':
                grammar = std::regex::grep;
                break;
            case 'e':
                grammar = std::regex::egrep;
                break;
            case 'i':
                options |= std::regex::icase;
                break;
            case 'n':
                options |= std::regex::nosubs;
                break;
            case 'o':
                options |= std::regex::optimize;
                break;
            case 'c':
                options |= std::regex::collate;
                break;
            default:
                break;
        }
    }
    return options | (grammar == Syntax() ? std::regex::ECMAScript : grammar);
}

/// The classic locale remembers each character that a pattern asks it to narrow, without a lock. Once it knows them
/// all, threads only read.
[[maybe_unused]] const bool knowsAllCharacters = [] {
    const auto& characters = std::use_facet<std::ctype<char>>(std::locale::classic());
    for (int code = 0; code < 256; ++code) characters.narrow(static_cast<char>(code), 0);
    return true;
}();

/// Compiled for the classic locale, whatever the host has set.
std::regex compiled(const std::string& pattern, Syntax options) {
    std::regex expression;
    // Must come before `assign`: a new locale discards what was compiled.
    expression.imbue(std::locale::classic());
    expression.assign(pattern, options);
    return expression;
}

BaseTypedArray<BaseString>* groupsOf(const Match& match) {
    auto* groups = make<BaseTypedArray<BaseString>>(static_cast<uint32_t>(match.size()));
    // A group that took no part in the match becomes an empty string, so an index stays equal to
    // the group's number.
    for (const auto& group : match)
        groups->addObject(str({group.first, static_cast<std::size_t>(group.second - group.first)}));
    return groups;
}

}  // namespace

// The members are initialised in the order of their declaration, as `expression_` reads the other
// two: "(?i)ab" is compiled as "ab" with `icase` and the ECMAScript grammar.
RegExWrapper::RegExWrapper(std::string_view pattern)
    : pattern_(pattern.substr(lengthOfOptions(pattern))),
      options_(optionsOf(pattern)),
      expression_(compiled(pattern_, options_)) {}

const std::regex& RegExWrapper::forLength(std::size_t length) {
    if (length <= longestForStack) return expression_;
    // Compiled at the first text of more than 256 bytes; other threads wait for it. If that
    // throws, the next call tries again.
    std::call_once(longTextsCompiled_,
                   [this] { forLongTexts_ = compiled(pattern_, options_ | std::regex_constants::__polynomial); });
    return forLongTexts_;
}

RegExWrapper* BaseString::regex(BaseString* pattern) {
    if (!pattern) return nullptr;
    // A mutable pattern may change later, so its wrapper isn't kept but compiled at each call.
    if (pattern->isMutable()) return make<RegExWrapper>(pattern->view());
    return static_cast<RegExWrapper*>(sideDictionary(pattern)->objectForKeyCreating(
        "_regexp"_S, [pattern] { return make<RegExWrapper>(pattern->view()); }));
}

BaseTypedArray<BaseString>* BaseString::matchRegex(BaseString* string, BaseString* pattern) {
    if (!string || !pattern) return nullptr;
    Match match;
    const char* text = string->bytes_;
    const std::regex& expression = regex(pattern)->forLength(string->length_);
    return std::regex_search(text, text + string->length_, match, expression) ? groupsOf(match) : nullptr;
}

// The match must span the whole text: "b" is found in "abc" by `matchRegex` but gives null here.
BaseTypedArray<BaseString>* BaseString::matchWholeRegex(BaseString* string, BaseString* pattern) {
    if (!string || !pattern) return nullptr;
    Match match;
    const char* text = string->bytes_;
    const std::regex& expression = regex(pattern)->forLength(string->length_);
    return std::regex_match(text, text + string->length_, match, expression) ? groupsOf(match) : nullptr;
}

BaseString* BaseString::replaceRegexMatches(BaseString* string, BaseString* pattern,
                                            const std::function<BaseString*(BaseTypedArray<BaseString>*)>& function) {
    if (!string || !pattern) return string;
    // Chosen by the length of the whole text, so one matcher serves every turn, however short the
    // rest gets.
    const std::regex& expression = regex(pattern)->forLength(string->length_);
    const char *const start = string->bytes_, *const end = start + string->length_;
    InlineTextBuffer text;
    const auto copyTo = [&text](const char*& position, const char* target) {
        text.append({position, static_cast<std::size_t>(target - position)});
        position = target;
    };
    Match match;
    const char* position = start;
    const auto findNext = [&] {
        // Behind the start, the matcher may look at the byte before `position`. Thus "^a" matches
        // only the first letter of "aab".
        const auto flags =
            position == start ? std::regex_constants::match_default : std::regex_constants::match_prev_avail;
        return std::regex_search(position, end, match, expression, flags);
    };
    while (findNext()) {
        BaseAutoreleaseInstance pool;
        copyTo(position, match[0].first);
        BaseTypedArray<BaseString>* groups = groupsOf(match);
        BaseString* replacement = function(groups);
        // Null from the function keeps the matched text; an empty string removes it.
        text.appendString(replacement ? replacement : groups->objectAtIndex(0));
        position = match[0].second;
        // Without the step below, an empty match would be found at the same place forever. With
        // it, "x*" replaced by "-" turns "ab" into "-a-b-".
        if (match.length() > 0) continue;
        // An empty match: go on behind the next character, which stays whole.
        if (position == end) break;
        auto next = static_cast<std::size_t>(position - start);
        utf8::decode(string->view(), next);
        copyTo(position, start + next);
    }
    copyTo(position, end);
    return text.toString();
}

BaseString* BaseString::stringByReplacingRegex(BaseString* string, BaseString* pattern, BaseString* replacement) {
    if (!string || !pattern) return string;
    std::string text;
    const char* start = string->bytes_;
    // The replacement is a format of the standard library: "$1" inserts the first group, "$&" the
    // match, "$$" a dollar sign.
    std::regex_replace(std::back_inserter(text), start, start + string->length_,
                       regex(pattern)->forLength(string->length_), orEmpty(replacement)->utf8());
    return str(text);
}

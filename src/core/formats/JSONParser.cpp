/*
 * Reads JSON by recursive descent: the first character of a value picks the function that reads
 * it, and containers come back to `scanValue` for their items. All functions share one position
 * that moves forward through the text, and a null result travels up through the callers and ends
 * the parse. Unfinished containers keep their items on two shared stacks. The relaxed flag decides
 * at each step which extensions count, and a second flag whether marked strings may become objects
 * of the process.
 */
#include "core/formats/JSONParser.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/formats/escapes.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/remote/HandedOutReferences.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"
#include "core/values/Base64.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"
#include "core/values/UnitText.h"

/// One pass over one text. Every `scan` function returns null where the text is damaged; nothing reads on after that.
class JSONParser::Parser {
public:
    // The parser points into the text and makes no copy, so the text has to outlive it.
    Parser(std::string_view text, bool isRelaxed)
        : next_(text.data()), end_(text.data() + text.size()), isRelaxed_(isRelaxed) {}

    BaseObject* scanValue();
    void skipBlanks();
    bool isAtEnd() const { return next_ == end_; }
    const char* next() const { return next_; }

    bool followsReferences = true;

private:
    // `HasBadItem` means that the item itself could not be read, `IsBroken` that a comma or
    // bracket is missing or the nesting is too deep.
    enum class List { Closed, HasBadItem, IsBroken };
    template <class ScanItem>
    List scanList(char closingBracket, ScanItem scanItem);
    BaseObject* scanArray();
    BaseObject* scanDictionary();
    bool scanMember();
    BaseString* scanKey();
    BaseString* sharedKey(std::string_view text);

    BaseObject* scanNumber();
    BaseObject* scanRealNumber();
    BaseObject* scanString();
    std::string_view takePlainText();
    BaseString* scanStringConstant();
    BaseObject* valueOfMarkedString(BaseString* string);

    void skipComment();
    bool isAt(char c) const { return next_ != end_ && *next_ == c; }
    // The moved pointer is not null, so the result is true just when the character was there.
    bool take(char c) { return isAt(c) && ++next_; }
    bool take(std::string_view word) {
        if (!rest().starts_with(word)) return false;
        next_ += word.size();
        return true;
    }
    std::string_view rest() const { return {next_, end_}; }
    /// Passes the characters that belong to a word.
    std::string_view takeWord() {
        const char* start = next_;
        while (next_ != end_ && characters::isWord(*next_)) ++next_;
        return {start, next_};
    }

    // Bounds the recursion and with it the use of the call stack: 512 containers may be open at
    // once, the next one is refused.
    static constexpr int deepestNesting = 512;

    const char* next_;
    const char* const end_;
    const bool isRelaxed_;
    bool mayHaveCommentEnd_ = true;  ///< there may be a "*/" ahead: searched in vain only once
    // Counts the open containers. A failed list leaves it raised, which doesn't matter as the
    // parse ends there.
    int depth_ = 0;
    // What the containers around the current position hold so far; each is made when all its items are known.
    std::vector<BaseObject*> items_;
    std::vector<DictionaryEntry> entries_;
    /// Keys recur, so most are made once. A place keeps the first key that falls on it.
    std::array<Retained<BaseString>, 128> sharedKeys_;
};

BaseObject* JSONParser::parse(std::string_view text, bool relaxed, bool followsReferences) {
    if (text.empty()) return nullptr;
    Parser parser(text, relaxed);
    parser.followsReferences = followsReferences;
    BaseObject* root = parser.scanValue();
    if (!root) {
        logError("Invalid JSON string");
        return nullptr;
    }
    // Blanks, and comments in relaxed text, may follow the root, but nothing else: "[1] x" fails
    // at position 4.
    parser.skipBlanks();
    if (parser.isAtEnd()) return root;
    logError("unknown extra token at position %u", static_cast<uint64_t>(parser.next() - text.data()));
    return nullptr;
}

BaseObject* JSONParser::parseJSON(BaseString* text, bool relaxed) {
    return text ? parse(text->view(), relaxed) : nullptr;
}

BaseObject* JSONParser::parseJSON(BaseBuffer* bytes, bool relaxed) {
    BaseAutoreleaseInstance pool;
    // The pool bounds the life of what is made while reading, and `keep` carries the root out of
    // it.
    return bytes ? pool.keep(parse(bytes->view(), relaxed)) : nullptr;
}

BaseObject* JSONParser::parseForeignJSON(BaseString* text) { return text ? parse(text->view(), true, false) : nullptr; }

BaseObject* JSONParser::parseForeignJSON(BaseBuffer* bytes) {
    return bytes ? parse(bytes->view(), true, false) : nullptr;
}

BaseObject* JSONParser::Parser::scanValue() {
    skipBlanks();
    if (next_ == end_) return nullptr;
    switch (*next_) {
        case '{':
            return scanDictionary();
        case '[':
            return scanArray();
        case '"':
            return scanString();
        case '\'':
            return isRelaxed_ ? scanString() : nullptr;
        case 't':
            // What follows the word is left to the caller: in "truex" the value is read, and then
            // the "x" is refused as neither comma, bracket nor end.
            return take("true") ? BaseNumber::numberWithBool(true) : nullptr;
        case 'f':
            return take("false") ? BaseNumber::numberWithBool(false) : nullptr;
        case 'n':
            return take("null") ? BaseNull::sharedInstance() : nullptr;
        default:
            // This also covers the relaxed words for NaN and infinity, and refuses any other
            // character.
            return scanNumber();
    }
}

void JSONParser::Parser::skipBlanks() {
    while (next_ != end_) {
        const char c = *next_;
        if (c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f')
            ++next_;
        else if (c == '/' && isRelaxed_ && end_ - next_ > 1 && (next_[1] == '/' || next_[1] == '*'))
            skipComment();
        else
            return;
    }
}

/// Passes a comment; of one that doesn't end, its first two characters.
void JSONParser::Parser::skipComment() {
    const bool isLine = next_[1] == '/';
    next_ += 2;
    if (isLine) {
        // Without a line break `find` gives `npos`, and the minimum then leads to the end of the
        // text. A line break that is found stays for `skipBlanks`.
        next_ += std::min(rest().find('\n'), rest().size());
    } else if (mayHaveCommentEnd_) {
        const std::size_t length = rest().find("*/");
        mayHaveCommentEnd_ = length != std::string_view::npos;
        if (mayHaveCommentEnd_) next_ += length + 2;
    }
}

// Containers

/// Reads items up to the closing bracket; the opening one comes next.
template <class ScanItem>
JSONParser::Parser::List JSONParser::Parser::scanList(char closingBracket, ScanItem scanItem) {
    if (depth_ == deepestNesting) {
        logError("more than %d levels of nesting", deepestNesting);
        return List::IsBroken;
    }
    ++depth_;
    ++next_;
    skipBlanks();
    while (!take(closingBracket)) {
        if (!scanItem()) return List::HasBadItem;
        skipBlanks();
        // The loop condition takes the bracket, so there is one way out for empty and filled
        // lists.
        if (isAt(closingBracket)) continue;
        if (!take(',')) return List::IsBroken;
        skipBlanks();
        // The item before was followed by a comma, so "[1,]" ends here in strict text, while
        // relaxed text closes the list.
        if (isAt(closingBracket) && !isRelaxed_) return List::IsBroken;
    }
    --depth_;
    return List::Closed;
}

BaseObject* JSONParser::Parser::scanArray() {
    BaseAutoreleaseInstance pool;
    // Items of this array begin here, above those of the arrays around it. In "[1,[2,3],4]" the
    // inner array starts at 1, the stack grows to 1, 2, 3 and is cut back to one item before the
    // outer array adds the inner one.
    const std::size_t first = items_.size();
    const auto scanItem = [&] {
        BaseObject* item = scanValue();
        items_.push_back(item);
        return item;
    };
    if (scanList(']', scanItem) != List::Closed) {
        logError("unexpected end of array");
        return nullptr;
    }
    // The start is kept as an index and not as a pointer because the vector may have moved while
    // it grew.
    BaseArray* array = BaseArray::arrayWithObjects(items_.data() + first, static_cast<uint32_t>(items_.size() - first));
    items_.resize(first);
    return pool.keep(array);
}

BaseObject* JSONParser::Parser::scanDictionary() {
    BaseAutoreleaseInstance pool;
    const std::size_t first = entries_.size();
    const List list = scanList('}', [&] { return scanMember(); });
    // A bad member gets no message here, so one damaged spot deep inside is not reported again by
    // each dictionary around it.
    if (list == List::IsBroken) logError("unexpected end of dictionary");
    if (list != List::Closed) return nullptr;
    // The last of equal keys counts, and a new dictionary keeps the first that it is given.
    std::reverse(entries_.begin() + static_cast<std::ptrdiff_t>(first), entries_.end());
    // From {"a":1,"b":2,"a":3} the reversed entries are a:3, b:2, a:1, so "a" becomes 3.
    BaseDictionary* dictionary =
        BaseDictionary::dictionaryWithEntries(entries_.data() + first, static_cast<uint32_t>(entries_.size() - first));
    entries_.resize(first);
    return pool.keep(dictionary);
}

bool JSONParser::Parser::scanMember() {
    BaseString* key = scanKey();
    skipBlanks();
    if (!key || !take(':')) return false;
    BaseObject* value = scanValue();
    // The entry is added after its value is complete, when the entries of inner dictionaries are
    // off the stack again. A null value may be added too, but the false result then ends the
    // parse.
    entries_.push_back({key, value});
    return value;
}

BaseString* JSONParser::Parser::scanKey() {
    if (isAt('"') || (isRelaxed_ && isAt('\''))) {
        const std::string_view text = takePlainText();
        // The test is on the pointer, not on the length: an empty key "" has a pointer into the
        // text, while a text with escapes or without an end gives a null one.
        return text.data() ? sharedKey(text) : scanStringConstant();
    }
    const std::string_view word = isRelaxed_ ? takeWord() : std::string_view();
    return word.empty() ? nullptr : sharedKey(word);
}

BaseString* JSONParser::Parser::sharedKey(std::string_view text) {
    // The hash picks one of 128 places. The text is still compared, since different keys can share
    // a place; the later one of them is then made anew each time it occurs.
    Retained<BaseString>& place = sharedKeys_[hashBytes(text.data(), text.size()) % sharedKeys_.size()];
    if (place && place->view() == text) return place;
    BaseString* key = str(text);
    if (!place) place = key;
    return key;
}

// Numbers

BaseObject* JSONParser::Parser::scanNumber() {
    // Steps over a minus sign, if there is one, to see whether a digit follows. `scanValue` has
    // made sure that there is a character to look at.
    const char* firstDigit = next_ + (*next_ == '-');
    if (firstDigit == end_ || !characters::isDigit(*firstDigit)) {
        if (!isRelaxed_) return nullptr;
        constexpr double infinity = std::numeric_limits<double>::infinity();
        if (take("NaN")) return BaseNumber::numberWithDouble(std::numeric_limits<double>::quiet_NaN());
        if (take("Infinity")) return BaseNumber::numberWithDouble(infinity);
        return take("-Infinity") ? BaseNumber::numberWithDouble(-infinity) : nullptr;
    }
    int64_t integer = 0;
    const auto [end, error] = std::from_chars(next_, end_, integer);
    // The integer ends before one of these in "12.5", "1e3" or "5_km", so the number has to be
    // read as a real one.
    const bool isReal = end != end_ && (*end == '.' || *end == 'e' || *end == 'E' || *end == '_');
    // An integer beyond 64 bits, such as 9223372036854775808, also goes this way. `next_` still
    // stands at the sign or first digit, so the number is read again from its start.
    if (error != std::errc() || isReal) return scanRealNumber();
    next_ = end;
    return BaseNumber::numberWithInteger(integer);
}

BaseObject* JSONParser::Parser::scanRealNumber() {
    const auto number = numberText::scanDouble(rest());
    next_ += number->length;
    // In strict text the underscore stays unread, and the caller refuses it.
    if (!isRelaxed_ || !take('_')) return BaseNumber::numberWithDouble(number->value);

    const char* name = next_;
    const auto isInName = [&](const char* c) {
        if (*c == '/') return c + 1 != end_ && characters::isLetter(c[1]);
        return !characters::isBlank(*c) && *c != ',' && *c != ']' && *c != '}';
    };
    while (next_ != end_ && isInName(next_)) ++next_;
    // The number is stored in the base unit of its kind, not in the unit as written. A name that
    // yields the scalar kind damages the text.
    const NamedUnit unit = unitForName({name, next_});
    return unit.kind == unitKind::Scalar ? nullptr
                                         : BaseNumber::numberWithDouble(number->value * unit.unit->toBase, unit.kind);
}

// Strings

BaseObject* JSONParser::Parser::scanString() {
    const std::string_view text = takePlainText();
    BaseString* string = text.data() ? str(text) : scanStringConstant();
    if (!isRelaxed_ || !string) return string;
    // Bytes may be written as a string with "_b64" behind it; any other word there is refused.
    if (take('_')) {
        skipBlanks();
        return takeWord() == "b64" ? base64DecodeString(string)->mutableCopy() : nullptr;
    }
    return string->view().starts_with('\033') ? valueOfMarkedString(string) : string;
}

/// Behind an escape character, bytes and references travel as strings.
BaseObject* JSONParser::Parser::valueOfMarkedString(BaseString* string) {
    std::string_view content = string->view();
    // A string with a mark but no closing bracket is plain text, not damage.
    if (!content.ends_with(')')) return string;
    content.remove_suffix(1);
    constexpr std::string_view bytesMark = "\033B64(", referenceMark = "\033OBJ(0x";
    // "\033B64(QUJD)" gives the three bytes "ABC".
    if (content.starts_with(bytesMark)) return base64DecodeString(str(content.substr(bytesMark.size())))->mutableCopy();
    if (!followsReferences || !content.starts_with(referenceMark)) return string;

    uintptr_t address = 0;
    const auto [end, error] =
        std::from_chars(content.data() + referenceMark.size(), content.data() + content.size(), address, 16);
    // The hexadecimal digits must fill all of the space up to the bracket: "1f4" is taken as 500,
    // "1f4z" is refused.
    if (error != std::errc() || end != content.data() + content.size()) return nullptr;
    // The number is not used as a pointer here but looked up among the references that were handed
    // out.
    return HandedOutReferences::objectAt(reinterpret_cast<const void*>(address));
}

/// What stands between the next two quotes if it holds no escapes, as in most strings; else nothing, and stays.
std::string_view JSONParser::Parser::takePlainText() {
    const char quote = *next_;
    const char* start = next_ + 1;
    const char* end = start;
    while (end != end_ && *end != quote && *end != '\\') ++end;
    // `next_` has not moved yet, so `scanStringConstant` can start again at the opening quote.
    if (end == end_ || *end != quote) return {};
    next_ = end + 1;
    return {start, end};
}

BaseString* JSONParser::Parser::scanStringConstant() {
    const char quote = *next_++;
    InlineTextBuffer text;
    while (next_ != end_ && *next_ != quote) {
        if (*next_ != '\\') {
            text.appendByte(*next_++);
            continue;
        }
        if (++next_ == end_) {
            logError("unexpected end of escape sequence in constant string");
            return nullptr;
        }
        // `appendEscape` doesn't know this escape, so it is handled before the call.
        if (isRelaxed_ && take('\'')) {
            text.appendByte('\'');
            continue;
        }
        std::size_t length = 0;
        // `appendEscape` counts from the start of `rest()`, so `length` becomes the size of the
        // escape behind its backslash. The form with "U" and 8 digits is not JSON and is held back
        // in strict text.
        const Escape escape = isAt('U') && !isRelaxed_ ? Escape::Unknown : appendEscape(text, rest(), length);
        if (escape == Escape::Unknown) logError("unexpected esc sequence in constant string");
        if (escape != Escape::Read) return nullptr;
        next_ += length;
    }
    // The loop ends at the quote or at the end of the text, so a failure here means that the quote
    // is missing.
    if (take(quote)) return text.toString();
    logError("unexpected end of constant string");
    return nullptr;
}

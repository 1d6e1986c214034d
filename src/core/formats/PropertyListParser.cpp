/*
 * Reads a property list in three steps that must follow each other: the header up to the plist
 * tag, one root value, and the closing tag with nothing but blanks behind it. Values are
 * recognised by comparing tags literally at the current position, and containers call `scanValue`
 * again for their contents. Each step moves the shared position forward, and null or false passes
 * up to end the parse. Strings resolve backslash escapes by the same function as JSON.
 */
#include "core/formats/PropertyListParser.h"

#include "core/containers/BaseDictionary.h"
#include "core/formats/escapes.h"
#include "core/logging/log.h"
#include "core/text/numberText.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"

/// One pass over one text. Every `scan` function returns null where the text is damaged; nothing reads on after that.
class PropertyListParser::Parser {
public:
    // Holds a view of the text, so the buffer behind it has to live as long as the parser.
    explicit Parser(std::string_view text) : text_(text) {}

    bool skipHeader();
    BaseObject* scanValue();
    bool scanEnd();

private:
    BaseObject* scanDictionary();
    BaseObject* scanArray();
    BaseString* scanKey();
    BaseObject* scanNumber();
    BaseString* scanStringConstant(std::string_view closingTag);
    BaseObject* scanDataConstant();

    // With nothing but blanks left, the search gives `npos`, and the minimum turns that into the
    // end of the text, which keeps `rest()` within its range.
    void skipBlanks() { position_ = std::min(text_.find_first_not_of(" \t\n\f\r", position_), text_.size()); }
    std::string_view rest() const { return text_.substr(position_); }
    bool take(std::string_view tag) {
        if (!rest().starts_with(tag)) return false;
        position_ += tag.size();
        return true;
    }
    /// "<true/>" or, as this library writes it, "<true />".
    bool takeEmptyElement(std::string_view name);

    // Bounds the recursion through `scanValue`: the 513th open container is refused.
    static constexpr int deepestNesting = 512;

    const std::string_view text_;
    std::size_t position_ = 0;
    int depth_ = 0;
};

BaseObject* PropertyListParser::parsePropertyList(BaseBuffer* bytes) {
    if (!bytes) return nullptr;
    Parser parser(bytes->view());
    BaseObject* root = parser.skipHeader() ? parser.scanValue() : nullptr;
    return root && parser.scanEnd() ? root : nullptr;
}

/// Passes all tags up to the one that begins the property list.
bool PropertyListParser::Parser::skipHeader() {
    // The declaration has to be at the very first byte; even a blank before it is refused.
    if (!text_.starts_with("<?xml")) return false;
    while (true) {
        skipBlanks();
        // A tag is taken to end at the next ">", whatever stands inside it, so the declaration, a
        // document type and the attributes of the plist tag are passed unread.
        const std::size_t end = text_.find('>', position_);
        if (!rest().starts_with('<') || end == std::string_view::npos) return false;
        const bool isListTag = rest().starts_with("<plist");
        position_ = end + 1;
        // Leaves the position behind the plist tag, where `scanValue` begins.
        if (isListTag) return true;
    }
}

bool PropertyListParser::Parser::scanEnd() {
    skipBlanks();
    if (!take("</plist>")) return false;
    skipBlanks();
    return position_ == text_.size();
}

bool PropertyListParser::Parser::takeEmptyElement(std::string_view name) {
    const std::size_t start = position_;
    if (take("<") && take(name)) {
        skipBlanks();
        if (take("/>")) return true;
    }
    // The start of "<dict>" also fits the name "dict", so the position has to go back for the
    // comparison with the full opening tag.
    position_ = start;
    return false;
}

BaseObject* PropertyListParser::Parser::scanValue() {
    skipBlanks();
    if (takeEmptyElement("true")) return BaseNumber::numberWithBool(true);
    if (takeEmptyElement("false")) return BaseNumber::numberWithBool(false);
    if (takeEmptyElement("dict")) return make<BaseDictionary>();
    if (takeEmptyElement("array")) return make<BaseArray>();
    if (takeEmptyElement("string")) return ""_S;
    // For strings, data and numbers the opening tag is passed here and the closing one by the
    // function called.
    if (take("<string>")) return scanStringConstant("</string>");
    if (take("<data>")) return scanDataConstant();
    if (take("<integer>") || take("<real>")) return scanNumber();

    const bool isDictionary = take("<dict>");
    if (!isDictionary && !take("<array>")) return nullptr;
    // Empty elements such as "<dict/>" have returned above and do not count as a level.
    if (depth_ == deepestNesting) {
        logError("more than %d levels of nesting", deepestNesting);
        return nullptr;
    }
    ++depth_;
    BaseObject* container = isDictionary ? scanDictionary() : scanArray();
    --depth_;
    return container;
}

BaseObject* PropertyListParser::Parser::scanDictionary() {
    auto* dictionary = make<BaseDictionary>();
    // Blanks are passed before each look for the closing tag, so a container may hold nothing but
    // blanks.
    for (skipBlanks(); !take("</dict>"); skipBlanks()) {
        // Each member gets its own pool, so that temporary objects do not pile up over a long
        // dictionary. The dictionary itself is made outside of it and outlives each round.
        BaseAutoreleaseInstance pool;
        BaseString* key = scanKey();
        if (!key) {
            logError("parse error in dictionary");
            return nullptr;
        }
        BaseObject* value = scanValue();
        if (!value) return nullptr;
        dictionary->setObjectForKey(value, key);
    }
    return dictionary;
}

BaseObject* PropertyListParser::Parser::scanArray() {
    auto* array = make<BaseArray>();
    for (skipBlanks(); !take("</array>"); skipBlanks()) {
        BaseAutoreleaseInstance pool;
        // This relies on `addObject` answering false for the null that `scanValue` gives for
        // damaged text; otherwise the loop would go on.
        if (array->addObject(scanValue())) continue;
        logError("unexpected end of array %S", rest().substr(0, 10));
        return nullptr;
    }
    return array;
}

BaseString* PropertyListParser::Parser::scanKey() { return take("<key>") ? scanStringConstant("</key>") : nullptr; }

BaseObject* PropertyListParser::Parser::scanNumber() {
    const auto number = numberText::scanDouble(rest());
    if (!number) return nullptr;
    position_ += number->length;
    // Either closing tag ends either kind of number, and "<integer>42</integer>" gives the
    // floating number 42.
    return take("</integer>") || take("</real>") ? BaseNumber::numberWithDouble(number->value) : nullptr;
}

BaseString* PropertyListParser::Parser::scanStringConstant(std::string_view closingTag) {
    InlineTextBuffer result;
    // The closing tag is looked for before each character, so a "<" that doesn't begin this tag is
    // part of the string.
    while (!take(closingTag)) {
        if (position_ == text_.size()) {
            logError("unexpected end of constant string");
            return nullptr;
        }
        const char c = text_[position_++];
        if (c != '\\') {
            result.appendByte(c);
            continue;
        }
        // The position stands behind the backslash already, as `appendEscape` asks, and is moved
        // on by it directly.
        const Escape escape = appendEscape(result, text_, position_);
        if (escape == Escape::Read) continue;
        if (escape == Escape::Unknown) logError("unexpected esc sequence in constant string");
        if (escape == Escape::Damaged) logError("unexpected end of escape sequence in constant string");
        return nullptr;
    }
    return result.toString();
}

BaseObject* PropertyListParser::Parser::scanDataConstant() {
    // The first closing tag ends the data. The bytes before it are passed on undecoded, and none
    // at all give an empty buffer.
    const std::size_t length = rest().find("</data>");
    if (length == std::string_view::npos) {
        logError("unexpected end of constant string");
        return nullptr;
    }
    const std::string_view content = rest().substr(0, length);
    position_ += length + std::string_view("</data>").size();
    return BaseBuffer::bufferWithBytes(content.data(), content.size());
}

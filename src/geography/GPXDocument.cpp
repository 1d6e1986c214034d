/*
 * Turns a GPX file into nested dictionaries in three steps: the bytes become one string whatever
 * their encoding, tinyxml2 parses it, and the read functions copy texts and attributes out of the
 * element tree. Each reader gets an element and the place to write to, either a dictionary or a
 * Section, and hands both on to the readers of the inner elements. Namespace prefixes have to be
 * gone before the first reader runs, since the readers look elements up by their plain names. The
 * element tree lives only as long as loadFromFile runs.
 */
#include "geography/GPXDocument.h"

#include <tinyxml2.h>

#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/text/Utf8.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

using Element = tinyxml2::XMLElement;

// The text of the file. The parser reads UTF-8 alone

enum class Encoding { UTF8, UTF16LittleEndian, UTF16BigEndian, Western, WesternWithEuro };

/// By the first bytes, else by the XML declaration.
Encoding encodingOf(std::string_view bytes) {
    using namespace std::string_view_literals;
    // Without a byte order mark, the zero byte beside the first "<" tells the order: 3C 00 is
    // little endian. The sv suffix is needed to keep that zero, where a plain C string would end.
    if (bytes.starts_with("\xFF\xFE"sv) || bytes.starts_with("<\0"sv)) return Encoding::UTF16LittleEndian;
    if (bytes.starts_with("\xFE\xFF"sv) || bytes.starts_with("\0<"sv)) return Encoding::UTF16BigEndian;
    // Lower case makes the comparison independent of spelling. Without any ">" the whole text is
    // searched.
    const std::string_view declaration = str(bytes.substr(0, bytes.find('>')))->lowercaseString()->view();
    const auto names = [=](const char* encoding) { return declaration.find(encoding) != declaration.npos; };
    if (names("iso-8859-15")) return Encoding::WesternWithEuro;
    // The closing quote is part of what is searched for: without it, "iso-8859-10" would pass as
    // Western too.
    const bool isWestern = names("iso-8859-1\"") || names("iso-8859-1'") || names("windows-1252");
    return isWestern ? Encoding::Western : Encoding::UTF8;
}

/// Files that call themselves ISO-8859-1 often have the further characters of Windows too.
char16_t westernCharacter(uint8_t byte) {
    static constexpr char16_t from0x80[] =
        u"\u20AC\u0081\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152"
        u"\u008D\u017D\u008F\u0090\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122"
        u"\u0161\u203A\u0153\u009D\u017E\u0178";
    // The table covers 32 bytes: 0x80 takes index 0, the euro sign, and 0x9F index 31, U+0178. All
    // other bytes equal their code points.
    return byte >= 0x80 && byte < 0xA0 ? from0x80[byte - 0x80] : byte;
}

/// ISO-8859-15 differs from ISO-8859-1 in these alone.
char16_t westernCharacterWithEuro(uint8_t byte) {
    constexpr std::pair<uint8_t, char16_t> differences[] = {{0xA4, u'\u20AC'}, {0xA6, u'\u0160'}, {0xA8, u'\u0161'},
                                                            {0xB4, u'\u017D'}, {0xB8, u'\u017E'}, {0xBC, u'\u0152'},
                                                            {0xBD, u'\u0153'}, {0xBE, u'\u0178'}};
    for (const auto& [code, character] : differences)
        if (byte == code) return character;
    return westernCharacter(byte);
}

/// Many a file says that it is UTF-8, and isn't: what can't be read so is Western.
BaseString* textFromUTF8(std::string_view bytes) {
    std::string text;
    for (std::size_t position = 0; position < bytes.size();) {
        const std::size_t start = position;
        if (utf8::decode(bytes, position).fault == utf8::Fault::None) {
            // What decodes is copied byte for byte, not encoded again.
            text += bytes.substr(start, position - start);
            continue;
        }
        char character[6];
        text.append(character, utf8::encode(westernCharacter(static_cast<uint8_t>(bytes[start])), character));
        // Wherever decode left the position, just one byte counts as Western and reading resumes
        // behind it. In "caf\xE9 au", E9 becomes U+00E9 and the blank after it is still read as
        // itself.
        position = start + 1;
    }
    return str(text);
}

BaseString* textFrom(std::string_view bytes) {
    const Encoding encoding = encodingOf(bytes);
    if (encoding == Encoding::UTF8) return textFromUTF8(bytes);
    const auto byteAt = [=](std::size_t i) { return static_cast<uint8_t>(bytes[i]); };
    std::u16string units;
    if (encoding == Encoding::Western || encoding == Encoding::WesternWithEuro) {
        // One byte gives one UTF-16 unit here, as no character of either table lies beyond U+FFFF.
        const auto character = encoding == Encoding::Western ? westernCharacter : westernCharacterWithEuro;
        for (std::size_t i = 0; i < bytes.size(); ++i) units += character(byteAt(i));
    } else {
        // Where the high byte lies within a pair; the low one is at 1 - high. Little endian 3C 00
        // gives 0x00 << 8 | 0x3C, the "<". A single byte left over at the end is dropped.
        const std::size_t high = encoding == Encoding::UTF16LittleEndian ? 1 : 0;
        for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
            units += static_cast<char16_t>(byteAt(i + high) << 8 | byteAt(i + 1 - high));
        if (units.starts_with(u'\uFEFF')) units.erase(0, 1);
    }
    return BaseString::stringWithUTF16(units.data(), static_cast<int64_t>(units.size()));
}

/// Where the file's own elements are written with a prefix, as "gpx:rte", takes that away. Others keep theirs.
void dropPrefix(Element* element, std::string_view prefix) {
    // With true, tinyxml2 keeps the pointer instead of copying the name. It points into the old
    // name, whose characters the document holds, so "gpx:rte" becomes "rte" in place.
    if (std::string_view(element->Name()).starts_with(prefix)) element->SetName(element->Name() + prefix.size(), true);
    for (Element* child = element->FirstChildElement(); child; child = child->NextSiblingElement())
        dropPrefix(child, prefix);
}

/// Null for a document of another kind.
const Element* gpxElementOf(tinyxml2::XMLDocument& document) {
    if (Element* const root = document.RootElement()) {
        const std::string_view name = root->Name();
        // The prefix keeps its colon: "gpx:gpx" has 7 characters, and without the last 3 "gpx:"
        // remains.
        if (name.ends_with(":gpx")) dropPrefix(root, std::string(name.substr(0, name.size() - 3)));
    }
    return document.FirstChildElement("gpx");
}

// What it says

/// The part of the result that an element fills: a dictionary, and the keys that lead from there to the one that takes
/// the element's names. These dictionaries come into being with their first value.
class Section {
public:
    explicit Section(BaseDictionary* dictionary) : dictionary_(dictionary) {}

    // Only the copy gets the further key and no dictionary is made yet, so the caller can go on
    // using its own section for the siblings.
    Section at(const char* name) const {
        Section inner = *this;
        inner.keys_.push_back(name);
        return inner;
    }

    /// False, with nothing stored, without a text.
    bool store(const char* name, const char* text) const {
        if (!text) return false;
        BaseAutoreleaseInstance pool;
        BaseDictionary* target = dictionary_;
        for (const char* key : keys_)
            if (target) target = target->dictionaryForKeyCreating(str(key));
        if (target) target->setObjectForKey(text, str(name));
        // Tells whether there was a text, not whether a dictionary took it. Callers use this to
        // stop at a missing attribute or to descend into children.
        return true;
    }
    bool storeAttribute(const Element* element, const char* name) const {
        return store(name, element->Attribute(name));
    }
    void storeTexts(const Element* element, std::initializer_list<const char*> names) const {
        for (const char* name : names) store(name, textOf(element, name));
    }

    // A missing child and one without text both give null, which store then skips.
    static const char* textOf(const Element* parent, const char* name) {
        const Element* const child = parent->FirstChildElement(name);
        return child ? child->GetText() : nullptr;
    }

private:
    BaseDictionary* dictionary_;
    // Borrowed pointers: literals, or names of elements in flatten. A section must therefore not
    // outlive the parsed document.
    std::vector<const char*> keys_;
};

void readTime(const Element* parent, const Section& section) {
    if (const char* text = Section::textOf(parent, "time"))
        section.store("time", make<BaseDate>(str(text))->stringWithFormat(0)->utf8());
}

// Takes the first link alone, and renames on the way: the child "type" becomes "mime" and the
// attribute "href" becomes "url".
void readLink(const Element* parent, const Section& section) {
    const Element* const link = parent->FirstChildElement("link");
    if (!link) return;
    const Section target = section.at("link");
    target.storeTexts(link, {"text"});
    target.store("mime", Section::textOf(link, "type"));
    target.store("url", link->Attribute("href"));
}

/// Elements without a text of their own open a level.
void flatten(const Element* element, const Section& section) {
    // An element with a text ends the descent, even if it has children as well. Attributes are not
    // read here.
    if (section.store(element->Name(), element->GetText())) return;
    for (const Element* child = element->FirstChildElement(); child; child = child->NextSiblingElement())
        flatten(child, section.at(element->Name()));
}

void readExtensions(const Element* parent, const Section& section) {
    // Starts at the element itself, not at its children, so its own name becomes a level. Callers
    // whose section already ends in "extensions" thus get that name twice.
    if (const Element* const extensions = parent->FirstChildElement("extensions")) flatten(extensions, section);
}

/// Stores an array with one dictionary per child of that name, each filled by the reader.
void readAll(const Element* parent, const char* childName, BaseDictionary* target, BaseString* key,
             void (*read)(const Element*, BaseDictionary*)) {
    // Made before the pools of the loop, so that it outlives them. It is stored even without any
    // matching child, as an empty array.
    auto* const items = make<BaseArray>();
    for (const Element* child = parent->FirstChildElement(childName); child;
         child = child->NextSiblingElement(childName)) {
        // Temporary objects go after each child, which keeps memory low in tracks with many
        // points. The array has taken the item by then.
        BaseAutoreleaseInstance pool;
        auto* const item = make<BaseDictionary>();
        read(child, item);
        items->addObject(item);
    }
    target->setObjectForKey(items, key);
}

void readPoint(const Element* point, BaseDictionary* target) {
    const Section section(target);
    // Without "lat" the dictionary stays empty, without "lon" it has "lat" alone. readAll adds it
    // in either case, so the indices still match the order in the file.
    if (!section.storeAttribute(point, "lat") || !section.storeAttribute(point, "lon")) return;
    section.storeTexts(point, {"ele", "magvar", "geoidheight", "name", "cmt", "desc", "src", "sym", "type", "fix",
                               "sat", "hdop", "vdop", "pdop", "ageofdgpsdata", "dgpsid"});
    readTime(point, section);
    readLink(point, section);
    readExtensions(point, section);
}

/// What routes and tracks have in common.
void readHead(const Element* path, BaseDictionary* target) {
    const Section section(target);
    section.storeTexts(path, {"name", "cmt", "desc", "src", "number", "type"});
    readLink(path, section);
    readExtensions(path, section.at("extensions"));
}

void readRoute(const Element* route, BaseDictionary* target) {
    readHead(route, target);
    readAll(route, "rtept", target, "waypoints"_S, readPoint);
}

void readSegment(const Element* segment, BaseDictionary* target) {
    readExtensions(segment, Section(target).at("extensions"));
    readAll(segment, "trkpt", target, "waypoints"_S, readPoint);
}

// Three calls of readAll nest here, so the first latitude of a file's first track lies at
// tracks[0].segments[0].waypoints[0].lat.
void readTrack(const Element* track, BaseDictionary* target) {
    readHead(track, target);
    readAll(track, "trkseg", target, "segments"_S, readSegment);
}

void readAuthor(const Element* author, const Section& section) {
    section.storeTexts(author, {"name"});
    const Element* const email = author->FirstChildElement("email");
    const char* const id = email ? email->Attribute("id") : nullptr;
    const char* const domain = email ? email->Attribute("domain") : nullptr;
    if (!id || !domain) return;
    // GPX splits an address into two attributes; the result has it as one text.
    section.store("email", formatted("%s@%s", id, domain)->utf8());
    readLink(author, section);
}

void readMetadata(const Element* metadata, const Section& section) {
    section.storeTexts(metadata, {"name", "desc", "keywords"});
    if (const Element* const author = metadata->FirstChildElement("author")) readAuthor(author, section.at("author"));
    if (const Element* const copyright = metadata->FirstChildElement("copyright")) {
        // Both sections lead to one dictionary: the second walk finds what the first created. The
        // author is an attribute in GPX, the other two are child elements.
        section.at("copyright").storeTexts(copyright, {"year", "license"});
        section.at("copyright").storeAttribute(copyright, "author");
    }
    readLink(metadata, section);
    readTime(metadata, section);
    // Stops at the first side that is missing: without "maxlat", the two minima are kept and
    // "maxlon" isn't read.
    if (const Element* const bounds = metadata->FirstChildElement("bounds"))
        for (const char* side : {"minlat", "minlon", "maxlat", "maxlon"})
            if (!section.at("bounds").storeAttribute(bounds, side)) break;
    readExtensions(metadata, section.at("extensions"));
}

}  // namespace

BaseDictionary* GPXDocument::dictionaryFromFile(BaseString* path) {
    BaseAutoreleaseInstance pool;
    auto* const document = make<GPXDocument>();
    // The pool releases the document along with all else made here; keep carries the dictionary
    // past its end.
    return document->loadFromFile(path) ? pool.keep(document->dictionary()) : nullptr;
}

bool GPXDocument::loadFromFile(BaseString* path) {
    // A new dictionary for each load: two files can't mix, and after a failure dictionary() is
    // empty instead of showing the earlier file.
    dictionary_ = makeRetained<BaseDictionary>();
    const BaseBuffer* const file = BaseFile::contentsAtPath(path);
    if (!file) return false;
    const BaseString* const text = textFrom(file->view());
    // Blanks around a text stay as the file has them, but blanks between two elements make no text
    // node. flatten depends on that: an indented group would otherwise seem to have a text.
    tinyxml2::XMLDocument document(true, tinyxml2::PRESERVE_WHITESPACE);
    if (document.Parse(text->utf8(), text->length()) != tinyxml2::XML_SUCCESS) return false;
    const Element* const gpx = gpxElementOf(document);
    if (!gpx) return false;

    const Section section(dictionary_);
    if (const Element* const metadata = gpx->FirstChildElement("metadata"))
        readMetadata(metadata, section.at("metadata"));
    readAll(gpx, "trk", dictionary_, "tracks"_S, readTrack);
    readAll(gpx, "wpt", dictionary_, "waypoints"_S, readPoint);
    readAll(gpx, "rte", dictionary_, "routes"_S, readRoute);
    readExtensions(gpx, section.at("extensions"));
    // Missing attributes cost a warning, not the document.
    if (!section.storeAttribute(gpx, "version") || !section.storeAttribute(gpx, "creator"))
        logWarning(
            "Application loaded gpx file (%S) which is not fully compliant. Creator and/or version attributes are "
            "missing.",
            path->lastPathComponent());
    for (const char* name : {"xmlns", "xmlns:xsi", "xsi:schemaLocation"}) section.storeAttribute(gpx, name);
    return true;
}

#include "geography/GPXDocument.h"

#include <tinyxml2.h>

#include <memory>

#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/values/BaseDate.h"

namespace {

using Element = tinyxml2::XMLElement;

/// The part of the result that an element fills: a dictionary, and the keys that lead from there to the one that takes
/// the element's names. These dictionaries come into being with their first value.
class Section {
public:
    explicit Section(BaseDictionary* dictionary) : dictionary_(dictionary) {}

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
        return true;
    }
    bool storeAttribute(const Element* element, const char* name) const {
        return store(name, element->Attribute(name));
    }
    void storeTexts(const Element* element, std::initializer_list<const char*> names) const {
        for (const char* name : names) store(name, textOf(element, name));
    }

    static const char* textOf(const Element* parent, const char* name) {
        const Element* const child = parent->FirstChildElement(name);
        return child ? child->GetText() : nullptr;
    }

private:
    BaseDictionary* dictionary_;
    std::vector<const char*> keys_;
};

void readTime(const Element* parent, const Section& section) {
    if (const char* text = Section::textOf(parent, "time"))
        section.store("time", make<BaseDate>(str(text))->stringWithFormat(0)->utf8());
}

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
    if (section.store(element->Name(), element->GetText())) return;
    for (const Element* child = element->FirstChildElement(); child; child = child->NextSiblingElement())
        flatten(child, section.at(element->Name()));
}

void readExtensions(const Element* parent, const Section& section) {
    if (const Element* const extensions = parent->FirstChildElement("extensions")) flatten(extensions, section);
}

/// Stores an array with one dictionary per child of that name, each filled by the reader.
void readAll(const Element* parent, const char* childName, BaseDictionary* target, BaseString* key,
             void (*read)(const Element*, BaseDictionary*)) {
    auto* const items = make<BaseArray>();
    for (const Element* child = parent->FirstChildElement(childName); child;
         child = child->NextSiblingElement(childName)) {
        BaseAutoreleaseInstance pool;
        auto* const item = make<BaseDictionary>();
        read(child, item);
        items->addObject(item);
    }
    target->setObjectForKey(items, key);
}

void readPoint(const Element* point, BaseDictionary* target) {
    const Section section(target);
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
    section.store("email", formatted("%s@%s", id, domain)->utf8());
    readLink(author, section);
}

void readMetadata(const Element* metadata, const Section& section) {
    section.storeTexts(metadata, {"name", "desc", "keywords"});
    if (const Element* const author = metadata->FirstChildElement("author")) readAuthor(author, section.at("author"));
    if (const Element* const copyright = metadata->FirstChildElement("copyright")) {
        section.at("copyright").storeTexts(copyright, {"year", "license"});
        section.at("copyright").storeAttribute(copyright, "author");
    }
    readLink(metadata, section);
    readTime(metadata, section);
    if (const Element* const bounds = metadata->FirstChildElement("bounds"))
        for (const char* side : {"minlat", "minlon", "maxlat", "maxlon"})
            if (!section.at("bounds").storeAttribute(bounds, side)) break;
    readExtensions(metadata, section.at("extensions"));
}

}  // namespace

BaseDictionary* GPXDocument::dictionaryFromFile(BaseString* path) {
    BaseAutoreleaseInstance pool;
    auto* const document = make<GPXDocument>();
    return document->loadFromFile(path) ? pool.keep(document->dictionary()) : nullptr;
}

bool GPXDocument::loadFromFile(BaseString* path) {
    dictionary_ = makeRetained<BaseDictionary>();
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenUTF8(path->utf8(), "rb"), std::fclose);
    tinyxml2::XMLDocument document(true, tinyxml2::PRESERVE_WHITESPACE);
    if (!file || document.LoadFile(file.get()) != tinyxml2::XML_SUCCESS) return false;
    const Element* const gpx = document.FirstChildElement("gpx");
    if (!gpx) return false;

    const Section section(dictionary_);
    if (const Element* const metadata = gpx->FirstChildElement("metadata"))
        readMetadata(metadata, section.at("metadata"));
    readAll(gpx, "trk", dictionary_, "tracks"_S, readTrack);
    readAll(gpx, "wpt", dictionary_, "waypoints"_S, readPoint);
    readAll(gpx, "rte", dictionary_, "routes"_S, readRoute);
    readExtensions(gpx, section.at("extensions"));
    if (!section.storeAttribute(gpx, "version") || !section.storeAttribute(gpx, "creator"))
        logWarning(
            "Application loaded gpx file (%S) which is not fully compliant. Creator and/or version attributes are "
            "missing.",
            path->lastPathComponent());
    for (const char* name : {"xmlns", "xmlns:xsi", "xsi:schemaLocation"}) section.storeAttribute(gpx, name);
    return true;
}

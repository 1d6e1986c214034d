/*
 * Turns the text of a GeoJSON file into a flat list of features, each with a protobuf message for
 * its properties and with checked rings of positions. `readGeoJSON` parses the whole text, then
 * makes one `FeatureReader` per item, which converts the properties first and the geometry after
 * them. Whatever does not fit ends the reading with a `SourceError` that carries the reader's
 * place. Only when the text as a whole can't be used is it scanned again, bracket by bracket, to
 * find the line to report.
 */
#include "datamaker/GeoJSON.h"

#include <algorithm>

#include "core/formats/JSONParser.h"
#include "core/objects/BaseNull.h"
#include "datamaker/sources.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

using Ring = std::vector<BaseGeoPoint>;

/// Reads one feature, and knows where it stands.
class FeatureReader {
public:
    explicit FeatureReader(std::string place) : place(std::move(place)) {}

    ProtobufMessage* attributesOf(BaseDictionary* properties, BaseString* messageClass) const;
    /// The rings of each polygon.
    std::vector<std::vector<Ring>> shapesOf(BaseDictionary* geometry, GeoJSONGeometry expected) const;

    // Begins the message of each error that this reader throws, and goes along with its features
    // for later errors.
    const std::string place;

private:
    BaseGeoPoint positionOf(BaseObject* coordinates) const;
    std::vector<Ring> ringsOf(BaseObject* coordinates) const;
    BaseArray* listOf(BaseObject* coordinates) const;
};

// A JSON null suits any field. Lists are asked for before enumerations, because a repeated
// enumeration comes as a list too. A single enumeration value must be a name that its enumeration
// knows.
bool suits(BaseObject* value, const ProtobufEngine::FieldDefinition& field) {
    if (cast<BaseNull>(value)) return true;
    if (field.repeated) return cast<BaseArray>(value);
    if (field.type == protobuf::FieldType::Enum)
        return cast<BaseString>(value) && ProtobufEngine::sharedInstance()
                                              ->enumerationForName(field.typeName)
                                              .numberForName(cast<BaseString>(value));
    return field.byReference ? cast<BaseString>(value) != nullptr : cast<BaseNumber>(value) != nullptr;
}

ProtobufMessage* FeatureReader::attributesOf(BaseDictionary* properties, BaseString* messageClass) const {
    const ProtobufEngine* codec = ProtobufEngine::sharedInstance();
    // Goes through the fields of the class, not the properties: a property without a field is not
    // checked, and a field without a property is no error.
    for (const auto& [number, field] : codec->getDefinition(messageClass).fields)
        if (BaseObject* value = properties->objectForKey(field.name); value && !suits(value, field))
            throw SourceError(place, std::string(BaseObject::toString(value)->view()) + " is no value for \"" +
                                         field.name->utf8() + "\"");
    // The message is made by a round trip: the dictionary is encoded by the definition of the
    // class, and the bytes are parsed into a new object.
    return codec->parseNewObject(codec->serializeDictionary(properties, messageClass), messageClass);
}

// Both kinds of geometry come back in the same nesting of polygons, rings and positions, so the
// caller needs no cases. A point becomes one polygon of one ring of one position, and a "Polygon"
// a list of one.
std::vector<std::vector<Ring>> FeatureReader::shapesOf(BaseDictionary* geometry, GeoJSONGeometry expected) const {
    const std::string_view type = geometry->stringForKey("type"_S, ""_S)->view();
    BaseObject* coordinates = geometry->objectForKey("coordinates"_S);
    if (expected == GeoJSONGeometry::Points) {
        if (type != "Point") throw SourceError(place, "is no point");
        return {{Ring{positionOf(coordinates)}}};
    }
    if (type == "Polygon") return {ringsOf(coordinates)};
    if (type != "MultiPolygon") throw SourceError(place, "is no polygon");
    std::vector<std::vector<Ring>> polygons;
    for (BaseObject* polygon : *listOf(coordinates)) polygons.push_back(ringsOf(polygon));
    return polygons;
}

// Turns away an empty list as well, so callers can count on a first element.
BaseArray* FeatureReader::listOf(BaseObject* coordinates) const {
    auto* list = cast<BaseArray>(coordinates);
    if (!list || list->count() == 0) throw SourceError(place, "lacks coordinates");
    return list;
}

// GeoJSON puts the longitude first. A third number, the altitude, is ignored. The limits
// themselves, 180 and 90, are allowed.
BaseGeoPoint FeatureReader::positionOf(BaseObject* coordinates) const {
    auto* longitude = cast<BaseNumber>(listOf(coordinates)->objectAtIndex(0));
    auto* latitude = cast<BaseNumber>(listOf(coordinates)->objectAtIndex(1));
    if (!longitude || !latitude || std::abs(longitude->doubleValue()) > 180 || std::abs(latitude->doubleValue()) > 90)
        throw SourceError(place, "has a position that is not on the Earth");
    return {longitude->doubleValue(), latitude->doubleValue()};
}

std::vector<Ring> FeatureReader::ringsOf(BaseObject* coordinates) const {
    std::vector<Ring> rings;
    for (BaseObject* positions : *listOf(coordinates)) {
        Ring& ring = rings.emplace_back();
        for (BaseObject* position : *listOf(positions)) ring.push_back(positionOf(position));
        // The smallest ring is a triangle whose first position is repeated: A B C A has four, and
        // is kept as A B C.
        if (ring.size() < 4 || !ring.front().isEqual(ring.back()))
            throw SourceError(place, "has a ring that is not closed");
        ring.pop_back();
    }
    return rings;
}

/// Where a text that is no JSON goes wrong: at the start of the first feature that can't be read on its own or lacks
/// the comma before it, or else where the features end.
std::size_t offsetOfBadSyntax(std::string_view text) {
    // In {"features":[{ the first two brackets raise the depth to 2, so the third one starts a
    // feature, and the bracket that brings the depth back to 2 ends it.
    constexpr int depthOfFeatures = 2;  // within the collection and its list
    int depth = 0;
    std::size_t start = 0, endOfLast = 0;
    bool isInString = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char character = text[i];
        // Skips the escaped character, so that \" does not end a string. Brackets within strings
        // must not change the depth.
        if (character == '\\') ++i;
        if (character == '"') isInString = !isInString;
        if (isInString) continue;
        if ((character == '{' || character == '[') && depth++ == depthOfFeatures) start = i;
        if ((character != '}' && character != ']') || --depth != depthOfFeatures) continue;
        BaseAutoreleaseInstance pool;
        // An `endOfLast` of 0 means that no feature has ended yet, so the first one needs no comma
        // before it.
        const bool lacksComma = endOfLast && text.substr(endOfLast, start - endOfLast).find(',') == text.npos;
        if (lacksComma || !JSONParser::parseJSON(str(text.substr(start, i + 1 - start)), false)) return start;
        endOfLast = i;
    }
    return depth > depthOfFeatures ? start : endOfLast;
}

std::string placeOfBadSyntax(const std::string& path, std::string_view text) {
    return path + ", line " + std::to_string(1 + std::ranges::count(text.substr(0, offsetOfBadSyntax(text)), '\n'));
}

}  // namespace

std::vector<GeoJSONFeature> readGeoJSON(const std::string& path, GeoJSONGeometry geometry, LiteralString messageClass) {
    BaseAutoreleaseInstance pool;
    const std::string text = contentsOfSource(path);
    auto* collection = cast<BaseDictionary>(JSONParser::parseJSON(str(text), false));
    if (!collection) throw SourceError(placeOfBadSyntax(path, text), "is no valid JSON");
    auto* items = collection->objectForKey<BaseArray>("features"_S);
    if (!items) throw SourceError(path, "has no \"features\"");

    std::vector<GeoJSONFeature> features;
    int number = 0;
    for (BaseObject* item : *items) {
        // Frees the temporary objects of each feature before the next is read, so they don't pile
        // up in a large file. The attributes survive because `features` retains them before this
        // pool ends.
        BaseAutoreleaseInstance featurePool;
        const FeatureReader reader(path + ", feature " + std::to_string(++number));
        BaseDictionary* feature = orEmpty(cast<BaseDictionary>(item));
        ProtobufMessage* attributes =
            reader.attributesOf(feature->dictionaryForKey("properties"_S), str(messageClass.text));
        for (auto& rings : reader.shapesOf(feature->dictionaryForKey("geometry"_S), geometry))
            features.push_back({reader.place, attributes, std::move(rings)});
    }
    return features;
}

/*
 * Turns dictionaries, arrays and short texts into positions and writes positions back out. A
 * coordinate that is missing becomes NaN, so callers test the result with isValid().
 * fromDictionary relies on the same test: it tries one notation after another and stops at the
 * first valid position. Text is read by two calls of readLetteredNumber in a row, each consuming
 * its part of the view.
 */
#include "core/geometry/BaseGeoPoint.h"

#include "core/containers/BaseDictionary.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/text/Format.h"
#include "core/text/numberText.h"

namespace {

constexpr double missing = std::numeric_limits<double>::quiet_NaN();

/// A letter and the number behind it.
struct LetteredNumber {
    char letter = 0;
    double number = missing;
};

// Takes one character and the number right behind it, and cuts both off the view. Blank text gives
// letter 0 and NaN.
LetteredNumber readLetteredNumber(std::string_view& text) {
    LetteredNumber result;
    const size_t start = text.find_first_not_of(" \t\r\n");
    if (start == text.npos) return result;
    result.letter = text[start];
    text.remove_prefix(start + 1);
    if (const auto scanned = numberText::scanDouble(text)) {
        result.number = scanned->value;
        text.remove_prefix(scanned->length);
    }
    return result;
}

}  // namespace

BaseGeoPoint BaseGeoPoint::fromDictionary(BaseDictionary* dictionary) {
    dictionary = orEmpty(dictionary);
    BaseGeoPoint point = fromDictionaryKeys(dictionary, "longitude"_S, "latitude"_S);
    if (point.isValid()) return point;

    point = fromDictionaryKeys(dictionary, "lon"_S, "lat"_S);
    if (point.isValid()) return point;

    // A vector needs all three; the cube face below uses x and y again without z.
    const double x = dictionary->doubleForKey("x"_S, missing), y = dictionary->doubleForKey("y"_S, missing);
    const double z = dictionary->doubleForKey("z"_S, missing);
    point = CartesianGeoPointT<double>{x, y, z}.normalized().toGeoPoint();
    if (point.isValid()) return point;

    const int32_t face = dictionary->intForKey("face"_S);
    // Tested before the cast to uint8_t, which would turn 256 into face 0.
    if (face >= 0 && face < 6) {
        point = CubicGeoPointT<double>{static_cast<uint8_t>(face), x, y}.toCartesian().toGeoPoint();
        if (point.isValid()) return point;
    }

    // The last notation is returned unchecked, so the result can be invalid.
    const int64_t id = dictionary->longLongForKey("mortonID"_S, CubicGeoPointT<double>::invalidMortonID);
    return CubicGeoPointT<double>::fromMortonID(static_cast<uint64_t>(id)).toCartesian().toGeoPoint();
}

BaseGeoPoint BaseGeoPoint::fromDictionaryKeys(BaseDictionary* dictionary, BaseString* longitudeKey,
                                              BaseString* latitudeKey) {
    dictionary = orEmpty(dictionary);
    return {dictionary->doubleForKey(longitudeKey, missing), dictionary->doubleForKey(latitudeKey, missing)};
}

BaseGeoPoint BaseGeoPoint::fromArray(BaseArray* array, uint32_t longitudeIndex, uint32_t latitudeIndex) {
    array = orEmpty(array);
    return {array->doubleAtIndex(longitudeIndex, missing), array->doubleAtIndex(latitudeIndex, missing)};
}

BaseGeoPoint BaseGeoPoint::fromString(BaseString* text) {
    if (!text) return {};
    std::string_view rest = text->view();
    LetteredNumber latitude = readLetteredNumber(rest), longitude = readLetteredNumber(rest);
    // "E20.25 N10.5" arrives with E first and is swapped. A lone "E20.25" is swapped too, which
    // leaves the latitude NaN.
    if (latitude.letter != 'N' && latitude.letter != 'S') std::swap(latitude, longitude);
    return {longitude.letter == 'E' ? longitude.number : -longitude.number,
            latitude.letter == 'N' ? latitude.number : -latitude.number};
}

BaseDictionary* BaseGeoPoint::toDictionary(BaseString* longitudeKey, BaseString* latitudeKey) const {
    return BaseDictionary::dictionaryWithPoint(*this, longitudeKey ? longitudeKey : "longitude"_S,
                                               latitudeKey ? latitudeKey : "latitude"_S);
}

BaseString* BaseGeoPoint::description() const {
    // The letter carries the sign, so -10.5 becomes "S 10.50000°". NaN fails both comparisons and
    // gets S and W.
    return formatted("%c %.5f° %c %.5f°", latitude >= 0 ? 'N' : 'S', std::abs(latitude), longitude >= 0 ? 'E' : 'W',
                     std::abs(longitude));
}

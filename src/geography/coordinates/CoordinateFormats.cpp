/*
 * Answers questions about position formats from one table of descriptions, which is parsed from
 * JSON on first use and then kept. Loading turns outline numbers into polygons once, so that the
 * area check can test a point directly. The area check, the field count and the range check find a
 * description by the enumeration's value, so the JSON entries must stay in the enumeration's
 * order.
 */
#include "geography/coordinates/CoordinateFormats.h"

#include "core/formats/JSONParser.h"
#include "core/geometry/BasePolygonT.h"
#include "core/text/Format.h"
#include "geography/coordinates/CoordinateFormatDefinitions.h"

namespace {

using Outline = BasePolygonT<BaseGeoPoint>;

// The numbers come latitude first, but a point takes its longitude first: 50, 8, 51, 9 gives the
// points (8, 50) and (9, 51). An odd number at the end is dropped.
Outline* outlineFromNumbers(BaseArray* latitudesAndLongitudes) {
    const uint32_t count = latitudesAndLongitudes->count();
    auto* const outline = make<Outline>(count / 2);
    for (uint32_t i = 0; i + 1 < count; i += 2)
        outline->appendPoint({latitudesAndLongitudes->doubleAtIndex(i + 1), latitudesAndLongitudes->doubleAtIndex(i)});
    return outline;
}

BaseDictionary* definitionOf(CoordinatesFormat format) {
    return orEmpty(coordinateFormats()->objectAtIndex(static_cast<uint32_t>(format)));
}

}  // namespace

BaseTypedArray<BaseDictionary>* coordinateFormats() {
    static BaseTypedArray<BaseDictionary>* const formats = [] {  // never freed: threads may outlive static objects
        // The pool takes the temporary objects of the parsing, while the list has its own
        // reference, which detach() hands to the static pointer.
        BaseAutoreleaseInstance pool;
        auto loaded = makeRetained<BaseTypedArray<BaseDictionary>>();
        for (auto* format :
             ItemsOf<BaseDictionary>(cast<BaseArray>(JSONParser::parseJSON(str(definitionJSON), true)))) {
            if (auto* const numbers = format->objectForKey<BaseArray>("polygon"_S))
                format->setObjectForKey(outlineFromNumbers(numbers), "polygon"_S);
            loaded->addObject(format);
        }
        return loaded.detach();
    }();
    return formats;
}

bool isInFormatArea(const BaseGeoPoint& point, CoordinatesFormat format) {
    auto* const definition = definitionOf(format);
    // An outline decides alone; the rectangles count only for a format without one.
    if (auto* const outline = definition->objectForKey<Outline>("polygon"_S)) return outline->containsPoint(point);
    for (auto* area : definition->itemsForKey<BaseArray>("areas"_S)) {
        const double south = area->doubleAtIndex(0), north = area->doubleAtIndex(1);
        const double west = area->doubleAtIndex(2), east = area->doubleAtIndex(3);
        if (point.latitude >= south && point.latitude <= north && point.longitude >= west && point.longitude <= east)
            return true;
    }
    return false;
}

uint32_t fieldCount(CoordinatesFormat format) { return definitionOf(format)->arrayForKey("fields"_S)->count(); }

ReadingFault checkFieldRange(double value, int32_t field, CoordinatesFormat format) {
    BaseArray* const fields = definitionOf(format)->arrayForKey("fields"_S);
    auto* const definition = orEmpty(cast<BaseDictionary>(fields->objectAtIndex(static_cast<uint32_t>(field - 1))));
    auto* const range = orEmpty(cast<BaseDictionary>(definition->arrayForKey("components"_S)->objectAtIndex(0)));
    BaseString* const label = definition->stringForKey("label"_S);
    const double lowest = range->doubleForKey("min"_S, -INFINITY), highest = range->doubleForKey("max"_S, INFINITY);
    // A missing bound is infinite and so refuses no finite number. Comparisons with NaN are false,
    // which is why it gets through.
    if (value < lowest) return {field, formatted("'%S' cannot be smaller than %.15g", label, lowest)};
    if (value > highest) return {field, formatted("'%S' cannot be bigger than %.15g", label, highest)};
    return {};
}

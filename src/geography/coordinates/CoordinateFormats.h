#pragma once

#include "core/containers/BaseDictionary.h"
#include "geography/coordinates/PositionReading.h"
#include "geography/coordinates/TransverseMercator.h"

/// The ways to write a position. Settings store the values.
enum class CoordinatesFormat : uint8_t {
    DegMinSec = 0,
    DegDec = 1,
    DegMinDec = 2,
    UTM = 3,
    UTMWithBands = 4,
    UPS = 5,
    MGRS100m = 6,
    MGRS10m = 7,
    MGRS1m = 8,
    IrishGrid = 9,
    IrishGridZone = 10,
    NZGD1949 = 11,
    NZGD2000 = 12,
    CH1903 = 13,
    UKGrid = 14,
    UKGridZone = 15,
    RT90 = 16,
    Sweref99TM = 17,
    DegMin = 18,
    OrbelkGrid = 19,
    TarsivexGrid = 20,
    CubicGrid = 21,
    NoFormat = 22,  ///< applies nowhere
};

/// The descriptions of the formats, in the order of `CoordinatesFormat`. Shared: don't change them.
BaseTypedArray<BaseDictionary>* coordinateFormats();

/// Whether the format applies at a point; its borders belong to it. Longitudes are compared as they are.
bool isInFormatArea(const BaseGeoPoint& point, CoordinatesFormat format);

/// How many texts a position in the format has.
uint32_t fieldCount(CoordinatesFormat format);

/// Checks a number against the range of a field, counted from 1. NaN passes.
ReadingFault checkFieldRange(double value, int32_t field, CoordinatesFormat format);
inline ReadingFault checkFieldRanges(const GridPoint& place, CoordinatesFormat format, int32_t eastingField,
                                     int32_t northingField) {
    const ReadingFault fault = checkFieldRange(place.easting, eastingField, format);
    return fault ? fault : checkFieldRange(place.northing, northingField, format);
}

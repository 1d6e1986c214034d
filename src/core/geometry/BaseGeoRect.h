#pragma once

#include <cstdint>

#include "core/geometry/BaseGeoPoint.h"

/// How the longitudes of one rectangle lie against those of another.
enum LongitudeRelation : uint8_t {
    LongitudesApart = 0,           ///< disjoint, or touching only
    LongitudesOverlap = 0x10,      ///< the interiors overlap
    OtherLongitudesWithin = 0x08,  ///< the other range lies within this one
    LongitudesWithinOther = 0x04,  ///< this range lies within the other
    LongitudesOverlapEast = 0x02,  ///< the other starts inside this range
    LongitudesOverlapWest = 0x01,  ///< the other ends inside this range
};

/// A range of longitudes and latitudes in degrees; all NaN when empty.
///
/// In normal form east lies within [west, west + 360), so a rectangle over the antimeridian keeps its east above 180.
/// Only the whole world is 360 wide, and it is written from 0 to 360.
struct BaseGeoRect {
    double west = std::numeric_limits<double>::quiet_NaN();
    double south = std::numeric_limits<double>::quiet_NaN();
    double east = std::numeric_limits<double>::quiet_NaN();
    double north = std::numeric_limits<double>::quiet_NaN();

    /// All positions within a radius in metres, and some more. Reaches beyond the poles where the circle does, and is
    /// not in normal form: near a pole it can be wider than the world.
    static BaseGeoRect aroundPoint(const BaseGeoPoint& point, double radius);

    /// Reads "west", "south", "east" and "north" and normalizes them; what is missing becomes NaN.
    static BaseGeoRect fromDictionary(BaseDictionary* dictionary);
    BaseDictionary* toDictionary() const;

    /// Both corners are valid positions.
    bool isValid() const { return BaseGeoPoint{west, south}.isValid() && BaseGeoPoint{east, north}.isValid(); }
    bool isWholeWorld() const { return west == 0 && east == 360; }

    /// Brings east into [west, west + 360).
    void normalizeLongitudes();

    /// The borders belong to the rectangle.
    bool containsPoint(const BaseGeoPoint& point) const;

    /// Grows towards the point by the shorter way round the Earth. A pole has no longitude and widens latitudes only;
    /// an invalid point changes nothing.
    void extendWithPoint(const BaseGeoPoint& point);
    void extendWithRect(const BaseGeoRect& other);

    /// Moves each border inwards, in degrees; negative amounts grow the rectangle.
    BaseGeoRect insetBy(double longitudes, double latitudes) const;

    /// Bits of LongitudeRelation. Both rectangles are in normal form.
    uint8_t longitudeRelation(const BaseGeoRect& other) const;

    /// The whole-degree cells that the rectangle touches, as ascending numbers from 0 at (180 W, 90 S) eastwards, 360 a
    /// row. Empty when a corner is invalid.
    BaseArray* degreeCellIds() const;

    /// The interiors overlap; rectangles that only touch do not intersect.
    bool intersects(const BaseGeoRect& other) const;
};

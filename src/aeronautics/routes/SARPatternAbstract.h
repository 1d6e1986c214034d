#pragma once

#include "core/formats/BaseSerializableModuleAbstract.h"
#include "core/geometry/BasePolygonT.h"
#include "core/values/Units.h"
#include "geography/geodesy/GeoPointWithIdentifier.h"

/// A search-and-rescue pattern: the path that is flown from a waypoint before the route goes on. This base has none.
///
/// Belongs to its waypoint, and is used under the lock of the route. The path is made when it is first asked for;
/// `notification::searchPatternChanged` announces that a path already made is out of date. Metres, degrees, metres a
/// second.
class SARPatternAbstract : public Object<"SARPatternAbstract", BaseSerializableModuleAbstract> {
public:
    enum Type : int32_t { Ladder = 0, ExpandingSquare = 1, Sectors = 2, RaceTrack = 3, Pathless = 4 };
    using Path = BasePolygonT<BaseGeoPoint>;

    static constexpr double minimumSize = metresPerNauticalMile;

    /// Null for an unknown code.
    static SARPatternAbstract* patternWithType(int32_t code);

    virtual Type getType() const { return Pathless; }
    virtual bool areLengthAndWidthTied() const { return true; }

    const BaseGeoPoint& getLocation() const { return location_; }
    double getLength() const { return length_; }
    double getWidth() const { return width_; }
    double getOrientation() const { return orientation_; }
    double getTrackSpacing() const { return trackSpacing_; }
    bool turnsRight() const { return turnsRight_; }
    double getSpeed() const { return speed_; }

    void setLocation(const BaseGeoPoint& location);
    // These raise what is below the minimum.
    void setLength(double length);
    void setWidth(double width);
    /// Where the two are tied, the width counts.
    void setLengthAndWidth(double length, double width);
    void makeSquare();
    // These return false for a size that the pattern can't have, and adjust the other dimension where the two depend on
    // each other.
    virtual bool trySetLength(double length);
    virtual bool trySetWidth(double width);

    Path* getPath();
    /// Where an arrow shows the way, each with its bearing.
    BaseTypedArray<GeoPointWithIdentifier>* getTurnMarkers();
    /// The end of the path; the location when that is empty.
    BaseGeoPoint getExitPoint();
    double getPathLength();
    void invalidate();

    // For an editor, which places the pattern by its centre

    virtual BaseGeoPoint entryPointFor(const BaseGeoPoint& centre) const { return centre; }
    virtual BaseGeoPoint exitPointFor(const BaseGeoPoint& centre) const { return centre; }
    /// The closed rectangle around it.
    Path* outlineFor(const BaseGeoPoint& centre, double margin) const;
    /// A bit for each side that may be dragged.
    virtual int32_t getHandleMask() const { return 15; }
    virtual double getOvershoot() const { return 0; }
    double getTiedLength() const { return areLengthAndWidthTied() ? length_ : minimumSize; }
    double getTiedWidth() const { return areLengthAndWidthTied() ? width_ : minimumSize; }
    virtual double getHandleDistance() const { return length_ / 2; }
    virtual double getMinimumTrackSpacing() const { return 185.2; }

protected:
    /// The most tracks of a path. It protects against files with absurd sizes.
    static constexpr int32_t mostTracks = 1000;

    virtual void generatePath(Path&) {}
    void addTurnMarker(const BaseGeoPoint& point, double bearing);
    /// The angle, negative where the pattern turns left.
    double turn(double degrees) const { return turnsRight_ ? degrees : -degrees; }

private:
    static constexpr double defaultTrackSpacing = 3704;

    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

    BaseGeoPoint location_;
    double length_ = 10 * metresPerNauticalMile, width_ = 5 * metresPerNauticalMile;
    double orientation_ = 0;
    double trackSpacing_ = defaultTrackSpacing;
    bool turnsRight_ = true;
    double speed_ = 23.15;

    Retained<Path> path_;  ///< null until it is asked for; the two below belong to it
    Retained<BaseTypedArray<GeoPointWithIdentifier>> turnMarkers_;
    double pathLength_ = 0;
};

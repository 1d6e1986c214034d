/*
 * Generates the flown paths from location, size, orientation and track spacing, each point by
 * distance and bearing from an earlier one. getPath in the base class calls generatePath with an
 * empty path, and markers are added along the way. Left turns mirror right ones through turn, and
 * the number of tracks or sectors is capped.
 */
#include "aeronautics/routes/SARPatterns.h"

#include <numbers>

#include "aeronautics/routes/routeGeodesy.h"

namespace {

/// Appends the point at that distance and bearing from the last one.
void fly(SARPatternAbstract::Path& path, double distance, double bearing) {
    // The path must already have a point.
    path.appendPoint(moved(path.lastPoint(), distance, bearing));
}

/// NaN gives the least.
int32_t countWithin(double count, int32_t least, int32_t most) {
    // Limited before the cast, because converting a double that int32_t can't hold is undefined.
    return static_cast<int32_t>(std::fmin(std::fmax(count, least), most));
}

}  // namespace

// Ladder

int32_t SARPatternLadder::getLegCount() const {
    // Whole metres keep a stray fraction from adding a leg: 18520.4 over 3704 would round up to 6,
    // while 18520 gives 5.
    return countWithin(std::ceil(std::floor(getLength()) / std::floor(getTrackSpacing())), 0, mostTracks);
}

void SARPatternLadder::generatePath(Path& path) {
    path.appendPoint(getLocation());
    double side = getOrientation() + turn(90);
    for (int32_t leg = 0; leg < getLegCount(); ++leg) {
        // Kept as a copy, since the point may be taken off the path below and the next one is
        // still measured from it.
        const BaseGeoPoint onCentreLine = path.lastPoint();
        if (leg > 0) {
            addTurnMarker(onCentreLine, side);
            path.removeLastPoints(1);  // the two halves of a crossing are one line
        }
        path.appendPoint(moved(onCentreLine, getWidth() / 2, side));
        fly(path, getTrackSpacing(), getOrientation());
        // Turned once a leg: the way back to the centre line and the first half of the next
        // crossing share this bearing.
        side += 180;
        fly(path, getWidth() / 2, side);
    }
}

BaseGeoPoint SARPatternLadder::entryPointFor(const BaseGeoPoint& centre) const {
    return moved(centre, getLength() / 2, getOrientation());
}

BaseGeoPoint SARPatternLadder::exitPointFor(const BaseGeoPoint& centre) const {
    return moved(centre, getLength() / 2, getOrientation() + 180);
}

// Expanding square

void SARPatternExpandingSquare::generatePath(Path& path) {
    BaseGeoPoint corner = getLocation();
    path.appendPoint(corner);
    double bearing = getOrientation(), side = 0;
    // Each pass flies two legs of equal length. With a width of 18520 and a spacing of 3704, the
    // fifth pair reaches the width and ends the spiral after 10 legs. Rounding the two sides apart
    // stops a tiny error from adding another pair.
    for (int32_t pair = 1; std::floor(getWidth()) > std::ceil(side) && pair <= mostTracks; ++pair) {
        side += getTrackSpacing();
        if (pair > 1) addTurnMarker(moved(corner, side / 2, bearing), bearing);
        for (int leg = 0; leg < 2; ++leg) {
            corner = moved(corner, side, bearing);
            path.appendPoint(corner);
            bearing += turn(90);
        }
        if (pair > 2 && pair % 2 == 1) {
            // Squares don't close on a sphere: once a round, the corner is measured from the start again.
            const double reach = (pair + 1) / 2 * getTrackSpacing();
            corner = moved(moved(getLocation(), reach, getOrientation()), reach, getOrientation() + turn(90));
        }
    }
}

// Sectors

int32_t SARPatternSectors::sectorCount() const {
    // Half the circumference over the spacing, so that the tracks are about one spacing apart at
    // the rim. A radius of 9260 and a spacing of 3704 give 8, which is lowered to 7. Both limits
    // are odd, so the result stays within them.
    const int32_t count = countWithin(std::ceil(std::numbers::pi * getRadius() / getTrackSpacing()), 3, 31);
    return count % 2 == 0 ? count - 1 : count;  // an even number would fly each sector twice
}

void SARPatternSectors::generatePath(Path& path) {
    const BaseGeoPoint centre = getLocation();
    double bearing = getOrientation();
    for (int32_t sector = 0; sector < sectorCount(); ++sector) {
        path.appendPoint(centre);
        path.appendPoint(moved(centre, getRadius(), bearing));
        addTurnMarker(moved(centre, getRadius() / 2, bearing), bearing);
        bearing += turn(getStepAngle());
        path.appendPoint(moved(centre, getRadius(), bearing));
        // Back through the centre and straight on, as the next triangle leaves in this same
        // direction. With an odd count, the bearings add up to whole rounds at the end.
        bearing += 180;
    }
    path.appendPoint(centre);
}

// Race track

bool SARPatternRaceTrack::trySetLength(double length) {
    // Refuses a length below the width, which would leave the straights negative.
    return length >= getWidth() && SARPatternAbstract::trySetLength(length);
}

bool SARPatternRaceTrack::trySetWidth(double width) {
    if (!SARPatternAbstract::trySetWidth(width)) return false;
    // A wider track pulls the length along: at a length of 18520, a width of 20000 makes both
    // 20000, and the straights vanish.
    if (width > getLength()) setLength(width);
    return true;
}

BaseGeoPoint SARPatternRaceTrack::cornerOf(const BaseGeoPoint& centre, double bearing) const {
    return moved(moved(centre, straightLength() / 2, bearing), getWidth() / 2, bearing + turn(90));
}

void SARPatternRaceTrack::generatePath(Path& path) {
    constexpr int chords = 16;  // of a half circle; the last one runs along the straight, and is left out
    path.appendPoint(getLocation());
    for (const double bearing : {getOrientation(), getOrientation() + 180}) {
        addTurnMarker(moved(path.lastPoint(), straightLength() / 2, bearing), bearing);
        // Skipped when length and width are equal, as it would only repeat the last point.
        if (straightLength() > 0) fly(path, straightLength(), bearing);
        // 15 chords, turning by 11.25 degrees each up to 168.75; together they shift the track
        // sideways by about the width. The second pass mirrors the first and leads back to the
        // start.
        for (int chord = 1; chord < chords; ++chord)
            fly(path, getWidth() / 2 * std::numbers::pi / chords, bearing + turn(180.0 * chord / chords));
    }
}

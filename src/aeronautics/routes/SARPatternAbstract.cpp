/*
 * Keeps the place, size and options of a search pattern, and makes its path on demand. getPath
 * lets the subclass generate the path and stores it with its markers and length; a change of place
 * or size drops path and markers through invalidate. Where length and width are tied, the sizing
 * methods that take both into account keep them equal. A stored pattern is created by its code
 * first, and then loads only if that code matches its type.
 */
#include "aeronautics/routes/SARPatternAbstract.h"

#include "aeronautics/routes/SARPatterns.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/routes/routeNotifications.h"
#include "core/notifications/NotificationCenter.h"

SARPatternAbstract* SARPatternAbstract::patternWithType(int32_t code) {
    // These codes are also what "SAR_type" holds in saved patterns, so their numbers must not
    // change.
    switch (code) {
        case Ladder:
            return make<SARPatternLadder>();
        case ExpandingSquare:
            return make<SARPatternExpandingSquare>();
        case Sectors:
            return make<SARPatternSectors>();
        case RaceTrack:
            return make<SARPatternRaceTrack>();
        case Pathless:
            return make<SARPatternAbstract>();
        default:
            return nullptr;
    }
}

// Place and size

void SARPatternAbstract::setLocation(const BaseGeoPoint& location) {
    location_ = location;
    invalidate();
}

void SARPatternAbstract::setLength(double length) {
    // fmax ignores NaN, so that too becomes the minimum. The width isn't touched, even where the
    // two are tied.
    length_ = std::fmax(length, minimumSize);
    invalidate();
}

void SARPatternAbstract::setWidth(double width) {
    width_ = std::fmax(width, minimumSize);
    invalidate();
}

void SARPatternAbstract::setLengthAndWidth(double length, double width) {
    setWidth(width);
    setLength(areLengthAndWidthTied() ? width : length);
}

void SARPatternAbstract::makeSquare() {
    // The larger side wins: the default of 10 by 5 nautical miles becomes 10 by 10.
    const double size = std::fmax(length_, width_);
    setLengthAndWidth(size, size);
}

bool SARPatternAbstract::trySetLength(double length) {
    // Written as a negation so that NaN is refused as well.
    if (!(length >= minimumSize)) return false;
    // Set directly and not by setWidth, so that the change is announced once, with both sizes in
    // place.
    if (areLengthAndWidthTied()) width_ = length;
    setLength(length);
    return true;
}

bool SARPatternAbstract::trySetWidth(double width) {
    if (!(width >= minimumSize)) return false;
    if (areLengthAndWidthTied()) length_ = width;
    setWidth(width);
    return true;
}

// The path

SARPatternAbstract::Path* SARPatternAbstract::getPath() {
    if (!path_) {
        // Frees the temporary objects of the generation at once; path_ and turnMarkers_ are
        // retained and outlive the pool.
        BaseAutoreleaseInstance pool;
        path_ = make<Path>();
        // Must exist before generatePath runs, because addTurnMarker appends to it.
        turnMarkers_ = make<BaseTypedArray<GeoPointWithIdentifier>>();
        generatePath(*path_);
        pathLength_ = GeoCalculus::polylineLength(path_, GeodeticMethod::Vincenty);
    }
    // Keeps the path alive for the caller, even if a change drops path_ meanwhile.
    return retainAutorelease(path_.get());
}

BaseTypedArray<GeoPointWithIdentifier>* SARPatternAbstract::getTurnMarkers() {
    getPath();
    return retainAutorelease(turnMarkers_.get());
}

BaseGeoPoint SARPatternAbstract::getExitPoint() { return getPath()->pointCount() > 0 ? path_->lastPoint() : location_; }

double SARPatternAbstract::getPathLength() {
    getPath();
    return pathLength_;
}

void SARPatternAbstract::invalidate() {
    // Without a path there is nothing out of date, so several changes in a row send one
    // notification until the path is asked for again. The members are cleared before it is sent,
    // so an observer that calls getPath gets a new path.
    if (!path_) return;
    path_ = nullptr;
    turnMarkers_ = nullptr;
    NotificationCenter::notify(notification::searchPatternChanged, nullptr, this);
}

// Only for use within generatePath, as there is no list at other times. Patterns add up turns
// without wrapping, so the bearing may lie outside a single round.
void SARPatternAbstract::addTurnMarker(const BaseGeoPoint& point, double bearing) {
    turnMarkers_->addObject(makeRetained<GeoPointWithIdentifier>(nullptr, point, degreesFrom(0, bearing)).get());
}

SARPatternAbstract::Path* SARPatternAbstract::outlineFor(const BaseGeoPoint& centre, double margin) const {
    const double length = length_ + 2 * margin, width = width_ + 2 * margin;
    const std::pair<double, double> sides[] = {{length / 2, 0}, {width, 90}, {length, 180}, {width, -90}};
    auto* outline = make<Path>();
    // Starts in the middle of the left side, which isn't appended. For a length of 10000, a width
    // of 4000 and a margin of 500, it goes 5500 ahead to the first corner, then 5000 right, 11000
    // back and 5000 left.
    BaseGeoPoint corner = moved(centre, width / 2, orientation_ - 90);
    for (const auto& [distance, angle] : sides) {
        corner = moved(corner, distance, orientation_ + angle);
        outline->appendPoint(corner);
    }
    outline->closeRing();
    return outline;
}

// As a dictionary

bool SARPatternAbstract::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    // Refused before anything is changed. A missing type is -1, which matches no pattern.
    if (dictionary->intForKey("SAR_type"_S, -1) != getType()) return false;
    length_ = dictionary->doubleForKey("SAR_length"_S, 0, unitKind::Distance);
    width_ = dictionary->doubleForKey("SAR_width"_S, 0, unitKind::Distance);
    orientation_ = dictionary->doubleForKey("SAR_orientation"_S, 0, unitKind::Angle);
    const double spacing = dictionary->doubleForKey("SAR_track_spacing"_S, 0, unitKind::Distance);
    // Anything under a metre gives way to the default, since the patterns divide by the spacing
    // and the ladder even by its whole metres.
    trackSpacing_ = std::isfinite(spacing) && spacing >= 1 ? spacing : defaultTrackSpacing;
    turnsRight_ = dictionary->intForKey("SAR_turn_right"_S) > 0;
    speed_ = dictionary->doubleForKey("SAR_speed"_S, 0, unitKind::Speed);
    invalidate();
    return true;
}

BaseDictionary* SARPatternAbstract::_saveToDictionaryInternal() {
    // The location isn't stored, and loading leaves it as it is.
    BaseDictionary* dictionary = Dict("SAR_type"_S, static_cast<int32_t>(getType()), "SAR_turn_right"_S, turnsRight_);
    dictionary->setDoubleForKey(length_, "SAR_length"_S, unitKind::Distance);
    dictionary->setDoubleForKey(width_, "SAR_width"_S, unitKind::Distance);
    dictionary->setDoubleForKey(orientation_, "SAR_orientation"_S, unitKind::Angle);
    dictionary->setDoubleForKey(trackSpacing_, "SAR_track_spacing"_S, unitKind::Distance);
    dictionary->setDoubleForKey(speed_, "SAR_speed"_S, unitKind::Speed);
    return dictionary;
}

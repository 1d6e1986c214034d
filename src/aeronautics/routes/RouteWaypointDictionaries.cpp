// A waypoint as the dictionaries of records, messages and route files.
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/SARPatternAbstract.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "core/formats/scrambling.h"
#include "core/logging/log.h"
#include "core/values/Base64.h"
#include "core/values/UnitText.h"
#include "geography/waypointKeys.h"

namespace {

constexpr BaseString* userIdentityKey = "user_waypoint_identity"_S;
constexpr BaseString* ignoredFrequenciesKey = "route_waypoint_user_ignored_frequencies_group"_S;

/// The proposed altitude. Who writes another "planned_altitude_after" beside it has chosen that one.
constexpr BaseString* proposedAltitudeKey = "proposed_altitude_after"_S;

// Reads in metres, and hands back the fallback where the dictionary has no such length.
double lengthIn(BaseDictionary* dictionary, BaseString* key, double fallback) {
    return dictionary->doubleForKey(key, fallback, unitKind::Distance);
}

/// In metres; NaN where the record has none. A plain number is in feet, while a text may name its unit.
double elevationOfRecord(BaseDictionary* record) {
    // The metre key wins; the other one is read only when this gives no finite number.
    double elevation = lengthIn(record, waypointKey::elevationInMetres, NAN);
    if (!std::isfinite(elevation)) {
        BaseObject* stored = record->objectForKey(waypointKey::elevation);
        uint8_t kind = unitKind::Scalar;
        // A text with a unit of distance is kept as parsed, while one with a unit of another kind,
        // such as an angle, gives NaN. A kind that is still Scalar means feet: 1000 becomes 304.8.
        if (BaseString* text = castToBaseString(stored)) {
            if (!parseDoubleWithUnit(text->view(), elevation, kind)) return NAN;
        } else {
            elevation = doubleValueOfObject(stored, NAN);
        }
        if (kind == unitKind::Scalar)
            elevation *= metresPerFoot;
        else if (kind != unitKind::Distance)
            return NAN;
    }
    // Values at or below highestWithoutData mark a gap in the data, so they count as no elevation
    // at all.
    return std::isfinite(elevation) && elevation > highestWithoutData ? elevation : NAN;
}

}  // namespace

// Point dictionaries

RouteWaypoint* RouteWaypoint::waypointWithDictionary(BaseDictionary* point) {
    auto* waypoint = make<RouteWaypoint>();
    waypoint->fillFromDictionary(orEmpty(point));
    if (!waypoint->identifier_) waypoint->identifier_ = "WP"_S;  // without one, it would not load from the route's file
    return waypoint;
}

// Shared by new waypoints, by takeRecord and by loading from the route's file. A key that the
// dictionary lacks resets its field, except for the two planned altitudes, which keep their
// present values. The remark, the ignored frequencies, the pattern and the leg are left alone; the
// callers see to those.
void RouteWaypoint::fillFromDictionary(BaseDictionary* point) {
    location_ = locationOfRecord(point);
    elevation_ = elevationOfRecord(point);
    // The terrain is looked up at location_, so the location has to be read before this.
    if (!hasElevation()) elevation_ = terrainAt(location_);
    type_ = typeOfRecord(point);
    category_ = waypointTypeName(type_);
    identifier_ = point->stringForKey(waypointKey::identifier);
    name_ = point->stringForKey(waypointKey::name);
    orientation_ = NAN;
    // Just radial navaids keep an orientation here. "mag_dec" goes before
    // "main_runway_orientation", which is the key that knownValues writes. For other types it
    // stays NaN.
    if (isRadialNavaidType(type_))
        orientation_ = point->doubleForKey("mag_dec"_S, point->doubleForKey("main_runway_orientation"_S, NAN));
    userTag_ = point->stringForKey("user_tag"_S);
    platform_ = point->objectForKey("platform"_S);
    databaseId_ = point->objectForKey("id"_S);
    weight_ = point->intForKey("weight"_S);
    isCustom_ = isCustomWaypoint(point);
    userIdentity_ = point->stringForKey(userIdentityKey);
    // A custom waypoint without an identity of its own gets it from the database, by id and
    // identifier. Hence identifier_, databaseId_ and isCustom_ must be filled in first.
    if (!userIdentity_ && isCustom_ && databaseId_)
        userIdentity_ =
            WaypointsDatabase::shared()->identityOfUserWaypoint(longLongValueOfObject(databaseId_), identifier_);
    isClosedField_ = point->boolForKey("closed_field"_S);
    plannedAltitude_ = lengthIn(point, "planned_altitude"_S, plannedAltitude_);
    plannedAltitudeAfter_ = lengthIn(point, "planned_altitude_after"_S, plannedAltitudeAfter_);
    // True only while both keys hold the same altitude. With 1500 in both, it is still the
    // proposal; once another writer puts 2000 in "planned_altitude_after", it is a choice. A
    // missing proposal is NaN, which equals nothing, so the result is false.
    isAltitudeAfterProposed_ = lengthIn(point, proposedAltitudeKey, NAN) == plannedAltitudeAfter_;
    didChange();
}

// The fields as they stand, with nothing computed, under the keys that fillFromDictionary reads.
// takeRecord relies on that match to carry values through a merge.
BaseDictionary* RouteWaypoint::knownValues() const {
    BaseDictionary* point = Dict(
        "waypoint_category"_S, category_, waypointKey::identifier, identifier_, waypointKey::name, name_, "user_tag"_S,
        userTag_, "id"_S, databaseId_, userIdentityKey, userIdentity_, waypointKey::type, static_cast<int32_t>(type_),
        "weight"_S, weight_, "custom"_S, int32_t{isCustom_}, "platform"_S, platform_, "closed_field"_S, isClosedField_);
    point->setDoubleForKey(location_.latitude, waypointKey::latitude, unitKind::Angle);
    point->setDoubleForKey(location_.longitude, waypointKey::longitude, unitKind::Angle);
    // Written twice: a plain number in feet, as elevationOfRecord expects of one, and the metres,
    // which it prefers. 304.8 metres give 1000 here.
    point->setDoubleForKey(elevation_ / metresPerFoot, waypointKey::elevation);
    point->setDoubleForKey(elevation_, waypointKey::elevationInMetres, unitKind::Distance);
    point->setDoubleForKey(plannedAltitude_, "planned_altitude"_S, unitKind::Distance);
    point->setDoubleForKey(plannedAltitudeAfter_, "planned_altitude_after"_S, unitKind::Distance);
    if (isAltitudeAfterProposed_)
        point->setDoubleForKey(plannedAltitudeAfter_, proposedAltitudeKey, unitKind::Distance);
    if (isRadialNavaidType(type_)) point->setDoubleForKey(orientation_, "main_runway_orientation"_S, unitKind::Angle);
    return point;
}

// The orientation is computed first, because both knownValues and "runwayAngle" use it.
BaseDictionary* RouteWaypoint::pointDictionary() {
    computeOrientation();
    BaseDictionary* point = knownValues();
    // Rounds halves up, so 92.5 becomes 93. NaN fails the comparison and gives 0, as do negative
    // angles.
    const double angle = orientation_ > 0 ? std::floor(orientation_ + 0.5) : 0;
    point->setObjectForKey(BaseNumberValue::fromDouble(angle).intValue(), "runwayAngle"_S);
    if (attachedData_) {
        // Scrambled bytes are no longer valid text, so Base64 has to come last for them to fit in
        // a text value.
        BaseString* text = toString(attachedData_);
        point->setObjectForKey(
            base64EncodeBuffer(scrambleBuffer(BaseBuffer::bufferWithBytes(text->utf8(), text->length()))), "data"_S);
    }
    return point;
}

// Lays the record over the present values and fills the waypoint from the result, so that what the
// record doesn't mention survives.
void RouteWaypoint::takeRecord(BaseDictionary* record) {
    BaseDictionary* point = knownValues();
    point->removeObjectForKey(userIdentityKey);  // it may be another's record
    const bool isElsewhere = !isWithinDistance(locationOfRecord(record), samePlaceRadius);
    // The old elevation is void at another place, or when the record brings its own. Both keys
    // must go, and before the merge: a leftover value in metres would win over the record's feet.
    // If the record has no elevation either, fillFromDictionary asks the terrain.
    if (isElsewhere || record->containsKey(waypointKey::elevation))
        for (BaseString* key : {waypointKey::elevation, waypointKey::elevationInMetres}) point->removeObjectForKey(key);
    point->addEntriesFromDictionary(record);
    // Has to be taken before fillFromDictionary overwrites it, since liftAltitudes needs the old
    // value.
    const double elevationBefore = getElevation();
    fillFromDictionary(point);
    liftAltitudes(elevationBefore, 0);
    // Read from the record and not from the merged point, which may still hold the category of the
    // old type. Without one, the name of the new type stays.
    category_ = record->stringForKey("waypoint_category"_S, category_);
    if (BaseObject* remark = record->objectForKey("remark"_S)) remark_ = remark;
    didMove();
}

// In the route's file

bool RouteWaypoint::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    RouteInformationModelStorage::_loadFromDictionaryInternal(dictionary);
    fillFromDictionary(dictionary);
    for (double* altitude : {&plannedAltitude_, &plannedAltitudeAfter_}) *altitude = flyable(*altitude);
    // fillFromDictionary has just set the name of the type; a category stored in the file takes
    // precedence.
    category_ = dictionary->stringForKey("waypoint_category"_S, category_);
    // Emptied first, so that loading again replaces the list instead of adding to it.
    ignoredFrequencies_->removeAllObjects();
    ignoredFrequencies_->addObjectsFromArray(dictionary->arrayForKey(ignoredFrequenciesKey));
    remark_ = dictionary->objectForKey("remark"_S);
    // Called again, as fields have changed since the call in fillFromDictionary.
    didChange();
    if (auto* pattern = dictionary->objectForKey<BaseDictionary>("SAR_pattern"_S)) loadPattern(pattern);
    if (auto* leg = dictionary->objectForKey<BaseDictionary>("wp_leg_values"_S)) loadIncomingLeg(leg);
    return identifier_ && location_.isValid();
}

// A missing type reads as -1, for which there is no pattern. The waypoint gets the new pattern
// only after it has loaded, so a failure leaves the present one in place.
void RouteWaypoint::loadPattern(BaseDictionary* stored) {
    SARPatternAbstract* pattern = SARPatternAbstract::patternWithType(stored->intForKey("SAR_type"_S, -1));
    if (pattern && pattern->loadFromDictionary(stored)) setSARPattern(pattern);
}

// The route and the previous waypoint must be set before loading, as the leg is built from both.
// Without a previous waypoint the leg is dropped with a log entry, and the waypoint itself still
// loads.
void RouteWaypoint::loadIncomingLeg(BaseDictionary* stored) {
    RouteWaypoint* previous = previous_.get();
    if (!previous) {
        logError("Invalid route. Leg is set in route file but there is no previous waypoint.");
        return;
    }
    incomingLeg_ = makeRetained<RouteLeg>(route_.get(), previous, this, nullptr);
    incomingLeg_->loadFromDictionary(stored);
}

BaseDictionary* RouteWaypoint::_saveToDictionaryInternal() {
    BaseDictionary* dictionary = RouteInformationModelStorage::_saveToDictionaryInternal();
    dictionary->addEntriesFromDictionary(pointDictionary());
    // A copy of the list, so that later changes to the waypoint's own don't reach the saved
    // dictionary.
    dictionary->setObjectForKey(ignoredFrequencies_->copy(ShareValues), ignoredFrequenciesKey);
    dictionary->setObjectForKey(remark_, "remark"_S);
    if (pattern_) dictionary->setObjectForKey(pattern_->saveToDictionary(), "SAR_pattern"_S);
    if (incomingLeg_) dictionary->setObjectForKey(incomingLeg_->saveToDictionary(), "wp_leg_values"_S);
    return dictionary;
}

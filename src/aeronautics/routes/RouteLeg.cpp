/*
 * Computes one line of the flight log: course and distance from the two waypoints, then airspeed
 * and wind at the flown altitude, and from these heading, ground speed and time. The setters only
 * store their input, so computeValues has to run again before heading, ground speed and time
 * reflect it; continueFrom does that itself. Manual values are kept beside the computed ones and
 * win when a value is read. The terrain profile is apart from all this and has a lock of its own.
 */
#include "aeronautics/routes/RouteLeg.h"

#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteWaypointWeatherModel.h"
#include "aeronautics/routes/SARPatternAbstract.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "core/logging/log.h"
#include "geography/AirDataComputer.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/elevation/ElevationVector.h"

namespace {

using Values = RouteLeg::Values;

// Loading and saving both walk this table, so an entry added here is read and written alike. The
// extra time and the wind set by hand are not in it and are not saved.
constexpr struct {
    BaseString* key;
    double Values::*value;
    unitKind::Kind kind;
} fields[] = {
    {"leg_c_gs"_S, &Values::groundSpeed, unitKind::Speed},
    {"leg_c_alt"_S, &Values::altitude, unitKind::Distance},
    {"leg_c_msa"_S, &Values::msa, unitKind::Distance},
    {"leg_dist"_S, &Values::distance, unitKind::Distance},
    {"leg_dtg"_S, &Values::distanceToGo, unitKind::Distance},
    {"leg_tc"_S, &Values::trueCourse, unitKind::Angle},
    {"leg_th"_S, &Values::trueHeading, unitKind::Angle},
    {"leg_ete"_S, &Values::ete, unitKind::Time},
    {"leg_eta"_S, &Values::eta, unitKind::Time},
    {"leg_cor_width"_S, &Values::corridorWidth, unitKind::Distance},
    {"leg_burned_fuel"_S, &Values::burnedFuel, unitKind::Mass},
    {"leg_man_ete"_S, &Values::manualETE, unitKind::Time},
    {"leg_man_eta"_S, &Values::manualETA, unitKind::Time},
    {"leg_man_ttg"_S, &Values::manualTimeToGo, unitKind::Time},
    {"leg_man_alt"_S, &Values::manualAltitude, unitKind::Distance},
    {"leg_man_msa"_S, &Values::manualMSA, unitKind::Distance},
    {"leg_man_acc"_S, &Values::manualAccumulatedTime, unitKind::Time},
    {"leg_man_tas"_S, &Values::manualTAS, unitKind::Speed},
    {"leg_man_ias"_S, &Values::ias, unitKind::Speed},
    {"leg_man_gs"_S, &Values::manualGroundSpeed, unitKind::Speed},
    {"leg_man_oat"_S, &Values::manualOAT, unitKind::Temperature},
    {"leg_man_QNH"_S, &Values::qnh, unitKind::Pressure},
};

// Only NaN means not set: a manual 0 wins over the computed value.
double manualOr(double manual, double computed) { return std::isnan(manual) ? computed : manual; }

RouteWaypointWeatherModel* weatherAt(RouteWaypoint* waypoint) {
    return waypoint ? waypoint->getWeatherModel(false) : nullptr;
}

BaseGeoPoint locationOf(RouteWaypoint* waypoint, bool exitPoint = false) {
    return waypoint ? waypoint->getLocation(exitPoint) : BaseGeoPoint{};
}

}  // namespace

RouteLeg::RouteLeg(Route* route, RouteWaypoint* origin, RouteWaypoint* destination, RouteWaypoint* next)
    : route_(route),
      origin_(origin),
      destination_(destination),
      next_(next),
      previousLeg_(origin ? origin->getIncomingLeg() : nullptr) {
    // Gives course, distance and altitude at once. Speeds and time need another call after the
    // airspeed is set or the leg continues another.
    computeValues();
}

RouteLeg::~RouteLeg() = default;

Route* RouteLeg::getRoute() const { return route_.get(); }
RouteWaypoint* RouteLeg::getFromWaypoint() const { return origin_.get(); }
RouteWaypoint* RouteLeg::getToWaypoint() const { return destination_.get(); }
RouteWaypoint* RouteLeg::getNextWaypoint() const { return next_.get(); }
BaseGeoPoint RouteLeg::getFromLocation() const { return locationOf(origin_.get()); }
BaseGeoPoint RouteLeg::getToLocation() const { return locationOf(destination_.get()); }

void RouteLeg::continueFrom(const RouteLeg& before) {
    values_.corridorWidth = before.values_.corridorWidth;
    values_.manualAltitude = before.values_.manualAltitude;
    values_.manualTAS = before.values_.manualTAS;
    values_.manualOAT = before.values_.manualOAT;
    computeValues();
}

void RouteLeg::setNextWaypoint(RouteWaypoint* next) { next_ = next; }

bool RouteLeg::computeValues() {
    RouteWaypoint *origin = origin_.get(), *destination = destination_.get();
    if (!origin || !destination) return false;
    // The leg starts where a search pattern at the origin is left, and the path flown inside the
    // pattern is added below: 12000 m of pattern and 8000 m from its exit to the destination make
    // 20000 m.
    const BaseGeoPoint from = origin->getLocation(true), to = destination->getLocation();
    SARPatternAbstract* pattern = origin->getSARPattern();
    values_.altitude = origin->getAltitudeForLeg(true);
    values_.distance = ellipsoidDistance(from, to) + (pattern ? pattern->getPathLength() : 0);
    values_.trueCourse = initialCourse(from, to);

    // Altitude and course must be stored by now: flownAltitude falls back on the one, and the wind
    // triangle needs the other.
    const double tas = getTrueAirspeed();
    const Wind wind = windAt(flownAltitude());
    double correction = 0;
    canBeFlown_ =
        !std::isnan(tas) && tas != 0 &&
        AirDataComputer::gsAndHeadingFromTasAndWindVector(tas, values_.trueCourse, wind.speed, wind.direction,
                                                          values_.groundSpeed, values_.trueHeading, correction);
    // Overwrites both values, so that none from an earlier wind or airspeed stays behind. With an
    // unknown airspeed the ground speed becomes NaN too.
    if (!canBeFlown_) {
        values_.trueHeading = values_.trueCourse;
        values_.groundSpeed = tas;
    }
    values_.ete = canBeFlown_ && values_.groundSpeed > 0 ? values_.distance / values_.groundSpeed : NAN;
    return true;
}

// The air

double RouteLeg::flownAltitude() const { return manualOr(values_.manualAltitude, values_.altitude); }

double RouteLeg::temperatureAt(double altitude) const {
    auto* weather = weatherAt(origin_.get());
    return weather ? weather->temperatureAtAltitude(altitude)
                   : TemperatureForAltitude::temperatureAtAltitude(nullptr, nullptr, altitude);
}

double RouteLeg::getOutsideAirTemperature() const {
    return manualOr(values_.manualOAT, temperatureAt(flownAltitude()));
}

void RouteLeg::setWindVector(const BasePointT<double>* vector) {
    wind_.reset();
    // The sum is NaN as soon as one part is, and the wind then stays unset, so that windAt asks
    // the weather model. A vector of 3 east and 4 north gives a speed of 5.
    if (vector && !std::isnan(vector->x + vector->y))
        wind_ = Wind{std::hypot(vector->x, vector->y), bearingOf(vector->x, vector->y)};
}

RouteLeg::Wind RouteLeg::windAt(double altitude) const {
    // A wind set by hand counts at every altitude. With neither that nor a weather model, speed
    // and direction are 0.
    if (wind_) return *wind_;
    Wind wind;
    if (auto* weather = weatherAt(origin_.get())) wind.speed = weather->windAtAltitude(altitude, wind.direction);
    return wind;
}

void RouteLeg::getWindAtLegAltitude(double& speed, double& direction) const {
    const Wind wind = windAt(flownAltitude());
    speed = wind.speed;
    direction = wind.direction;
}

// Speeds and times

double RouteLeg::getTrueAirspeed() const {
    if (!std::isnan(values_.manualTAS)) return values_.manualTAS;
    double qnh = values_.qnh;
    // The leg's own QNH comes first, then that of the destination's weather. The standard value is
    // filled in beforehand and remains where there is no weather model.
    if (std::isnan(qnh) || qnh == 0) {
        qnh = standardQNH;
        if (auto* weather = weatherAt(destination_.get())) weather->getQNH(qnh);
    }
    const double pressureAltitude = AirDataComputer::altitudeFromPressure(flownAltitude(), qnh);
    return AirDataComputer::tasFromIasAtAltitude(values_.ias, getOutsideAirTemperature(), pressureAltitude);
}

double RouteLeg::getGroundSpeed() const { return manualOr(values_.manualGroundSpeed, values_.groundSpeed); }

double RouteLeg::getSpeedForTimes() const {
    // Unlike getGroundSpeed, this ignores the still-air speed that computeValues stores for a leg
    // that can't be flown. The comparison below also turns 0 and negative speeds into NaN, so no
    // time comes out infinite or negative.
    const double speed = manualOr(values_.manualGroundSpeed, canBeFlown_ ? values_.groundSpeed : NAN);
    return speed > 0 ? speed : NAN;
}

double RouteLeg::getGSFromIASAtAltitude(double ias, double altitude) const {
    constexpr double knots = 1.9438444924406046;
    // A trial for any speed and altitude: manual airspeed, temperature and QNH of the leg are left
    // out, and the given altitude is used without a pressure correction. The course is that of the
    // last computeValues.
    const double tas = AirDataComputer::tasFromIasAtAltitude(ias, temperatureAt(altitude), altitude);
    const Wind wind = windAt(altitude);
    double groundSpeed = 0, heading = 0, correction = 0;
    if (!AirDataComputer::gsAndHeadingFromTasAndWindVector(tas, values_.trueCourse, wind.speed, wind.direction,
                                                           groundSpeed, heading, correction))
        logWarning("Can't compute GS from TAS %f with wind speed %f", tas * knots, wind.speed * knots);
    return groundSpeed;
}

double RouteLeg::getEstimatedTimeEnroute(bool roundToMinutes) const {
    // The extra time is added before rounding. 18000 m at 70 m/s take 257.1 s; with 30 s extra
    // that is 288 s, or 300 s when rounded to minutes. An unknown speed leaves the result NaN.
    const double seconds = std::ceil(manualOr(values_.manualETE, values_.distance / getSpeedForTimes()) + extraTime_);
    return roundToMinutes ? std::ceil(seconds / 60) * 60 : seconds;
}

// Distances and terrain

double RouteLeg::getDistance(bool throughPattern) const {
    RouteWaypoint* origin = throughPattern ? origin_.get() : nullptr;
    SARPatternAbstract* pattern = origin ? origin->getSARPattern() : nullptr;
    // The stored distance also serves when the pattern has no points. Otherwise the sum below
    // includes the stretch from the origin to the first point of the pattern, which computeValues
    // doesn't count.
    if (!pattern || pattern->getPath()->pointCount() == 0) return values_.distance;
    return ellipsoidDistance(origin->getLocation(), pattern->getPath()->pointAt(0)) + pattern->getPathLength() +
           ellipsoidDistance(pattern->getExitPoint(), getToLocation());
}

double RouteLeg::getDistanceUpToHere(bool throughPattern) const {
    double distance = getDistance(throughPattern);
    // The leg is retained because each turn's pool may release what get() returned. The walk ends
    // at the first leg without a living predecessor, and one NaN distance makes the whole sum NaN.
    for (Retained leg = previousLeg_.get(); leg;) {
        BaseAutoreleaseInstance pool;
        distance += leg->getDistance(throughPattern);
        leg = leg->previousLeg_.get();
    }
    return distance;
}

double RouteLeg::getMinimumSafeAltitude(int32_t* manualIsValid) const {
    if (manualIsValid) *manualIsValid = values_.manualMSAValid;
    return manualOr(values_.manualMSA, values_.msa);
}

ElevationVector* RouteLeg::getElevationVector() {
    const ElevationLeg way{locationOf(origin_.get(), true), getToLocation(), values_.corridorWidth,
                           values_.corridorWidth > 0};
    ElevationSampler* sampler = ElevationSampler::sharedSampler();
    BaseString* terrain = nullptr;
    // Asked before the profile is locked, so that the lock isn't held while the sampler is read.
    const bool isTerrainKnown = sampler->read([&] { terrain = sampler->configurationId(way.identifier()); });
    const std::lock_guard lock(profileMutex_);
    // Once an identifier is remembered, only a different known one calls for a new profile; while
    // the sampler can't tell, the old profile stays. Before that, only a change of the sampler
    // itself counts.
    const bool isTerrainNew =
        terrainOfProfile_ ? isTerrainKnown && !terrainOfProfile_->isEqual(terrain) : samplerOfProfile_.get() != sampler;
    if (!profile_ || isTerrainNew) {
        profile_ = makeRetained<ElevationVector>(true);
        samplerOfProfile_ = sampler;
    }
    if (isTerrainKnown) terrainOfProfile_ = terrain;
    // Set on every call, so that moved waypoints or a new corridor reach the profile that callers
    // already hold.
    profile_->setPoints(way.start, way.end, way.width, way.extends);
    // Keeps the profile alive for the caller even if another thread replaces it right after the
    // lock is released.
    return retainAutorelease(profile_.get());
}

// As a dictionary

bool RouteLeg::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    constexpr Values defaults;
    for (const auto& [key, value, kind] : fields)
        values_.*value = kind == unitKind::Temperature ? kelvinForKey(dictionary, key, defaults.*value)
                                                       : dictionary->doubleForKey(key, defaults.*value, kind);
    values_.manualMSAValid = dictionary->intForKey("leg_man_msa_valid"_S);
    // Limits are in pascal and are themselves excluded. A value of 1013 is dropped and 101325
    // stays; after a drop getTrueAirspeed looks to the weather or the standard.
    if (values_.qnh <= 80000 || values_.qnh >= 105000) values_.qnh = NAN;
    return true;
}

BaseDictionary* RouteLeg::_saveToDictionaryInternal() {
    auto* dictionary = make<BaseDictionary>();
    for (const auto& [key, value, kind] : fields) dictionary->setDoubleForKey(values_.*value, key, kind);
    // The flag means nothing without a manual altitude to go with it.
    if (!std::isnan(values_.manualMSA)) dictionary->setObjectForKey(values_.manualMSAValid, "leg_man_msa_valid"_S);
    return dictionary;
}

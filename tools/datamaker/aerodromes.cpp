/*
 * Reads a table in which the rows of an aerodrome's runways follow its own, and later picks the
 * runways whose ends are fit to be drawn as lines. The order of the rows matters, since a runway
 * goes to the last aerodrome before it. Where the table gives only one end, the other is reckoned,
 * and each runway's direction feeds the main one of its aerodrome.
 */
#include "datamaker/aerodromes.h"

#include <algorithm>

#include "core/values/Units.h"
#include "datamaker/sources.h"
#include "geography/geodesy/GeoCalculus.h"
#include "writer/TileBuilder.h"

namespace {

using Aero::SurfaceType;
using Aero::WaypointType;

template <class Value>
Value valueNamed(const std::map<std::string, Value>& values, const TableRow& row, std::size_t column) {
    const auto found = values.find(row.text(column));
    // This must not return, since there is no entry to read after it.
    if (found == values.end()) row.reject("\"" + row.text(column) + "\" is unknown");
    return found->second;
}

/// None for a place that belongs to no country.
uint32_t countryIn(const TableRow& row, std::size_t column) {
    const std::string& letters = row.text(column);
    const bool isCode =
        letters.size() == 2 && std::ranges::all_of(letters, [](char letter) { return letter >= 'A' && letter <= 'Z'; });
    if (!isCode && !letters.empty()) row.reject("\"" + letters + "\" is no country code such as CH");
    return Aero::countryNumber(letters);
}

PlacedWaypoint aerodromeOf(const TableRow& row) {
    static const std::map<std::string, std::pair<WaypointType, uint32_t>> typesAndWeights = {
        {"large", {WaypointType::Airport, 2}},         {"medium", {WaypointType::Airport, 1}},
        {"small", {WaypointType::Airport, 0}},         {"heli", {WaypointType::Helipad, 0}},
        {"seaplane", {WaypointType::SeaplaneBase, 0}}, {"balloon", {WaypointType::BalloonField, 0}}};
    auto* aerodrome = make<Aero::Waypoint>();
    aerodrome->idtext = str(row.text(0));
    // One word decides both: "medium" makes an airport of weight 1, "heli" a helipad of weight 0.
    std::tie(aerodrome->type, aerodrome->weight) = valueNamed(typesAndWeights, row, 1);
    aerodrome->elevation = static_cast<float>(row.number(4) * metresPerFoot);
    aerodrome->name = str(row.text(5));
    aerodrome->country = countryIn(row, 6);
    return {row.position(2), aerodrome};
}

Aero::Threshold* thresholdAt(const BaseGeoPoint& position, const std::string& name) {
    auto* threshold = make<Aero::Threshold>();
    threshold->identifier = str(name);
    // surveyedRunways() takes these steps back in reverse, so the two must change together.
    threshold->location = position.toCartesian().toCubic(anyFace).mortonID();
    return threshold;
}

/// From the ends where both are known; else the second lies where heading and length lead.
void addEnds(const TableRow& row, Aero::Runway* runway) {
    constexpr std::size_t first = 5, second = 9;
    // A row of nine columns or fewer knows only its first end. Either way the length is needed
    // below, so the caller sets it beforehand.
    const bool hasBoth = row.size() > second;
    const BaseGeoPoint start = row.position(first + 2);
    // Ends up between 1 and 360: 0.2 becomes 360, and a bearing of -90 becomes 270.
    double heading = row.number(first + 1), distance = 0, bearing = 0;
    BaseGeoPoint end;
    if (hasBoth) {
        end = row.position(second + 2);
        GeoCalculus::inverseGeodetic(start, end, &distance, &bearing);
        // For a runway of 2000 m, ends between 1000 and 4000 m apart replace the heading of the
        // table by their own bearing. Otherwise that heading stays, while the ends are still kept
        // where the table puts them.
        const bool endsAreTrusted = distance > runway->length / 2 && distance < runway->length * 2;
        if (endsAreTrusted) heading = bearing;
    } else {
        GeoCalculus::directGeodetic(start, runway->length, heading, &end);
    }
    runway->left_threshold = thresholdAt(start, row.text(first));
    // The empty name marks an end that was only reckoned, and surveyedRunways() leaves out such
    // runways because of it.
    runway->right_threshold = thresholdAt(end, hasBoth ? row.text(second) : "");
    runway->identifier = str(hasBoth ? row.text(first) + "/" + row.text(second) : row.text(first));
    // North is 360, since 0 means that the direction is not known.
    runway->orientation = runway->geo_orientation = static_cast<uint32_t>((std::lround(heading) + 359) % 360 + 1);
}

Aero::Runway* runwayOf(const TableRow& row) {
    static const std::map<std::string, SurfaceType> surfaces = {
        {"", SurfaceType::Unknown},          {"metal", SurfaceType::Unknown}, {"asphalt", SurfaceType::Asphalt},
        {"concrete", SurfaceType::Concrete}, {"grass", SurfaceType::Grass},   {"gravel", SurfaceType::Gravel},
        {"dirt", SurfaceType::Dirt},         {"water", SurfaceType::Water}};
    auto* runway = make<Aero::Runway>();
    runway->length = static_cast<float>(row.number(1) * metresPerFoot);
    runway->width = static_cast<float>(row.number(2) * metresPerFoot);
    runway->surface_type = valueNamed(surfaces, row, 3);
    runway->lighted = row.number(4) != 0;
    // Shorter rows say nothing about the ends, so the runway gets no thresholds and no direction.
    if (row.size() > 5) addEnds(row, runway);
    return runway;
}

/// That of the longest runway whose direction is known.
uint32_t mainOrientation(const Aero::Waypoint* aerodrome) {
    // Of equally long runways the first one wins, and without any known direction the result is 0.
    const Aero::Runway* longest = nullptr;
    for (const auto* runway : ItemsOf<Aero::Runway>(aerodrome->runways))
        if (runway->orientation && (!longest || runway->length > longest->length)) longest = runway;
    return longest ? longest->orientation : 0;
}

}  // namespace

std::vector<PlacedWaypoint> readAerodromes(const Sources& sources) {
    ensureAeroMessagesRegistered();
    std::vector<PlacedWaypoint> aerodromes;
    for (const TableRow& row : readTable(sources.project + "/airports.tsv")) {
        BaseAutoreleaseInstance pool;
        // The row of a runway has an empty column and then a length, where an aerodrome has a word
        // such as "small". The digits tell them apart even if an aerodrome has no identifier.
        const bool isRunway = row.text(0).empty() && row.text(1).find_first_of("0123456789") != std::string::npos;
        if (!isRunway) {
            aerodromes.push_back(aerodromeOf(row));
            continue;
        }
        if (aerodromes.empty()) row.reject("a runway comes before the first aerodrome");
        Aero::Waypoint* aerodrome = aerodromes.back().attributes;
        append(aerodrome->runways, runwayOf(row));
        // Worked out anew after each runway, since no row tells that it is the aerodrome's last.
        aerodrome->main_orientation = mainOrientation(aerodrome);
    }
    return aerodromes;
}

std::vector<std::vector<BaseGeoPoint>> surveyedRunways(const PlacedWaypoint& aerodrome) {
    constexpr double largestAerodrome = 8000;  // metres
    const auto positionOf = [](const Aero::Threshold* end) {
        return CubicGeoPointT<double>::fromMortonID(end->location).toCartesian().toGeoPoint();
    };
    std::vector<std::vector<BaseGeoPoint>> lines;
    for (const auto* runway : ItemsOf<Aero::Runway>(aerodrome.attributes->runways)) {
        // addEnds() sets both thresholds or neither, so the left one needs no test of its own.
        const bool hasBothEnds = runway->right_threshold && runway->right_threshold->identifier->length() > 0;
        if (!hasBothEnds || runway->surface_type == SurfaceType::Water) continue;
        const BaseGeoPoint start = positionOf(runway->left_threshold), end = positionOf(runway->right_threshold);
        // Stricter than the test for the heading: with a length of 2000 m the ends must lie more
        // than 1600 and less than 2400 m apart, and a length of 0 never passes. The distance to
        // the aerodrome rules out ends that agree with each other but lie elsewhere. A line over
        // the 180th meridian would run around the globe the long way, so it is left out.
        if (std::abs(GeoCalculus::distanceBetween(start, end) - runway->length) < runway->length / 5 &&
            GeoCalculus::distanceBetween(start, aerodrome.position) < largestAerodrome &&
            std::abs(start.longitude - end.longitude) < 180)
            lines.push_back({start, end});
    }
    return lines;
}

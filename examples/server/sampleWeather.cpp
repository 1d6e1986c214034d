/*
 * Makes up weather reports for a station and a list of activities in the air, both from fixed
 * tables and the given time. The reports choose a table entry by a hash of the station's name and
 * put the station and the times in front of it. The activities turn hours relative to now into
 * dates and add the position, limits and a text marked as a sample.
 */
#include "server/sampleWeather.h"

#include <algorithm>
#include <cmath>

#include "core/geometry/BaseGeoPoint.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"

namespace {

constexpr double hour = 3600;

// The first two letters of the stations that get reports; others get none.
constexpr std::string_view countries[] = {"ED", "ET", "LD", "LF", "LH", "LI", "LJ", "LK", "LO", "LS", "LZ"};

// Each pair holds only the weather itself, since sampleReports adds station, times and remark. The
// two halves go out together and should describe similar weather.
const struct {
    const char *observed, *forecast;
} situations[] = {
    {"24006KT CAVOK 14/06 Q1019 NOSIG", "24008KT CAVOK"},
    {"VRB02KT 9999 FEW045 12/05 Q1018 NOSIG", "VRB03KT 9999 SCT050"},
    {"27012G22KT 240V310 9999 SCT035 BKN080 11/04 Q1016", "27012KT 9999 SCT040"},
    {"06005KT 9999 SCT050 13/03 Q1020", "06006KT 9999 FEW050"},
    {"22009KT 8000 -SHRA SCT015 BKN025 09/07 Q1014", "23010KT 9999 -RA BKN025"},
    {"18004KT 4000 BR SCT012 07/06 Q1017", "18005KT 6000 SCT020"},
    {"00000KT 0600 FG OVC002 04/04 Q1021", "VRB02KT 1500 BR OVC004"},
};

// These numbers are sent as "aircraft_type", so the order matters. Balloon is 7, and Models skips
// 8 to be 9, which makes Fireworks 10.
enum Activity { UAV = 1, Aerobatic, AerialWork, Glider, Parachutes, FreeFlight, Balloon, Models = 9, Fireworks };

const struct {
    Activity activity;
    BaseGeoPoint centre;
    double radius;           ///< nautical miles
    double height;           ///< metres above the ground
    double start, duration;  ///< hours from now
    const char* message;
} activities[] = {
    {UAV, {8.80, 47.28}, 1.5, 120, -1, 6, "Survey flights with a drone"},
    {Aerobatic, {7.72, 47.27}, 3, 1500, -1, 4, "Aerobatic training"},
    {Parachutes, {8.08, 47.15}, 2, 3800, -2, 8, "Parachute jumping"},
    {Glider, {9.30, 47.05}, 3, 2000, -3, 9, "Winch launches and gliding"},
    {FreeFlight, {7.85, 46.68}, 4, 1800, -2, 8, "Paragliding competition"},
    {Balloon, {10.55, 47.50}, 6, 2500, 2, 5, "Meeting of hot-air balloons"},
    {AerialWork, {11.70, 47.20}, 2, 300, -1, 7, "Helicopter with external loads"},
    {Models, {9.05, 47.42}, 1, 150, -2, 6, "Model aircraft display"},
    {Fireworks, {6.60, 46.48}, 1, 300, 6, 2, "Fireworks over the lake"},
};

// Two digits each: the 9th at 7 o'clock gives "0907".
BaseString* dayAndHour(double time) {
    const BaseDate date(time);
    return formatted("%02d%02d", date.getDay(), date.getHour());
}

BaseString* dateText(double time) { return make<BaseDate>(time)->stringWithFormat(BaseDate::ISO8601); }

}  // namespace

BaseDictionary* sampleReports(const std::string& station, double now) {
    // "LSZH" passes through "LS"; "KJFK" gives null, as does a name that hasn't four characters.
    if (station.size() != 4 || std::ranges::count(countries, station.substr(0, 2)) == 0) return nullptr;
    // The time plays no part in the choice, so a station keeps its weather while the times in its
    // reports move on.
    const auto& [observed, forecast] = situations[hashBytes(station.data(), station.size()) % std::size(situations)];
    constexpr char remark[] = "RMK SAMPLE NOT FOR NAVIGATION";
    BaseString* issued = dayAndHour(now);
    // On the 9th at 14 o'clock the METAR for LSZH begins "LSZH 091400Z" and the TAF "TAF LSZH
    // 091400Z 0914/1014". The end is computed as a time 24 hours on, so it is also right at the
    // end of a month.
    return Dict("metars"_S, Array(formatted("%s %S00Z %s %s", station, issued, observed, remark)), "tafs"_S,
                Array(formatted("TAF %s %S00Z %S/%S %s %s", station, issued, issued, dayAndHour(now + 24 * hour),
                                forecast, remark)));
}

BaseArray* sampleActivities(double now) {
    constexpr int32_t aboveGround = 2;
    // With whole hours, repeated calls within an hour give the same list, "modified" included.
    now = std::floor(now / hour) * hour;
    auto* list = make<BaseArray>();
    for (const auto& [activity, centre, radius, height, start, duration, message] : activities) {
        BaseDictionary* item = centre.toDictionary();
        // The count is read before the item is added, so the ids run from 1. The radius stays in
        // nautical miles and the height in metres. A start of -1 with a duration of 6 lasts from
        // an hour ago until 5 hours from now.
        item->addEntriesFromDictionary(
            Dict("notam_id"_S, list->count() + 1, "aircraft_type"_S, int32_t{activity}, "number_of_aircraft"_S, 1,
                 "radius"_S, radius, "max_elevation"_S, height, "max_elevation_type"_S, aboveGround, "start"_S,
                 dateText(now + start * hour), "end"_S, dateText(now + (start + duration) * hour), "modified"_S,
                 dateText(now), "message"_S, formatted("SAMPLE, NOT FOR NAVIGATION: %s", message)));
        list->addObject(item);
    }
    return list;
}

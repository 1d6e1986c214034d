/*
 * Turns a fixed table of samples into NOTAM rows whose times are relative to a given moment, and
 * adds one SNOWTAM. sampleNotams rounds the moment down to the hour and numbers the rows; notamOf
 * derives the remaining fields of a message from the mode, the radius and the limit in its table
 * entry. The position and radius go both into the message and into the row around it, in different
 * forms.
 */
#include "server/sampleNotams.h"

#include "core/geometry/CubicGeoPointT.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "core/values/Units.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

using namespace Aero;

// A duration of 0 marks a NOTAM without an end, so no sample can really last 0 seconds.
constexpr double hour = 3600, day = 24 * hour, permanent = 0;

// One line of the table. An entry with a radius also needs an upper limit, because notamOf prints
// that limit in item G, where 0 would read "0FT AMSL".
struct Sample {
    const char *fir, *place;
    BaseGeoPoint position;
    NotamMode mode;
    Code23 subject;
    Code45 condition;
    double start, duration;  ///< from now
    uint32_t radius;         ///< of a circle, in nautical miles
    double upperFeet;        ///< 0 without a limit
    const char* text;
};

// clang-format off
const Sample samples[] = {
    {"LSAS", "LSZH", {8.5481, 47.4581}, NotamMode::Airport, Code23::MR, Code45::LC, -2 * hour, 14 * day, 0, 0,
     "RWY 16/34 CLSD DUE TO WIP."},
    {"LOVV", "LOWI", {11.3440, 47.2602}, NotamMode::Airport, Code23::FU, Code45::LT, -3 * day, 30 * day, 0, 0,
     "AVGAS AVBL ON REQUEST ONLY."},
    {"LSAS", "LSZB", {7.4392, 46.9711}, NotamMode::Obstacle, Code23::OB, Code45::CE, -20 * day, permanent, 0, 2100,
     "CRANE ERECTED 4 NM NW OF AD, 260 FT AGL, MARKED AND LGTD."},
    {"LSAS", "LSAS", {8.3100, 47.2000}, NotamMode::Normal, Code23::WP, Code45::LW, -hour, 7 * day, 2, 13000,
     "PJE WILL TAKE PLACE WI 2 NM RADIUS."},
    {"LSAS", "LSAS", {9.1000, 46.8500}, NotamMode::Normal, Code23::WM, Code45::LW, -day, 10 * day, 6, 16000,
     "GUN FIRING WILL TAKE PLACE WI 6 NM RADIUS."},
    {"EDMM", "EDMM", {10.9000, 47.8500}, NotamMode::Normal, Code23::RT, Code45::CA, 5 * hour, 3 * day, 10, 10000,
     "TEMPO RESTRICTED AREA ACT WI 10 NM RADIUS."},
    {"LIMM", "LIMM", {8.7000, 45.8300}, NotamMode::Normal, Code23::WG, Code45::LW, -hour, 5 * day, 5, 9500,
     "GLD COMPETITION WI 5 NM RADIUS."},
    {"LFMM", "LFMM", {6.3500, 45.7000}, NotamMode::Normal, Code23::WU, Code45::LW, 3 * hour, 2 * day, 1, 4500,
     "UNMANNED ACFT WILL OPR WI 1 NM RADIUS."},
    {"LOVV", "LOVV", {12.8900, 48.0000}, NotamMode::Normal, Code23::NV, Code45::AS, -6 * hour, 6 * day, 0, 0,
     "VOR U/S DUE TO MAINT."},
};
// clang-format on

Notam* notamOf(const Sample& sample, uint32_t number, double now) {
    // Holds for the modes Airport and Obstacle alike, so the crane at LSZB counts as at an
    // aerodrome.
    const bool isAtAerodrome = sample.mode != NotamMode::Normal;
    const bool isWarning = sample.radius > 0;
    auto* notam = make<Notam>();
    notam->id = notam->number = number;
    // Keeps the last two digits: 2031 becomes 31.
    notam->year = static_cast<uint32_t>(make<BaseDate>(now)->getYear() % 100);
    notam->series = NotamSeries::Z;
    notam->nof = "SAMPLE"_S;
    notam->fir = str(sample.fir);
    notam->mode = sample.mode;
    notam->code23 = sample.subject;
    notam->code45 = sample.condition;
    notam->traffic = NotamTraffic::IV;
    notam->purpose = NotamPurpose::BO;
    // The aerodrome goes before the radius: the closed runway gets A, the parachute jumps with
    // their radius of 2 get W, and the VOR, which has neither, gets E.
    notam->scope = isAtAerodrome ? NotamScope::A : isWarning ? NotamScope::W : NotamScope::E;
    notam->startvalidity = static_cast<uint64_t>(now + sample.start);
    // The duration runs from the start, not from now: a start 2 hours ago with 14 days ends 13
    // days and 22 hours from now.
    notam->endvalidity = static_cast<uint64_t>(sample.duration == permanent ? BaseDate::distantFuture()->seconds()
                                                                            : now + sample.start + sample.duration);
    notam->location = sample.position.toCartesian().toCubic(anyFace).mortonID();
    // Without a circle the message still gets a radius of 5, while the row made in sampleNotams
    // gets 0 and shows just the sign.
    notam->radius = isWarning ? sample.radius : 5;
    // Goes out in metres: 2100 feet become about 640. An entry without a limit gets 99,900 feet.
    notam->upper = static_cast<float>((sample.upperFeet > 0 ? sample.upperFeet : 99'900) * metresPerFoot);
    notam->itema = make<BaseTypedArray<BaseString>>();
    notam->itema->addObject(str(sample.place));
    notam->iteme = formatted("SAMPLE, NOT FOR NAVIGATION: %s", sample.text);
    // Only warnings state their limits as text. The crane has an upper limit too, but it appears
    // in the number above alone.
    if (isWarning) {
        notam->itemf = "GND"_S;
        notam->itemg = formatted("%.0fFT AMSL", sample.upperFeet);
    }
    // Narrower than isAtAerodrome: an obstacle gets no runway data.
    if (sample.mode == NotamMode::Airport) {
        notam->runway_paved = true;
        notam->runway_length = 2000;
    }
    return notam;
}

// Expects the rounded time from sampleNotams, which becomes the time of observation.
Snowtam* snowtamOfSamedan(double now) {
    auto* runway = make<RunwaySnowReport>();
    runway->id = 3;
    runway->contamination = "4/4/4"_S;
    runway->mean_depth = "10/10/20"_S;
    auto* snowtam = make<Snowtam>();
    snowtam->number = 1;
    snowtam->aerodrome = "LSZS"_S;
    snowtam->observation = static_cast<uint64_t>(now);
    snowtam->runways = make<BaseTypedArray<RunwaySnowReport>>();
    snowtam->runways->addObject(runway);
    snowtam->remarks = "SAMPLE, NOT FOR NAVIGATION."_S;
    return snowtam;
}

}  // namespace

NotamService::Rows sampleNotams(double now) {
    // Calls within the same hour thus give the same times. Rounding down can only move a start
    // earlier, so what should be in force already is.
    now = std::floor(now / hour) * hour;
    NotamService::Rows rows;
    uint32_t id = 1;
    for (const Sample& sample : samples) {
        // The table has nautical miles, the row wants metres: 2 become 3704, and 0 stays 0. The
        // row and its message share one id.
        rows.push_back(
            NotamService::row(id, notamOf(sample, id, now), sample.position, sample.radius * metresPerNauticalMile));
        ++id;
    }
    // The id has moved past the table, so after nine samples the SNOWTAM gets 10.
    rows.push_back(NotamService::row(id, snowtamOfSamedan(now), {9.8841, 46.5341}));
    return rows;
}

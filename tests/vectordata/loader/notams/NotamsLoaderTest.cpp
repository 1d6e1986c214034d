/*
 * Checks the texts written from NOTAM, SNOWTAM and ASHTAM messages, and what a map loader shows
 * for such messages once a server has published them. The text tests build a message from a
 * dictionary of fields and compare the whole output or a telling part of it. The map tests publish
 * rows through a test server, wait until the source has fetched them and the loader has updated,
 * and then look at icons, circles and payloads. The source works on a thread of its own, so
 * changes are awaited with eventually, and the thread must stop before the members it uses are
 * destroyed.
 */
#include "../LoaderTest.h"
#include "core/images/BaseImage.h"
#include "core/objects/Description.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/values/BaseDate.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/SteppedClock.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/bytesOf.h"
#include "fixtures/eventually.h"
#include "geography/coordinates/CoordinatesManager.h"
#include "platform/clock.h"
#include "server/NotamService.h"
#include "vectordata/filters/VDNotamFilter.h"
#include "vectordata/loader/notams/VDNotamsLoader.h"
#include "vectordata/loader/notams/notamTexts.h"
#include "vectordata/sources/VDNotamsSource.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"

namespace {

using namespace Aero;
using testing::EndsWith;
using testing::HasSubstr;

// Longitude comes first: the Q line prints this point as 4730N00815E.
constexpr BaseGeoPoint place{8.25, 47.5};
constexpr uint64_t march5 = 1772695800;  // 2026, 07:30
// An end at permanent is printed as PERM instead of a date. areaBit can be set in a feature id on
// top of the row number, and the payload lookup must still find the row.
constexpr uint64_t day = 86400, permanent = 64092211200, areaBit = uint64_t{1} << 62;

// Builds messages that are complete enough to print, so that a test names only the fields it is
// about.
class NotamTest : public LoaderTest {
protected:
    // Entries in changes replace the defaults of the same key, because they are added last. An
    // array is replaced as a whole: a snowtam given new runways loses runway 3.
    template <class Message>
    static Message* made(BaseDictionary* fields, BaseDictionary* changes = nullptr) {
        fields->addEntriesFromDictionary(orEmpty(changes));
        return cast<Message>(message(str(std::string_view(Message::className)), fields));
    }
    // Messages carry their position as the Morton id of a cell on the cube, not as degrees.
    static uint64_t location() { return place.toCartesian().toCubic(anyFace).mortonID(); }

    // The upper limit is in metres: 3962.4 m are 13000 ft, hence the 130 in the Q line and FL130
    // in the words. No lower limit is given, which prints as 000.
    static Notam* notam(BaseDictionary* changes = nullptr) {
        return made<Notam>(
            Dict("nof"_S, "LSSN"_S, "series"_S, "A"_S, "number"_S, 42, "year"_S, 26, "fir"_S, "LSAS"_S, "code23"_S,
                 "WP"_S, "code45"_S, "LW"_S, "traffic"_S, "IV"_S, "purpose"_S, "NBO"_S, "scope"_S, "AE"_S, "upper"_S,
                 3962.4, "location"_S, location(), "radius"_S, 5, "itema"_S, Array("LSZH"_S, "LSMD"_S),
                 "startvalidity"_S, march5, "endvalidity"_S, march5 + day, "iteme"_S, "PJE."_S),
            changes);
    }
    // The message has an observation time but no end; the payload test expects a validity of one
    // day from it.
    static Snowtam* snowtam(BaseDictionary* changes = nullptr) {
        return made<Snowtam>(Dict("number"_S, 7, "aerodrome"_S, "LSZS"_S, "observation"_S, march5, "runways"_S,
                                  Array(Dict("id"_S, 3, "contamination"_S, "4/4/4"_S))),
                             changes);
    }
    // Only an upper altitude is set; the payload test expects the lower one to be told as 0.
    static Ashtam* ashtam(BaseDictionary* changes = nullptr) {
        return made<Ashtam>(Dict("number"_S, 9, "nationalletter"_S, "LI"_S, "fir"_S, "LIRR"_S, "observation"_S, march5,
                                 "volcano"_S, "ETNA"_S, "alert_color"_S, "Red"_S, "upper_alt"_S, 3048),
                            changes);
    }
    // Makes a missing string comparable, so that an expectation prints a difference instead of
    // reading through null.
    static std::string plain(BaseString* text) { return text ? text->utf8() : "(none)"; }
};

using NotamTexts = NotamTest;

TEST_F(NotamTexts, ANotamInTheLayoutOfIcaoAndInPlainWords) {
    // The Q line joins 47.5 and 8.25 degrees, written in degrees and minutes as 4730N and 00815E,
    // with the radius 5 padded to 005. Dates are year, month, day, hour and minute with two digits
    // each.
    EXPECT_EQ(plain(icaoNotamText(notam())),
              "A0042/26 NOTAMN\nQ) LSAS/QWPLW/IV/NBO/AE/000/130/4730N00815E005\n"
              "A) LSZH LSMD B) 2603050730 C) 2603060730\nE) PJE.\n");
    EXPECT_EQ(plain(plainNotamText(notam())),
              "A0042/26\nLSZH/LSMD in FIR LSAS\nFrom FL000 to FL130\n"
              "Parachute jumping exercises, paragliding or hang gliding\nWill take place (…)\n"
              "Traffic: IFR and VFR\nPurpose: Immediate, PIB and operations\nScope: Aerodrome and En-route\n"
              "Starting 2026-03-05T07:30:00Z until 2026-03-06T07:30:00Z \n\nPJE.\n");

    // Only G is set of the two limits, yet F must be printed too, with nothing behind it.
    const Notam* full =
        notam(Dict("endvalidity"_S, permanent, "estimation"_S, true, "itemd"_S, "SR-SS"_S, "itemg"_S, "FL130"_S));
    EXPECT_THAT(plain(icaoNotamText(full)), EndsWith("C) PERM EST\nD) SR-SS\nE) PJE.\nF)  G) FL130\n"));
    EXPECT_THAT(plain(plainNotamText(full)), EndsWith("Z permanent (estimated)\nD) SR-SS\n\nPJE.\nF)  G) FL130\n"));
    // The last argument marks the end as estimated. A permanent validity drops that mark here,
    // though the ICAO text above keeps it as PERM EST; a dated end gets the localized word
    // appended.
    EXPECT_EQ(plain(validityText(march5, permanent, true)), "05-Mar-2026 07:30 Z \nPERM");
    EXPECT_EQ(plain(validityText(march5, march5 + day, true)),
              "05-Mar-2026 07:30 Z \n06-Mar-2026 07:30 Z " + plain(localizedText("kEstimated"_S)));
    EXPECT_EQ(plain(qLinePosition({-8.25, -47.5})), "4730S00815W");
    // 0.9999 degrees are 59.994 minutes, which round to 60. The carry must reach the degrees,
    // giving 4700N and 00900E rather than 4660N and 00860E.
    EXPECT_EQ(plain(qLinePosition({8.9999, 46.9999})), "4700N00900E");
}

TEST_F(NotamTexts, ValuesWithoutANameStillGiveAText) {
    // Purpose and scope are given as numbers here: 13 prints as NOM and 6 as EW. The unknown code
    // 999 falls back to UU, and an upper limit that is not a number prints as 000.
    const Notam* odd = notam(Dict("purpose"_S, 13, "scope"_S, 6, "code23"_S, 999, "upper"_S, NAN, "location"_S, -1));
    EXPECT_THAT(plain(icaoNotamText(odd)), HasSubstr("/QUULW/IV/NOM/EW/000/000/"));
    EXPECT_THAT(plain(plainNotamText(odd)), HasSubstr("Scope: En-route and Warning\n"));
    // A message without a single field set must still give a text, with no missing string leaking
    // into it as a word.
    EXPECT_THAT(plain(plainNotamText(make<Notam>())), testing::Not(HasSubstr("null")));
    // The largest possible time lies far beyond any calendar date, so only the ending is checked,
    // not the digits.
    EXPECT_THAT(plain(notamDateText(~uint64_t{0})), EndsWith(" Z "));
}

TEST_F(NotamTexts, WithoutAnEndItIsPermanentAndWithoutAPositionNoneIsTold) {
    // Zero means not given for both fields. The position disappears together with the radius,
    // although the radius is still 5, and the Q line ends right after the altitudes.
    const Notam* closure = notam(Dict("endvalidity"_S, 0, "location"_S, 0));
    EXPECT_THAT(plain(icaoNotamText(closure)), HasSubstr("/000/130/\nA) LSZH LSMD B) 2603050730 C) PERM\n"));
    EXPECT_THAT(plain(plainNotamText(closure)), HasSubstr("Z permanent\n"));
}

TEST_F(NotamTexts, ASnowtamInTheLayoutOfIcaoAndInPlainWords) {
    // LS in SWLS can only come from the aerodrome LSZS, as the message has no other field with
    // these letters. The times leave out the year: 03050730 is 5 March, 07:30.
    const std::string head = "SWLS0007 LSZS 03050730\n(SNOWTAM 0007\nA) LSZS B) 03050730\n";
    EXPECT_EQ(plain(snowtamText(snowtam())), head + "C) 3 F) 4/4/4 )\n");
    EXPECT_THAT(plain(snowtamText(snowtam(Dict("apron"_S, "ICE"_S)))), EndsWith("\nR) ICE)\n"));

    // One runway with nearly every optional field, to fix the order of the items and what is
    // printed between them.
    BaseDictionary* runway = Dict("id"_S, 21, "cleared_length"_S, 1500, "cleared_width"_S, 30, "cleared_side"_S,
                                  "Both"_S, "friction"_S, "5"_S, "taxiway_snowbanks"_S, "YES"_S);
    const Snowtam* full = snowtam(Dict("runways"_S, Array(runway), "apron"_S, "ICE"_S, "next_observation"_S,
                                       march5 + 3600, "remarks"_S, "SANDED"_S));
    // The cleared side Both shortens to LR behind the width, while the text in words below keeps
    // it as it is. There the runway number is also padded to three digits, 021.
    EXPECT_EQ(plain(snowtamText(full)), head + "C) 21 D) 1500 E) 30LR H) 5 P) YES \nR) ICE S) 03050830\nT) SANDED)\n");
    // Lengths are expected through altitudeText, so the comparison follows the unit it prints
    // instead of fixing one.
    EXPECT_EQ(plain(snowtamRunwayText(full)), "Runway 021:\n  Cleared length: " + plain(altitudeText(1500)) +
                                                  "\n  Cleared width: " + plain(altitudeText(30)) +
                                                  "\n  Cleared side: Both\n  Friction: 5\n  Taxiway snowbanks: YES\n\n"
                                                  "Apron: ICE\nNext observation: 05-Mar-2026 08:30 Z \n\nSANDED");
}

TEST_F(NotamTexts, AnAshtamInPlainWords) {
    // Fields that are not set leave out their whole line, label included.
    EXPECT_EQ(plain(ashtamText(ashtam())), "Red Alert\nVolcano: ETNA\n\n");
    const Ashtam* full = ashtam(Dict("prev_color"_S, "Orange"_S, "location"_S, location(), "eruption_time"_S, march5,
                                     "direction"_S, "E"_S, "affected_routes"_S, "M1"_S, "closure"_S, "NIL"_S,
                                     "source"_S, "PIREP"_S, "remarks"_S, "AVOID"_S));
    // The expected position is decoded from the Morton id instead of taken from place, because an
    // id names a cell of a grid and may not give back the very same degrees.
    const BaseGeoPoint stored = CubicGeoPointT<double>::fromMortonID(location()).toCartesian().toGeoPoint();
    EXPECT_EQ(plain(ashtamText(full)), "Red Alert Following Orange\nVolcano: ETNA\nLocation: " +
                                           plain(CoordinatesManager::sharedManager()->formatPosition(stored, " "_S)) +
                                           "\nEruption: 05-Mar-2026 07:30 Z \nDirection: E\nAffected air routes: M1\n"
                                           "Closure of airspace: NIL\nSource: PIREP\n\nAVOID");

    // The text follows the coordinate setting at the time of the call. A New Zealand grid cannot
    // express a point in Europe, so the position must fall back to degrees.
    ChangedSettings settings;
    settings.set("coordinateMode"_S, static_cast<int>(CoordinatesFormat::NZGD2000));
    EXPECT_NE(plain(ashtamText(full)).find("\nLocation: N "), std::string::npos) << "abroad, in degrees";
}

/// With the library's own style sheet, and a real server.
class NotamsOnTheMap : public NotamTest {
protected:
    // The address has to be set before the loader is opened. The short pauses make the source ask
    // again after a hundredth of a second, whether the last answer was good or a failure;
    // otherwise the waiting tests would take far longer.
    NotamsOnTheMap() {
        settings.set("VoskelNotamURL"_S, server.url("/notams/get_files"));
        source->pauseAfterAnswer = source->pauseAfterFailure = 0.01;
        opened(loader);
    }
    // This body runs before the members are destroyed, so the thread has ended by the time the
    // server, the settings and the folder go away.
    ~NotamsOnTheMap() override { source->stopThread(); }

    /// Until the loader knows the database.
    void publish(const NotamService::Rows& rows) {
        // Metadata shows that the source has the database, not that the loader has taken it up. An
        // update seen now may still stem from an earlier poll, so three are awaited one after
        // another.
        service.publishDatabase(rows);
        EXPECT_TRUE(eventually([&] { return source->getMetadata() != nullptr; }));
        for (int polls = 0; polls < 3; ++polls) EXPECT_TRUE(eventually([&] { return updates() > 0; }));
    }
    // Days count from the start of the test: -1 to 1 is in force, 5 to 6 is still to come, -2 to
    // -1 is over. The plain 86400 keeps negative days in signed arithmetic, since the constant day
    // is unsigned.
    Notam* during(int64_t firstDay, int64_t lastDay) const {
        return notam(Dict("startvalidity"_S, now + firstDay * 86400, "endvalidity"_S, now + lastDay * 86400));
    }
    // Icon keys by row number, from the one level 6 tile around place, where the tests put all
    // their rows. The map sorts by number, so the order of loading does not matter to the
    // comparisons.
    std::map<int64_t, std::string> signs() {
        std::map<int64_t, std::string> keys;
        for (auto* icon : elementsOf<VectorEnginePointData>(load(loader, tileAt(place, 6))))
            keys[icon->objectId] = icon->iconKey->utf8();
        return keys;
    }
    // Asks the shared lookup by kind and id instead of the loader itself, so it also covers that
    // an opened loader can be found there. Null means that the message is not known.
    static BaseDictionary* payloadOf(uint64_t id) {
        return VDPayloadGetter::findPayload(static_cast<uint8_t>(VEDataKind::kNotam), id);
    }
    /// As text; "(none)" stands for a key that must be missing.
    static void expectEntries(BaseDictionary* payload, const std::map<std::string, std::string>& entries) {
        // A missing payload is read as an empty one, so each expected text fails with its own key.
        for (const auto& [key, text] : entries) {
            BaseObject* value = orEmpty(payload)->objectForKey(str(key));
            EXPECT_EQ(plain(value ? BaseObject::toString(value, describe::Display) : nullptr), text) << key;
        }
    }

    // The order matters: members are built from top to bottom and destroyed in reverse. The folder
    // must exist before the database path in it is used, the pool before the objects made below
    // it, and the server before its service.
    const TemporaryFolder folder;
    BaseAutoreleaseInstance pool;
    ChangedSettings settings;
    SampleServer server;
    NotamService service{server};
    // Taken once, so that all validities of a test are measured from the same moment.
    const int64_t now = static_cast<int64_t>(BaseDate::currentTime());
    VDNotamsSource* const source = make<VDNotamsSource>(str(folder.path("notams.vtdb")));
    VDNotamsLoader* const loader = make<VDNotamsLoader>(source);
};

TEST_F(NotamsOnTheMap, SignsAndCirclesFollowValidityAndUpdates) {
    EXPECT_FALSE(payloadOf(1)) << "before the first database";
    // The fourth argument asks for a circle. Rows 1 and 3 have one, but row 3 is over, so a single
    // circle and the signs 1 and 2 remain.
    publish({NotamService::row(1, during(-1, 1), place, 3000), NotamService::row(2, during(5, 6), place),
             NotamService::row(3, during(-2, -1), place, 3000)});
    auto shown = signs();
    ASSERT_THAT(shown, testing::ElementsAre(testing::Key(1), testing::Key(2)));
    EXPECT_NE(shown[1], shown[2]) << "in force, and not yet";
    const auto circles = elementsOf<VectorEngineStyledPolygonData>(load(loader, tileAt(place, 6)));
    ASSERT_EQ(circles.size(), 1u);
    // The id on the circle has to lead to the message as an area, in contrast to row 2, which is a
    // plain sign. The state is 0 in force, 1 to come and 2 over; an expired message keeps its
    // payload but loses its icon.
    expectEntries(payloadOf(static_cast<uint64_t>(circles[0]->featureIds->longLongAtIndex(0))),
                  {{"payloadType", "area_notams"}, {"kNotamCurrentlyActive", "0"}});
    expectEntries(payloadOf(2), {{"payloadType", "notams"}, {"kNotamCurrentlyActive", "1"}});
    expectEntries(payloadOf(3), {{"kNotamCurrentlyActive", "2"}, {"icon", "(none)"}});
    EXPECT_TRUE(orEmpty(payloadOf(1))->objectForKey<BaseImage>("icon"_S));

    // Both changes come in one update, so once row 1 is gone row 2 must already show the icon that
    // row 1 had while in force.
    service.publishUpdate({NotamService::deletion(1), NotamService::row(2, during(-1, 1), place)});
    EXPECT_TRUE(eventually([&] { return !payloadOf(1); }));
    EXPECT_THAT(signs(), testing::ElementsAre(testing::Pair(2, shown[1])));
}

TEST_F(NotamsOnTheMap, ComeIntoForceAndExpireWhileTheServiceIsOutOfReach) {
    publish({NotamService::row(1, during(-1, 1), place), NotamService::row(2, during(5, 6), place)});
    const std::string inForce = signs()[1];
    server.setFault("/notams/get_files", SampleServer::Fault::Unavailable);
    server.recordRequests();
    // Two requests recorded after the fault was set show that the source keeps asking and is
    // getting failures. The following call takes up updates still waiting, so that a later one can
    // only come from the clock.
    ASSERT_TRUE(eventually([&] { return server.requests("/notams/get_files").size() >= 2; }));
    updates();

    {
        // At 5.5 days row 1, which ended after one day, is over, and row 2, valid from day 5 to 6,
        // has begun.
        const SteppedClock later(static_cast<double>(now) + 5.5 * day);
        EXPECT_TRUE(eventually([&] { return updates() > 0 && signs() == decltype(signs()){{2, inForce}}; }));
        // The thread must end while the stepped clock is still in place, so that it does not see
        // time jump back.
        source->stopThread();
    }
    // Called after the real clock has returned, so that the window of valid times shifted by this
    // test does not stay behind for later ones.
    refreshNotamWindow();
}

TEST_F(NotamsOnTheMap, AreToldAsTheyAreDrawnWhileAnotherProgramStoresOthers) {
    publish({NotamService::row(1, during(-1, 1), place)});
    // Loading the tile first puts row 1 on the map; the lookup below relies on what was drawn.
    EXPECT_EQ(signs().size(), 1u);
    SQLWrapper* otherProgram = SQLWrapper::open(source->getPath(), SQLMode::Unshared);
    // The unshared connection acts as a second program and holds the database until it is closed.
    // A payload lookup that had to wait for this lock would use up the whole waiting time measured
    // below.
    ASSERT_TRUE(otherProgram->executeQuery("BEGIN EXCLUSIVE"_S));
    constexpr double asLongAsQueriesWait = 5;  // seconds
    const double start = platform::monotonicSeconds();
    expectEntries(payloadOf(1), {{"payloadType", "notams"}, {"Code", "QWPLW"}});
    EXPECT_LT(platform::monotonicSeconds() - start, asLongAsQueriesWait);
    otherProgram->close();
}

TEST_F(NotamsOnTheMap, EachKindOfMessageHasItsPayload) {
    NotamUpdate* damaged = NotamService::row(5, notam(), place);
    // The row arrives like the others, but its message cannot be read, so it must end up without a
    // payload and without harm to its neighbours.
    damaged->data = bytesOf("\x7F damaged");
    Notam* activation = notam(Dict("code45"_S, "XX"_S, "mode"_S, "Airspace"_S, "airspaces_names"_S, Array("R1"_S)));
    publish({NotamService::row(1, notam(Dict("itemf"_S, "GND"_S)), place), NotamService::row(2, activation, place),
             NotamService::row(3, snowtam(), place), NotamService::row(4, ashtam(), place), damaged,
             NotamService::row(7, notam(Dict("endvalidity"_S, 0)), place),
             NotamService::row(8, ashtam(Dict("upper_alt"_S, 0)), place)});
    // The two numbers are march5 and march5 plus 86400 seconds.
    const std::string periods = "[[1772695800, 1772782200]]", validity = "05-Mar-2026 07:30 Z \n06-Mar-2026 07:30 Z ";
    const std::string jumping = "Parachute jumping exercises, paragliding or hang gliding";

    // clang-format off
    expectEntries(payloadOf(1), {
        {"location_indicator", "LSZH, LSMD"}, {"detailed_periods", periods}, {"Validity", validity},
        {"Title", jumping + " / Will take place (…)"}, {"ShortTitle", jumping}, {"NotamCode45", "Will take place (…)"},
        {"Traffic", "IFR_and_VFR"}, {"Code", "QWPLW"}, {"ID", "LSSN A0042/26"}, {"raw_notam", "PJE."},
        {"ItemD", "(none)"}, {"ItemE", "PJE."}, {"ItemF", "GND"}, {"ItemG", "(none)"}});
    // Without a name for code45 the title is the subject alone, with no slash behind it. State 3
    // belongs to this message, which carries a mode and the names of airspaces.
    expectEntries(payloadOf(2), {{"Title", jumping}, {"NotamCode45", "(none)"}, {"kNotamCurrentlyActive", "3"}});
    // An end of 0 is told as the permanent time in the periods and as PERM in the validity. The
    // message counts as in force because it has begun and does not end.
    expectEntries(payloadOf(7), {{"Validity", "05-Mar-2026 07:30 Z \nPERM"}, {"kNotamCurrentlyActive", "0"},
                                 {"detailed_periods", "[[1772695800, 64092211200]]"}});
    // The bit in the id does not change the type: this is still a plain sign. The period ends one
    // day after the observation.
    expectEntries(payloadOf(3 | areaBit), {
        {"payloadType", "notams"}, {"location_indicator", "LSZS"}, {"detailed_periods", periods}, {"Title", "SNOWTAM"},
        {"ID", "LSZS 0007"}, {"Traffic", "IV"}, {"Code", "QYAXX"}, {"raw_notam", plain(snowtamText(snowtam()))},
        {"ItemE", plain(snowtamRunwayText(snowtam()))}});
    // An ashtam is told as an area even though its row asks for no circle, and its location is the
    // FIR, not an aerodrome.
    expectEntries(payloadOf(4), {
        {"payloadType", "area_notams"}, {"location_indicator", "LIRR"}, {"Validity", validity}, {"ShortTitle", "ASHTAM"},
        {"ID", "LI 0009"}, {"Code", "QYBXX"}, {"ItemE", plain(ashtamText(ashtam()))},
        {"ItemF", plain(altitudeText(0))}, {"ItemG", plain(altitudeText(3048))}});
    // An upper altitude of 0 means that no range is known, so the lower one is left out as well.
    expectEntries(payloadOf(8), {{"ShortTitle", "ASHTAM"}, {"ItemF", "(none)"}, {"ItemG", "(none)"}});
    // clang-format on
    EXPECT_TRUE(orEmpty(payloadOf(2))->arrayForKey("kNotamActivateAirspaces"_S)->containsObject("R1"_S));

    // The setting is read at each lookup, so messages already loaded change their raw text at
    // once: the ICAO layout for 1, plain words for 2, and item E alone before it was set.
    settings.set("notams_popup_mode"_S, 1);
    expectEntries(payloadOf(2), {{"raw_notam", plain(icaoNotamText(activation))}});
    settings.set("notams_popup_mode"_S, 2);
    expectEntries(payloadOf(2), {{"raw_notam", plain(plainNotamText(activation))}});
    // Row 5 was published damaged, and row 6 was not published at all.
    EXPECT_FALSE(payloadOf(5));
    EXPECT_FALSE(payloadOf(6));
    // Row 1 exists, but the loader must not answer for a kind of data that is not its own.
    EXPECT_FALSE(loader->payloadForFeature(static_cast<uint8_t>(VEDataKind::kAdvisory), 1));
}

}  // namespace

/*
 * Feeds METAR and TAF texts to WeatherObject and compares the resulting tokens, mostly as one
 * string of their display texts joined by bars. Reports name only a day of the month and a time,
 * so the fixture holds a stepped clock, and parsing, age and validity are all judged against it.
 * Tables first fix how single groups read and which ones are refused, then come whole reports,
 * dates around the turn of a month and the flight category. The last tests cover ageing,
 * descriptions and randomly damaged texts, where only the bounds of the values are checked.
 */
#include "weather/stations/WeatherObject.h"

#include <gmock/gmock.h>

#include <random>

#include "core/objects/Description.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/SteppedClock.h"

namespace {

using enum WeatherToken::Kind;
using testing::ElementsAre;

class WeatherReports : public testing::Test {
protected:
    // Returns the whole record, so that a test can ask for its tokens as well as its category or
    // age. No timestamp is set here; the tests of age do that themselves after parsing.
    static WeatherObject* observed(const std::string& metar) {
        auto* weather = make<WeatherObject>();
        weather->parseMetar(str(metar));
        return weather;
    }
    static WeatherObject::Tokens* forecast(const std::string& taf) {
        auto* weather = make<WeatherObject>();
        weather->parseTAF(str(taf));
        return weather->forecastWeather;
    }
    /// Without the station and the time that every report begins with.
    static std::string textsOf(WeatherObject::Tokens* tokens, uint32_t first = 2) {
        // The bar goes in front of each text but the first one taken, so a list with no more than
        // `first` tokens gives an empty string. That is how a test sees that a group left no
        // token.
        std::string texts;
        for (uint32_t i = first; i < tokens->count(); ++i)
            texts.append(i > first ? " | " : "").append(tokens->objectAtIndex(i)->text->view());
        return texts;
    }
    // The clock moves only by differences, so the distance to the wanted time is passed. It may be
    // negative, which sets the clock back.
    void setClock(const char* time) { clock.advance(BaseDate::secondsFromString(str(time)) - clock.now()); }

    // Noon on the 12th, so a report of 121150Z is ten minutes old when a test begins.
    SteppedClock clock{BaseDate::secondsFromString("2031-03-12T12:00:00Z"_S)};
};

TEST_F(WeatherReports, EachGroupReadsInPlainEnglish) {
    // Statute miles become metres at 1609 each with the fraction cut off: 2 1/2SM is 4022.5 and
    // gives 4022. 11/2SM is read as 1 1/2, thus 2413, and not as eleven halves. For clouds the
    // value is the height that counts as a ceiling, so FEW020TCU gives 5000 although its text says
    // 2000 ft, while BKN020CB gives 2000.
    const struct {
        const char* group;
        WeatherToken::Kind kind;
        const char* text;
        // A case that leaves this out still checks the value: the token must then have 0.
        int32_t value = 0;
    } cases[] = {
        {"+TSRA", kWeatherWeather, "heavy thunderstorm rain"},
        {"-DZ", kWeatherWeather, "light drizzle"},
        {"SHRA", kWeatherWeather, "showers rain"},
        {"VCFG", kWeatherWeather, "in the vicinity fog"},
        {"TSGR", kWeatherWeather, "thunderstorm hail"},
        {"+TSRAGR", kWeatherWeather, "heavy thunderstorm hail"},
        {"TSSN", kWeatherWeather, "thunderstorm snow"},
        {"-SNRA", kWeatherWeather, "light snow"},
        {"RETSRA", kWeatherWeather, "recent thunderstorm rain"},
        {"NSW", kWeatherWeather, "no significant weather"},
        {"WS020/24045KT", kWeatherWeather, "wind shear at 2000 ft AGL true direction 240° at 45 kt"},
        {"WS015/090105KT", kWeatherWeather, "wind shear at 1500 ft AGL true direction 090° at 105 kt"},
        {"WSCONDS", kWeatherWeather, "wind shear"},
        {"BKN020CB", kWeatherClouds, "broken clouds at 2000 ft AGL cumulo nimbus", 2000},
        {"FEW020TCU", kWeatherClouds, "few clouds at 2000 ft AGL towering cumulus", 5000},
        {"OVC///", kWeatherClouds, "overcast", -1},
        {"CAVOK", kWeatherClouds, "ceiling and visibility ok", 5000},
        {"///005///", kWeatherClouds, "clouds of unknown amount at 500 ft AGL", 500},
        {"///020CB", kWeatherClouds, "clouds of unknown amount at 2000 ft AGL cumulo nimbus", 2000},
        {"//////TCU", kWeatherClouds, "unknown clouds towering cumulus", WeatherToken::notMeasured},
        {"180V240", kWeatherWind, "var. 180 to 240"},
        {"VRB03KT", kWeatherWind, "variable 3 kt"},
        {"24015G25KT", kWeatherWind, "240° at 15 kt gust 25 kt"},
        {"090105G130KT", kWeatherWind, "090° at 105 kt gust 130 kt"},
        {"12005MPS", kWeatherWind, "120° at 5 mps"},
        {"270P49MPS", kWeatherWind, "270° at more than 49 mps"},
        {"9999", kWeatherVisibility, "10km or more", 9999},
        {"0800", kWeatherVisibility, "800 meters", 800},
        {"1200SW", kWeatherVisibility, "1200 meters to the southwest", 1200},
        {"////", kWeatherVisibility, "unknown visibility", WeatherToken::notMeasured},
        {"4000NDV", kWeatherVisibility, "4000 meters, no directional variation", 4000},
        {"20KM", kWeatherVisibility, "20km", 20000},
        {"P6SM", kWeatherVisibility, "more than 6 statute miles", 9654},
        {"1/2SM", kWeatherVisibility, "1/2 statute miles", 804},
        {"M1/4SM", kWeatherVisibility, "less than 1/4 statute miles", 402},
        {"2 1/2SM", kWeatherVisibility, "2 1/2 statute miles", 4022},
        {"11/2SM", kWeatherVisibility, "1 1/2 statute miles", 2413},
        {"R27L/1200FT", kWeatherRunwayVisualRange, "27L 1200 ft"},
        {"R06/P1500N", kWeatherRunwayVisualRange, "06 more than 1500 m"},
        {"R24/2600V4000FT/D", kWeatherRunwayVisualRange, "24 2600 ft"},
        {"M05/M07", kWeatherTemperature, "-5, dp -7"},
        {"12/", kWeatherTemperature, "12"},
        {"M02///", kWeatherTemperature, "-2"},
        {"TX15/1214Z", kWeatherMaxTemperature, "15 at 14:00 UTC"},
        {"TNM02/1224Z", kWeatherMinTemperature, "-2 at 00:00 UTC"},
        {"A2992", kWeatherQNH, "1013 hPa"},
        {"Q0998=", kWeatherQNH, "998 hPa"},
        {"FM1200", kWeatherTime, "From 12:00"},
        {"FM151230", kWeatherTime, "From 12:30"},
        {"PROB30", kWeatherTrend, "Probability 30%"},
        {"PROB", kWeatherTrend, "Probability"},
    };
    for (const auto& c : cases) {
        // The group under test stands last, behind the station and time that textsOf skips. An
        // equal text therefore also proves that the group made exactly one token, even where it
        // has two words as in 2 1/2SM. The time of issue supplies the date for groups such as
        // TNM02/1224Z, whose hour 24 reads as 00:00.
        WeatherObject::Tokens* tokens = forecast(std::string("TAF LSZH 121100Z ") + c.group);
        // A wrong text ends the test here, because lastObject might then be the time or the
        // station and the next two checks would mean nothing.
        ASSERT_EQ(textsOf(tokens), c.text) << c.group;
        EXPECT_EQ(tokens->lastObject()->kind, c.kind) << c.group;
        EXPECT_EQ(tokens->lastObject()->value, c.value) << c.group;
    }
}

TEST_F(WeatherReports, WhatOnlyLooksLikeAMeasurementIsLoggedAndLeftOut) {
    // Many of these differ by little from a group that is accepted: four slashes are an unknown
    // visibility, but two, three or five are nothing, and 1200SW has a direction where 1200X has
    // none. Others have the right shape but an impossible number, such as the divisor in 1/0SM or
    // day 45 in 451200Z.
    for (const std::string group :
         {"AUTO",    "AMD",      "COR",     "AT1200",     "//",         "///", "/////", "1200X",
          "/////KT", "240//KT",  "Q////",   "A////",      "800",        "GRN", "BLU",   "SNOCLO",
          "1/0SM",   "R24/////", "451200Z", "R24/290050", "R24/CLRD70", "-",   "2900/", "Q101399"}) {
        // A new log for each group, so that the count below cannot include messages from an
        // earlier one.
        LoggedMessages log;
        EXPECT_EQ(textsOf(observed("METAR LSZH 121150Z " + group)->currentWeather), "") << group;
        EXPECT_EQ(log.count("Items could not be parsed " + group), 1) << group;
    }
}

TEST_F(WeatherReports, NumbersBehindAWordBelongToIt) {
    // Three tokens are skipped here, as the period 1212/1312 follows station and time. 24045KT
    // behind WIND must not become a second wind, nor 1010 behind MAX a visibility of 1010 meters.
    EXPECT_EQ(textsOf(forecast("TAF NZWN 121106Z 1212/1312 35015KT 20KM 2000FT WIND 24045KT QNH MNM 998 MAX 1010"), 3),
              "350° at 15 kt | 20km");
    EXPECT_EQ(textsOf(forecast("TAF YMML 121106Z 1212/1312 35015KT T 20 23 25 22 Q 1017 1016 1014 1015"), 3),
              "350° at 15 kt");
    // 1218 and 1306 have the four digits of a visibility, but belong to AFT and NEXT.
    EXPECT_EQ(textsOf(forecast("TAF KBIX 121106Z 1212/1312 35015KT 9000 LAST NO AMDS AFT 1218 NEXT 1306"), 3),
              "350° at 15 kt | 9000 meters");
    // INTER is a word with a meaning of its own: it reads as a trend, and its period and weather
    // are kept.
    EXPECT_EQ(textsOf(forecast("TAF YSSY 121106Z 1212/1312 35015KT INTER 1214/1218 TSRA"), 3),
              "350° at 15 kt | Temporary | 2031-03-12 14:00 to 18:00 UTC | thunderstorm rain");
}

TEST_F(WeatherReports, WholeReportsComeOutInTheirOrder) {
    // Starts at token 0 to show the station too. METAR, COR and AUTO leave no token, tabs, line
    // breaks and double spaces all separate groups, and the closing equals sign is dropped.
    EXPECT_EQ(
        textsOf(observed("METAR COR LSZH 121150Z AUTO 24005KT\n9999\tFEW030  12/05 Q1018 NOSIG=")->currentWeather, 0),
        "LSZH, ... airport | 2031/03/12 11:50 UTC | 240° at 5 kt | 10km or more | few clouds at 3000 ft AGL | "
        "12, dp 5 | 1018 hPa | No significant changes");
    // Behind RMK the words come out as they stand: 1/2 is no visibility there, whereas 1 1/4SM
    // before it is joined from two groups.
    EXPECT_EQ(textsOf(observed("KBOS 121154Z 1 1/4SM FZFG A3001 RMK AO2 SLP132 VIS 1/2")->currentWeather),
              "1 1/4 statute miles | freezing fog | 1016 hPa | AO2 | SLP132 | VIS | 1/2");
    // Hour 24 is midnight of the following day, so 1220/1224 ends on the 13th at 00:00. A period
    // that ends on the day it began shows the date only once.
    EXPECT_EQ(textsOf(forecast("TAF AMD KJFK 121130Z 1212/1318 P6SM FM121800 VCSH TEMPO 1220/1224 3SM")),
              "2031-03-12 12:00 to 2031-03-13 18:00 UTC | more than 6 statute miles | From 18:00 | "
              "in the vicinity showers | Temporary | 2031-03-12 20:00 to 2031-03-13 00:00 UTC | 3 statute miles");
    // Only one token comes before the visibility in this report, hence the 1.
    EXPECT_EQ(textsOf(observed("K1V4 121154Z 2SM FZRA VV002")->currentWeather, 1),
              "2 statute miles | freezing rain | sky obscured at 200 ft AGL");
    // A report this short leaves the list empty, without even station or time.
    EXPECT_EQ(observed("LSZH 121150Z 24005KT")->currentWeather->count(), 0u);
    EXPECT_EQ(textsOf(forecast("TAF LSZH 1212/1318 9999"), 1), "10km or more") << "a period needs a time of issue";
}

TEST_F(WeatherReports, DaysBelongToTheNearestMonth) {
    // Each case puts the clock close to the end of a month. Five minutes into 1 April, 312350Z is
    // 31 March, a quarter of an hour ago; two minutes before March, 010000Z is already 1 March.
    // Hour 24 of 31 December has to carry into the next year.
    const struct {
        const char *now, *groups, *texts;
    } cases[] = {
        {"2031-04-01T00:05:00Z", "312350Z 0100/0206",
         "2031/03/31 23:50 UTC | 2031-04-01 00:00 to 2031-04-02 06:00 UTC"},
        {"2031-02-28T23:58:00Z", "010000Z 0100/0109", "2031/03/01 00:00 UTC | 2031-03-01 00:00 to 09:00 UTC"},
        {"2031-12-30T23:30:00Z", "302300Z 3100/3124",
         "2031/12/30 23:00 UTC | 2031-12-31 00:00 to 2032-01-01 00:00 UTC"},
        {"2032-01-01T03:00:00Z", "010250Z 3124/0106", "2032/01/01 02:50 UTC | 2032-01-01 00:00 to 06:00 UTC"},
        {"2032-01-01T03:00:00Z", "311700Z 3118/0106",
         "2031/12/31 17:00 UTC | 2031-12-31 18:00 to 2032-01-01 06:00 UTC"},
    };
    for (const auto& c : cases) {
        // Must come before the parsing, which turns days into dates by the clock. The cases are
        // not in order of time, so this also sets the clock back.
        setClock(c.now);
        EXPECT_EQ(textsOf(forecast(std::string("TAF LSZH ") + c.groups), 1), c.texts) << c.now;
    }
}

TEST_F(WeatherReports, TheLowestCeilingAndVisibilityDecideTheCategory) {
    using enum WeatherObject::FlightCategory;
    // The limits follow from the pairs around them: vmc needs 5000 m and 3000 ft, marginal 3000 m
    // and 1000 ft, and less of either is imc. Thus 3SM, 4827 m, is marginal and 1 3/4SM, 2815 m,
    // is imc. Few and scattered clouds form no ceiling, the lowest of several visibilities counts,
    // a TEMPO group counts as well, and remarks do not.
    const std::pair<const char*, WeatherObject::FlightCategory> cases[] = {
        {"CAVOK", vmc},
        {"5000 SCT002 BKN030", vmc},
        {"9999 BKN029", marginal},
        {"4900 NSC", marginal},
        {"4KM NSC", marginal},
        {"3000 OVC010", marginal},
        {"3SM CLR", marginal},
        {"2 1/2SM CLR", marginal},
        {"1 3/4SM CLR", imc},
        {"2900 FEW050", imc},
        {"9999 BKN009 OVC050", imc},
        {"9999 BKN///", imc},
        {"4SM -SN VV005", imc},
        {"9999 FEW030 TEMPO 2000", imc},
        {"10SM CLR RMK OVC002", vmc},
        {"NIL", unknown},
        {"6000 0800N BCFG FEW040", imc},
        {"8000 // ///005///", imc},
        {"AUTO 24005KT //// ////// 12/05 Q1018", unknown},
        {"AUTO //// NCD", unknown},
        {"AUTO 9999 ////// BECMG CAVOK", unknown},
        {"AUTO //// BKN020", marginal},
        {"AUTO //// CAVOK", vmc},
        {"AUTO 0800 //////", imc},
        {"AUTO 9999 SCT030 //////CB", vmc},
        {"AUTO 9999 //////CB", unknown},
        {"AUTO 24005KT 9999 12/05", vmc},
    };
    // A value that was not measured makes the category unknown only if the measured rest would
    // allow vmc: //// with BKN020 is still marginal, and 0800 with ////// still imc. A later BECMG
    // CAVOK does not fill the gap, but a measured SCT030 beside //////CB does. A report without
    // any cloud group can be vmc.
    for (const auto& [groups, category] : cases)
        EXPECT_EQ(observed(std::string("METAR LSZH 121150Z ") + groups)->getFlightCategory(), category) << groups;
}

TEST_F(WeatherReports, ARecordGrowsOldSoonerWithoutAnObservation) {
    WeatherObject* complete = observed("LSZH 121150Z 24005KT 0800");
    auto* forecastOnly = make<WeatherObject>();
    forecastOnly->parseTAF("TAF LSZH 121100Z 1212/1312 0800"_S);
    for (WeatherObject* weather : {complete, forecastOnly}) weather->setTimestamp(clock.now());
    EXPECT_FALSE(forecastOnly->isValid());
    // The forecast's 0800 would be imc, but only an observation gives a category.
    EXPECT_EQ(forecastOnly->getFlightCategory(), WeatherObject::unknown);

    // Sets the clock to an age counted from the timestamp, whatever the previous call left, so the
    // calls don't add up. The results are, in order: forecast alone due, complete record due,
    // complete record valid.
    const auto after = [&](double seconds) {
        clock.advance(complete->getTimestamp() + seconds - clock.now());
        return std::vector{forecastOnly->needsUpdate(), complete->needsUpdate(), complete->isValid()};
    };
    // A record with an observation is due once it is older than 1800 seconds and invalid from
    // 86400 on. One without is due much sooner.
    EXPECT_THAT(after(300), ElementsAre(false, false, true));
    EXPECT_THAT(after(1800), ElementsAre(true, false, true));
    EXPECT_THAT(after(1801), ElementsAre(true, true, true));
    EXPECT_THAT(after(86400), ElementsAre(true, true, false));
    // A timestamp ahead of the clock by more than the same 1800 seconds also makes the record due,
    // but leaves it valid.
    EXPECT_THAT(after(-1801), ElementsAre(true, true, true));
}

TEST_F(WeatherReports, WhatSeemsToLieAheadIsOfLastMonth) {
    // At noon on the 12th, 111205Z is 23 hours and 55 minutes old and still current. 121255Z lies
    // 55 minutes ahead and is accepted, while 121305Z at 65 minutes is taken for last month's.
    const std::pair<const char*, bool> observations[] = {
        {"111205Z", true}, {"121150Z", true}, {"121255Z", true}, {"121305Z", false}, {"131150Z", false}};
    for (const auto& [time, isCurrent] : observations) {
        WeatherObject* weather = observed(std::string("LSZH ") + time + " 24005KT CAVOK");
        weather->setTimestamp(clock.now());
        EXPECT_EQ(weather->isCurrent(), isCurrent) << time;
    }
    WeatherObject *today = observed("LSZH 121150Z 24005KT CAVOK"), *lastMonth = observed("LSZH 131050Z 24005KT CAVOK");
    for (WeatherObject* weather : {today, lastMonth}) weather->setTimestamp(clock.now());
    // It is now 10:00, and the report of 11:50 lies almost two hours ahead. Judged afresh it would
    // fail, so what was settled at noon has to hold.
    clock.advance(-2 * 3600);
    EXPECT_TRUE(today->isCurrent()) << "the clock was set back";
    // Now 11:00 on the 13th. 131050Z would look ten minutes old if its month were worked out
    // again.
    clock.advance(25 * 3600);
    EXPECT_FALSE(lastMonth->isCurrent()) << "also on the day that it names";
}

TEST_F(WeatherReports, DescriptionsNameTheKindAndFollowThePressureUnit) {
    WeatherObject* weather = observed("METAR LSZH Q1013 NOSIG");
    weather->setStationID("LSZH"_S);
    ChangedSettings settings;
    // Changed after the parsing, so the text below has to be made when it is read: 1013 hPa are
    // 29.91 inHg.
    settings.set("pressureUnit"_S, 1);
    EXPECT_EQ(BaseObject::toString(weather->currentWeather->objectAtIndex(1))->view(), "kWeatherQNH: 29.91 inHg");
    EXPECT_EQ(observed("METAR KJFK 121151Z A3000")->currentWeather->lastObject()->getDisplayText()->view(),
              "30.00 inHg");
    EXPECT_EQ(weather->currentWeather->lastObject()->describe()->view(), "No significant changes");
    // The JSON keeps hPa whatever the setting says, and leaves out the token in front of the QNH.
    // Sorted keys make the text comparable as a whole.
    EXPECT_EQ(BaseObject::toString(weather, describe::JSON | describe::Compact | describe::SortKeys)->view(),
              R"({"currentWeather":[{"description":"1013 hPa","type":"kWeatherQNH"},)"
              R"({"description":"No significant changes","type":"kWeatherTrend"}],)"
              R"("forecastWeather":[],"stationID":"LSZH"})");
}

TEST_F(WeatherReports, DamagedTextsGiveNoImpossibleValues) {
    const std::string sound =
        "TAF KJFK 121130Z 1212/1318 24015G25KT 180V240 2 1/2SM R04R/P1500FT +TSRA BKN020CB "
        "WS020/24045KT M05/M07 TX15/1214Z A2992 FM121800 PROB30 0800 RMK AO2";
    // Bytes that occur in real groups, so that many damaged texts still look enough like a report
    // to get deep into the parser.
    constexpr std::string_view likelyBytes = "0123456789/ MPVZ";
    // A fixed seed repeats the same texts in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        // Releases the objects of each round, which would otherwise pile up over 2000 rounds.
        BaseAutoreleaseInstance pool;
        std::string text = sound;
        for (int change = 0; change < 12; ++change) {
            // Three of four bytes are likely ones; the fourth can be any value, also zero or
            // outside ASCII.
            const char byte = random() % 4 ? likelyBytes[random() % likelyBytes.size()] : static_cast<char>(random());
            // The text cannot run empty, which the remainder by its size relies on: twelve changes
            // remove at most 24 bytes of well over 100.
            const std::size_t place = random() % text.size(), removed = random() % 3;
            text.replace(place, removed, random() % 3, byte);
        }
        for (WeatherToken* token : *forecast(text)) {
            // -1 is a legal value, as for OVC/// above; anything lower would be a number that went
            // wrong.
            ASSERT_GE(token->value, -1) << text;
            if (token->date) {
                // Days are resolved to the nearest month, so even a damaged one must stay within
                // 32 days of the clock, before or after.
                ASSERT_NEAR(token->date->seconds(), clock.now(), 32 * 86400.0) << text;
            }
        }
    }
}

}  // namespace

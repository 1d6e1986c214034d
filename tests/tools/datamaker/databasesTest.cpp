/*
 * Feeds small hand-written source files to the writers of the map databases and checks either the
 * database they make or the wording of their SourceError. A test puts its sources into a temporary
 * folder with writeSource() and calls a writer through errorOf(), which hands back the error text,
 * or "" for success. Paths in the folder are fixed, so each round of a loop replaces the source of
 * the round before.
 */
#include "datamaker/databases.h"

#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "datamaker/sources.h"
#include "fixtures/TemporaryFolder.h"

namespace {

class DataMaker : public testing::Test {
protected:
    void writeSource(const char* name, const std::string& text) {
        ASSERT_TRUE(BaseFile::writeStringToFile(str(folder.path(name)), str(text)));
    }

    // The feature under test comes second, behind a valid CTR triangle. That is why errors speak
    // of "feature 2" and the query asks for id 2.
    static std::string airspacesWith(const std::string& properties, const std::string& geometry) {
        return R"({"features": [{"properties": {"type": "CTR", "remark": [1]}, "geometry": )" + triangle +
               R"(}, {"properties": {)" + properties + R"(}, "geometry": )" + geometry + "}]}";
    }

    /// Without the folder's name.
    std::string errorOf(void (*write)(const Sources&, const std::string&)) {
        try {
            write({folder.path(), folder.path("ne_"), folder.path("relief.cdf"), folder.path("picture.jpg")}, output);
            return "";
        } catch (const SourceError& error) {
            // A failed run must leave no file behind, not even a partial one.
            EXPECT_FALSE(BaseFile::fileExistsAtPath(str(output))) << error.what();
            return std::string(error.what()).substr(folder.path().size() + 1);
        }
    }

    static inline const std::string triangle =
        R"({"type": "Polygon", "coordinates": [[[8,47], [9,47], [9,48], [8,47]]]})";

    // Declared first and so destroyed last, after the folder. The output path is built from the
    // folder and has to follow it.
    BaseAutoreleaseInstance pool;
    TemporaryFolder folder;
    const std::string output = folder.path("made.vtdb");
};

TEST_F(DataMaker, SameSourcesGiveTheSameBytes) {
    writeSource("airspaces.geojson",
                airspacesWith(R"("name": "Second", "type": "D", "upper_alt": 900)",
                              R"({"type": "MultiPolygon", "coordinates": [[[[1,1], [2,1], [2,2], [1,1]]]]})"));
    ASSERT_EQ(errorOf(writeAirspaces), "");
    const std::string first = contentsOfSource(output);
    EXPECT_NE(first.find("Second"), std::string::npos);
    ASSERT_EQ(errorOf(writeAirspaces), "");
    EXPECT_TRUE(contentsOfSource(output) == first);
}

TEST_F(DataMaker, MalformedAirspaceIsNamed) {
    const auto polygon = [](const std::string& ring) {
        return R"({"type": "Polygon", "coordinates": [)" + ring + "]}";
    };
    // Rows with empty properties lack a "type" too, yet their geometry is what gets reported. The
    // position [47,98] has a latitude beyond 90, the crossing ring meets its own diagonal near
    // 8.41, 47.41, and the hole at longitude 8.8 runs up and back on one line.
    const struct {
        std::string properties, geometry, error;
    } cases[] = {
        {R"("type": "Zone")", triangle, R"("Zone" is no value for "type")"},
        {R"("upper_alt": "FL95")", triangle, R"("FL95" is no value for "upper_alt")"},
        {"", R"({"type": "Point", "coordinates": [8, 47]})", "is no polygon"},
        {"", polygon(""), "lacks coordinates"},
        {"", polygon("[[8,47], [9,47], [9,48], [8,48]]"), "has a ring that is not closed"},
        {"", polygon("[[8,47], [47,98], [9,48], [8,47]]"), "has a position that is not on the Earth"},
        {R"("type": "TMA")", triangle,
         R"(would never be drawn: its "type" must be one of A, B, C, D, E, F, G, Danger, Restricted, Prohibited, )"
         "GliderProhibited, CTR, TMZ, TSA, TRA, MATZ, Recreational, Nature_Reserve, FIR, FlightInformationService"},
        {R"("type": "C")", polygon("[[8,47], [9,48], [9,47], [8,47.7], [8,47]]"),
         "would never be drawn: its outline crosses itself"},
        {R"("type": "C")",
         polygon("[[8,47], [9,47], [9,48], [8,47]], [[8.8,47.2], [8.8,47.3], [8.8,47.4], [8.8,47.3], [8.8,47.2]]"),
         "would never be drawn: it has no area, or half the globe"},
        {R"("type": "C")", polygon("[[-120,0], [120,0], [0,40], [-120,0]]"),
         "The area is too large for one face of the cube"},
    };
    for (const auto& c : cases) {
        writeSource("airspaces.geojson", airspacesWith(c.properties, c.geometry));
        EXPECT_EQ(errorOf(writeAirspaces), "airspaces.geojson, feature 2: " + c.error);
    }
}

TEST_F(DataMaker, AWaypointWithoutASymbolIsNamed) {
    writeSource("airports.tsv", "");
    writeSource("waypoints.geojson", R"({"features": [{"properties": {"type": "Locator", "idtext": "ZUE"},
                                        "geometry": {"type": "Point", "coordinates": [8, 47]}}]})");
    EXPECT_EQ(errorOf(writeWaypoints),
              "waypoints.geojson, feature 1: would never be drawn: the map has no symbol for its \"type\"");
}

// Bounds are on the unit sphere, with x towards longitude 0. The first row stays between x =
// -0.985 and -0.981, while the long way round would reach positive x. In the second the corners
// get no lower than x = -0.087, so minX < -0.1 needs an edge that follows the parallel over 180,
// down to -0.174. In the third, -180 to 180 counts as a full turn, which gives y = 0.342 on either
// side.
TEST_F(DataMaker, AnAirspaceTakesTheShortWayOverTheAntimeridianAndAroundAPole) {
    const struct {
        const char *ring, *isWhereItBelongs;
    } cases[] = {
        {"[[179,10], [-179,10], [-179,11], [179,11], [179,10]]", "maxX < -0.98 AND minY > -0.02 AND maxY < 0.02"},
        {"[[0,80], [120,80], [-120,80], [0,80]]", "minZ > 0.98 AND maxZ >= 1 AND minX < -0.1 AND maxX > 0.1"},
        {"[[-180,-70], [180,-70], [180,-90], [-180,-90], [-180,-70]]", "maxZ < -0.93 AND minY < -0.3 AND maxY > 0.3"},
    };
    for (const auto& c : cases) {
        writeSource("airspaces.geojson", airspacesWith(R"("type": "C")", std::string(R"({"type": "Polygon", )") +
                                                                             R"("coordinates": [)" + c.ring + "]}"));
        ASSERT_EQ(errorOf(writeAirspaces), "") << c.ring;
        int32_t isRight = 0;
        SQLWrapper* database = SQLWrapper::open(str(output), SQLMode::ReadOnly);
        database->executeQuery(formatted("SELECT %s FROM airspaces WHERE id = 2", c.isWhereItBelongs), &isRight);
        // Closed before the next round makes the file anew under the same path.
        database->close();
        EXPECT_TRUE(isRight) << c.ring;
    }
}

// The rings outline one cap south of 70 S: in three steps of 120 degrees, in one full turn with a
// detour to the pole, and with that detour first. Equal bytes show that neither the detour nor the
// starting point leaves a trace.
TEST_F(DataMaker, ACapHasNoEdgeToItsPole) {
    std::vector<std::string> results;
    for (const std::string ring :
         {"[[-180,-70], [-60,-70], [60,-70], [-180,-70]]", "[[-180,-70], [180,-70], [180,-90], [-180,-90], [-180,-70]]",
          "[[-180,-90], [-180,-70], [180,-70], [180,-90], [-180,-90]]"}) {
        writeSource("airspaces.geojson",
                    airspacesWith(R"("type": "C")", R"({"type": "Polygon", "coordinates": [)" + ring + "]}"));
        ASSERT_EQ(errorOf(writeAirspaces), "") << ring;
        results.push_back(contentsOfSource(output));
    }
    EXPECT_TRUE(results[1] == results[0]);
    EXPECT_TRUE(results[2] == results[0]);
}

TEST_F(DataMaker, BrokenJSONIsNamedByItsLine) {
    const char* const thirdLines[] = {
        R"(,{"properties": {"lower_desc": "\"}" "lower_alt": 0}}]})",
        R"(,{"properties": {"lower_desc": "GND}}]})",
        R"(,{"geometry": {"coordinates": [[[8,47], [9,48]}}]})",
        R"({"properties": {}}]})",
        R"(,{"properties": {}})",
    };
    for (const char* line : thirdLines) {
        writeSource("airspaces.geojson", std::string("{\"features\": [\n{\"properties\": {}}\n") + line + "\n");
        EXPECT_EQ(errorOf(writeAirspaces), "airspaces.geojson, line 3: is no valid JSON") << line;
    }
}

TEST_F(DataMaker, MalformedLineIsNamed) {
    const struct {
        const char *line, *error;
    } cases[] = {
        {"LSZH\tlarge\t47.5\t8.5x\t1417\tZurich\tCH", "\"8.5x\" is no number"},
        {"LSZH\thuge\t47.5\t8.5\t1417\tZurich\tCH", "\"huge\" is unknown"},
        {"LSZH\tlarge\t47.5\t8.5\t1417\tZurich", "column 7 is missing"},
        {"LSZH\tlarge\t47.5\t8.5\t1417\tZurich\tch", "\"ch\" is no country code such as CH"},
        {"\t8202\t197\t\t1", "a runway comes before the first aerodrome"},
    };
    for (const auto& c : cases) {
        writeSource("airports.tsv", std::string("# remark\n") + c.line + "\n");
        EXPECT_EQ(errorOf(writeWaypoints), std::string("airports.tsv, line 2: ") + c.error);
    }
}

TEST_F(DataMaker, MissingOrForeignFileIsNamed) {
    writeSource("relief.cdf", "CDF\x01");
    writeSource("picture.jpg", "none");
    EXPECT_EQ(errorOf(writeTerrain), "relief.cdf: is no grid of 4320 x 2161 heights");
    EXPECT_EQ(errorOf(writeSatellitePicture), "picture.jpg: is no colour picture of the whole Earth");
    EXPECT_EQ(errorOf(writeOffRouteAltitudes), "highest-ground.tsv: can't be read");
}

}  // namespace

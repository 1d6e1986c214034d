/*
 * Checks the message classes of six families against the shared ProtobufEngine. The fixture
 * registers all families before each test, which has to be harmless when repeated because the
 * engine outlives the tests. The tests then compare enumeration names with the numbers found in
 * stored data, and parse hand-written bytes into objects.
 */
#include <gtest/gtest.h>

#include "fixtures/LoggedMessages.h"
#include "fixtures/bytesOf.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/Elevation.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/messages/VMap0.h"
#include "vectordataengine/messages/VectorXyz.h"

namespace {

class MessageFamilies : public testing::Test {
protected:
    MessageFamilies() {
        // Must exist before the families register, as it counts the messages logged meanwhile.
        LoggedMessages log(LogLevel::Error);
        for (const auto ensure :
             {ensureVectorXyzMessagesRegistered, ensureElevationMessagesRegistered, ensureAeroMessagesRegistered,
              ensureVMap0MessagesRegistered, ensureGeoMessagesRegistered, ensureOSMMessagesRegistered})
            ensure();
        EXPECT_EQ(log.count("has no member") + log.count("Unknown type"), 0);
    }

    BaseAutoreleaseInstance pool;
    ProtobufEngine* const codec = ProtobufEngine::sharedInstance();
};

TEST_F(MessageFamilies, AreRegisteredOnce) {
    // Keeps the address: registering again must not replace the definition, or references to it
    // would go stale.
    const auto* definition = &codec->getDefinition("Elevation.Tile"_S);
    ensureElevationMessagesRegistered();
    EXPECT_EQ(&codec->getDefinition("Elevation.Tile"_S), definition);
    EXPECT_EQ(definition->size, 64u);
}

// Several names may share a number. Each name leads to its number, but the number leads back only
// to the first name: "quarry" gives 8, and 8 gives "mining".
TEST_F(MessageFamilies, NamesStandForTheNumbersOfStoredData) {
    const struct {
        const char *enumeration, *name;
        int value;
        const char* firstName;
    } cases[] = {
        {"Aero.Airspace.type", "FIR", 28, "FIR"},
        {"Aero.Notam.purpose", "NBO", 7, "Immediate_1_PIB_and_operations"},
        {"Aero.Notam.code23", "LA", 2, "Approach_lighting_system"},
        {"Aero.Notam.code23", "TT", 210, "MIJI"},
        {"Aero.Notam.code45", "LY", 98, "Effective"},
        {"VMap0.FACC", "ZD045", 90, "ZD045"},
        {"VMap0.Existence", "Natural", 45, "Natural"},
        {"VMap0.bnd_political_boundary_l.usage", "International", 23, "International"},
        {"VMap0.Plantation", "Palm", 17, "Palm"},
        {"Geo.Landmark.type", "quarry", 8, "mining"},
        {"OSM.Railway.electrified", "yes", 2, "contact_line"},
        {"OSM.Railway.usage", "freight", 8, "freight"},
        {"VectorXyz.Feature.shapeType", "Polygons", 2, "Polygons"},
        {"Elevation.Tile.filter", "Paeth", 4, "Paeth"},
    };
    for (const auto& c : cases) {
        const SmartEnumBase enumeration = codec->enumerationForName(str(c.enumeration));
        EXPECT_EQ(enumeration.convert(str(c.name)), c.value) << c.name;
        EXPECT_STREQ(enumeration.convert(c.value)->utf8(), c.firstName);
    }
}

TEST_F(MessageFamilies, WaypointHoldsItsRunwaysAndTheirThresholds) {
    // The bytes a0 06 form tag 800, field 100 with a varint, so location comes first although its
    // number is the highest here. Each 32 opens one runway: the first has 8 bytes with surface 2
    // and a nested threshold "28", the second has 28 60, orientation 96. The final 9b 01 is 27 +
    // 128 = 155.
    const auto* airport = parseProtobufMessage<Aero::Waypoint>(
        bytesOfHex("a0 06 07  0a 04 4c535a48  18 01  32 08 10 02 4a 04 32 02 3238  32 02 28 60  88 02 9b 01"));
    EXPECT_STREQ(airport->idtext->utf8(), "LSZH");
    EXPECT_EQ(airport->type, Aero::WaypointType::Airport);
    EXPECT_EQ(airport->main_orientation, 155u);
    EXPECT_EQ(airport->location, 7u);
    ASSERT_EQ(airport->runways->count(), 2u);
    EXPECT_EQ(airport->runways->objectAtIndex(0)->surface_type, Aero::SurfaceType::Concrete);
    EXPECT_STREQ(airport->runways->objectAtIndex(0)->right_threshold->identifier->utf8(), "28");
    EXPECT_EQ(airport->runways->objectAtIndex(1)->orientation, 96u);
}

TEST_F(MessageFamilies, ClassWithoutFieldsPassesOverAll) {
    EXPECT_STREQ(make<OSM::Ocean>()->getSchema()->utf8(), "[\n\n]");
    // The bytes hold a string in field 1 and a number in field 2. A class that knows neither must
    // skip them by their wire type and end up equal to a new object.
    EXPECT_TRUE(
        codec->parseNewObject(bytesOfHex("0a 01 41  10 05"), "Geo.BuildupArea"_S)->isEqual(make<Geo::BuildupArea>()));
}

}  // namespace

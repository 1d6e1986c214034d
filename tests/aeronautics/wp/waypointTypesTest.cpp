/*
 * Looks up boxed numbers in the map's own type dictionary: Platform must be found, while three
 * types that the enum also knows must give nothing.
 */
#include "aeronautics/wp/waypointTypes.h"

#include <gtest/gtest.h>

#include "core/values/SmartEnum.h"

TEST(WaypointTypes, ThatOnlyRecordsHaveAreNoTypesOfTheMap) {
    BaseDictionary* typesOfTheMap = SmartEnumBase(declarationOf(Aero::WaypointType()).text).values()->namesByValue;
    ASSERT_TRUE(typesOfTheMap->objectForKey(boxed(static_cast<int32_t>(Waypoint_Type::Platform))));
    for (const auto type : {Waypoint_Type::MarkOnTarget, Waypoint_Type::Mountain, Waypoint_Type::Locality})
        EXPECT_FALSE(typesOfTheMap->objectForKey(boxed(static_cast<int32_t>(type)))) << static_cast<int32_t>(type);
}

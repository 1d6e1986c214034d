/*
 * Checks that the search for a feature's styles asks for no memory once the list of styles and the
 * serialized feature exist. The cases differ in the kind of condition that the search has to
 * evaluate. The counter is read before the preparation, after it and after the search.
 */
#include "allocationCount.h"
#include "vectordataengine/styles/StyleSheetFixture.h"

using StyleAllocations = StyleSheetFixture;

TEST_F(StyleAllocations, FindingTheStylesOfAFeatureNeedsNoMemory) {
    if (!beginCountingAllocations()) GTEST_SKIP() << "Only a sanitizer tells of allocations";
    loadSheet("RES:map_base_style.lua");
    // The callbacks return a constant, so they add no requests of their own to the search.
    engine->registerCallback("Aero.Waypoint", "has_orientation", [](BaseBuffer*) { return true; });
    for (const char* name : {"active", "inactive", "expired", "ad_displayed"})
        engine->registerCallback("Aero.Notam", name, [](BaseBuffer*) { return true; });

    const struct {
        BaseString* className;
        BaseDictionary* fields;
    } cases[] = {
        {"Aero.Waypoint"_S, Dict("type"_S, "Airport"_S, "name"_S, "Bern"_S)},  // a set, a default and a callback
        {"Aero.Notam"_S, Dict("code23"_S, "MR"_S, "radius"_S, 5)},             // patterns of an enumeration
        {"OSM.Waterway"_S, Dict("type"_S, "river"_S, "width"_S, 150.0)},       // a range of a float
        {"Geo.Locality"_S, Dict("type"_S, "town"_S, "population"_S, 130'000)},
    };
    for (const auto& [className, fields] : cases) {
        const std::size_t atFirst = allocationCount;
        StyleList* styles = engine->stylesForClass(className);
        BaseBuffer* feature = ProtobufEngine::sharedInstance()->serializeDictionary(fields, className);
        const std::size_t prepared = allocationCount;
        // The preparation does allocate. If that went uncounted, the comparison below would hold
        // without meaning anything.
        ASSERT_GT(prepared, atFirst);

        int found = 0;
        engine->forEachStyleOfObject(8, styles, feature, className, [&](Style* style) {
            // The result is not used: finding the layer is called here because it must do without
            // memory as well.
            engine->layerForOrder(static_cast<int32_t>(style->order()));
            ++found;
        });
        EXPECT_EQ(allocationCount, prepared) << className->view();
        // A search that found nothing would pass the comparison above too easily.
        EXPECT_GT(found, 0) << className->view();
    }
}

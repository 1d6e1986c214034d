/*
 * Registers the whole VMap0 family with the engine: first the enumerations, then the messages
 * whose fields use them. The registering function is a template argument of `ensureRegistered`, so
 * the exported function needs no state of its own here.
 */
#include "vectordataengine/messages/VMap0.h"

#include "vectordataengine/codec/ensureRegistered.h"

// The using directive stays within the function, as names such as Usage and Water also exist in
// OSM, where Water is a message and not an enumeration.
static void registerVMap0Messages(ProtobufEngine& engine) {
    using namespace VMap0;
    engine.registerEnumerations<FACC, Accuracy, ElevationAccuracy, Existence, Location, BoundaryStatus, Usage,
                                Hypsography, Hydrological, Mining, SurfaceMaterial, SoilWetness, FeatureConfiguration,
                                Median, Route, RoadType, TransportationUse, Vegetation, Railroad, Farming, Density,
                                PredominantHeight, Water, Tidal, Airport, LimitsKnown, Bridge, BridgeMove, Beam, Gauge,
                                Electrification, TransportLine, Assignment, RoadSurface, UsageWeather, Permanence,
                                Plantation>();
    // Both lists follow the order of the declarations in the header, so the two can be compared
    // side by side; a new type belongs in the same place in each.
    engine.registerClasses<
        libref_library_reference_l, bnd_boundary_p, bnd_coast_l, bnd_political_boundary_l, bnd_political_boundary_a,
        elev_elevation_p, elev_contour_l, hydro_danger_p, hydro_aqueduct_canal_l, hydro_water_course_l,
        hydro_inland_water_a, ind_extraction_p, hydro_miscellaneous_p, ind_miscellaneous_p, ind_storage_p,
        ind_extraction_a, phys_ground_a, phys_land_ice_a, phys_sea_ice_a, pop_miscellaneous_population_p,
        pop_built_up_a, pop_miscellaneous_a, trans_miscellaneous_l, trans_airport_p, trans_railroad_yard_p,
        trans_structure_p, trans_railroad_l, trans_road_l, trans_trail_l, trans_structure_l, util_p, util_pipeline_l,
        util_l, veg_cropland_a, veg_grassland_a, veg_swamp_a, veg_tree_a, veg_tundra_a, tile_reference_a, bnd_ocean_a,
        bnd_barrier_l, bnd_depth_l, ind_fishery_a, phys_cut_fill_l, phys_landform_l, hydro_miscellaneous_l,
        pop_built_up_area_p, dq_data_quality_l, dq_data_quality_a>();
}

BaseObject* ensureVMap0MessagesRegistered() { return protobuf::ensureRegistered<registerVMap0Messages>(); }

/*
 * Declares the value codes first and then one message for each feature class, built from them.
 * Nearly all messages carry the feature code as field 1, which tells apart the kinds of object
 * within a class; tile_reference_a and the two dq_data_quality classes have something else there.
 * The other field numbers are particular to a class: name is 2, 3, 4 or 6. Enumerators without a
 * number count on from the one before, and every enumeration begins with 0, the value protobuf
 * gives to an absent field.
 */
#pragma once

#include "vectordataengine/codec/messageDeclaration.h"

/// The attributes of a world base map in the feature classes of VMAP Level 0. A class is named by theme, feature and
/// geometry: areas, lines or points. The numbers of the enumerations are that product's value codes.
namespace VMap0 {

using namespace protobuf::vocabulary;

// clang-format off

/// The codes of the Feature and Attribute Coding Catalogue.
PROTOBUF_ENUM(VMap0, FACC,
    Default, AA010, AA050, AA052, AC000, AC040, AD010, AD030, AI030, AK130, AK160, AL015, AL020, AL025, AL105, AL130,
    AL135, AL200, AL260, AM010, AM070, AM080, AN010, AN060, AP030, AP050, AQ010, AQ040, AQ064, AQ070, AQ113, AQ116,
    AQ130, AT030, AT050, AT060, BA010, BA030, BA040, BB040, BB190, BB230, BC050, BD130, BD180, BE015, BH000, BH015,
    BH050, BH070, BH090, BH095, BH120, BH140, BH155, BH170, BH180, BI020, BI030, BI040, BJ040, BJ065, BJ070, BJ080,
    BJ100, BJ110, CA010, CA030, CA035, DA010, DB010, DB080, DB090, EA010, EB010, EB020, EC030, FA000, FA001, FA020,
    FA030, FA040, FA050, FA060, FA070, FA110, FA170, GB005, SU001, ZD040, ZD045);
// Disputed is 5, not 3; 3 and 4 have no name.
PROTOBUF_ENUM(VMap0, Accuracy, Unknown, Accurate, Approximate, Disputed=5);
PROTOBUF_ENUM(VMap0, ElevationAccuracy, Unknown, Accurate, Approximate);
// The order matters, as it is not ascending: ManMade is 46, then Approximate_About goes back to 44
// and Natural counts on to 45. Moved behind ManMade, Natural would become 47.
PROTOBUF_ENUM(VMap0, Existence,
    Unknown, Definite, Doubtful, Reported, UnderConstruction=5, Abandoned_Disused, Destroyed, Dismantled,
    Closed_Locked=27, Operational, Navigable=32, ManMade=46, Approximate_About=44, Natural, Controlled=48,
    Unexamined_Unsurveyed=55, NotUsable=59, Indefinite, PartiallyDestroyed=62, Other=999);
PROTOBUF_ENUM(VMap0, Location,
    Unknown, BelowSurface_Submerged_Underground=4, OnGroundSurface=8, Suspended_ElevatedAboveGroundorWaterSurface=25);
PROTOBUF_ENUM(VMap0, BoundaryStatus, Unknown, Definite, Indefinite, InDispute);
// Other is not the last: a name appended without a number would follow Quaternary_FourthOrder and
// get 112, not 1000.
PROTOBUF_ENUM(VMap0, Usage,
    Unknown, National=4, State, Military=8, JointMilitary_Civilian=22, International, Primary_1stOrder=26,
    Secondary_2ndOrder=30, Tertiary_3rdOrder, Interstate=37, Civilian_Public=49, Other=999, Quaternary_FourthOrder=111);
// Counted values go on from the last explicit one: IntermediateDepressionApproximate is 18, so
// CarryingContour is 19 and SupplementalDepressionApproximate is 23.
PROTOBUF_ENUM(VMap0, Hypsography,
    Unknown, Intermediate=2, FormLines=4, DepressionIntermediate=6, IntermediateApproximate=12,
    SupplementaryApproximate, IntermediateDepressionApproximate=18, CarryingContour, SupplementalCarryingContour,
    Supplementary, SupplementalDepression, SupplementalDepressionApproximate);
PROTOBUF_ENUM(VMap0, Hydrological, Unknown, Dry=3, NonPerennial_Intermittent_Fluctuating=6, Perennial_Permanent=8);
PROTOBUF_ENUM(VMap0, Mining, Unknown, PeatCuttings=8, Other=999);
// Concrete takes 21 from Composition before it. DistortedSurface needs its explicit 119, since it
// stands after Other and would otherwise be 1000.
PROTOBUF_ENUM(VMap0, SurfaceMaterial,
    Unknown, Composition=20, Concrete, Earthen=30, Lava=52, Masonry=62, Mud=65, Rock_Rocky=84, Sand=88, Other=999,
    DistortedSurface=119);
PROTOBUF_ENUM(VMap0, SoilWetness, Unknown, Wet=3);
PROTOBUF_ENUM(VMap0, FeatureConfiguration, Unknown, Multiple=2, Single, Double=11);
PROTOBUF_ENUM(VMap0, Median, Unknown, WithMedian, WithoutMedian);
// Do not mix with RoadType, which has the same names one lower: 14 is PrimaryRoute here and
// SecondaryRoute there.
PROTOBUF_ENUM(VMap0, Route, Unknown, PrimaryRoute=14, SecondaryRoute);
PROTOBUF_ENUM(VMap0, RoadType, Unknown, PrimaryRoute=13, SecondaryRoute, LimitedAccessMotorway_Autobahn_Interstate);
PROTOBUF_ENUM(VMap0, TransportationUse,
    Unknown, BothRoadandRailroad, RailRoad=3, Road, Pedestrian=17, NoTransportUse=35, Canal=38);
PROTOBUF_ENUM(VMap0, Vegetation, Unknown, DryCrops, Deciduous=24, Evergreen, MixedTrees=50, Other=999);
// Unknown is the one named value, so other codes can be compared by number only. The same holds
// for Density and PredominantHeight.
PROTOBUF_ENUM(VMap0, Railroad, Unknown);
PROTOBUF_ENUM(VMap0, Farming, Unknown, Terraced=3, Other=999);
PROTOBUF_ENUM(VMap0, Density, Unknown);
PROTOBUF_ENUM(VMap0, PredominantHeight, Unknown);
PROTOBUF_ENUM(VMap0, Water, Unknown, Salt=10, Fresh);
PROTOBUF_ENUM(VMap0, Tidal, Unknown, NonTidal, Tidal_TidalFluctuation);
PROTOBUF_ENUM(VMap0, Airport,
    Unknown, MajorAirfield, MinorAirport, Seaplanebase=4, Heliport=9, HeliportatHospital=11, Other=999);
PROTOBUF_ENUM(VMap0, LimitsKnown, Unknown, LimitsandInfoKnown, LimitsandInfoUnknown);
// Other is 11 here, not 999 as in the enumerations for usage, mining or airports, so a shared test
// for 999 would miss it.
PROTOBUF_ENUM(VMap0, Bridge, Unknown, FloatingBridge_Pontoon=5, Girder, Stringer, Truss, Other=11);
PROTOBUF_ENUM(VMap0, BridgeMove, Unknown, Draw_Bascule=4, NotApplicable_Fixed=13);
PROTOBUF_ENUM(VMap0, Beam, Unknown, Cantilever=2, Truss=8);
// Classes of width, not widths: NormalGauge is 3, whereas the gauge of OSM.Railway is a plain
// number.
PROTOBUF_ENUM(VMap0, Gauge, Unknown, BroadGauge, Narrow_NarrowGauge, NormalGauge);
PROTOBUF_ENUM(VMap0, Electrification, Unknown, ElectrifiedTrack, OverheadElectrified=3, Nonelectrified);
PROTOBUF_ENUM(VMap0, TransportLine, Unknown, CarLine=2, Logging=8, Tramway=14, MainLine=16, RailroadinRoad=21);
PROTOBUF_ENUM(VMap0, Assignment, Unknown, Spur, Siding, Passing);
PROTOBUF_ENUM(VMap0, RoadSurface, Unknown, Hard_Paved, Loose_Unpaved, Loose_Light);
PROTOBUF_ENUM(VMap0, UsageWeather, Unknown, AllWeather, Fair_DryWeather, WinterOnly);
// Natural is 6 here but 45 in Existence.
PROTOBUF_ENUM(VMap0, Permanence, Unknown, Natural=6, Permanent, Temporary);
// Palm counts on from NipaPalm to 17 and is distinct from Palms, which is 125.
PROTOBUF_ENUM(VMap0, Plantation,
    Unknown, Cranberry=6, NipaPalm=16, Palm, Mangrove=19, Mixed=50, Rubber=85, Bananas=120, Coffee=123, Palms=125,
    Other=999);

// The base takes the type itself and its dotted protobuf name; a renamed struct has to change in
// both places. The suffix `_l` marks a class of lines, `_p` points and `_a` areas.
struct libref_library_reference_l final : Message<libref_library_reference_l, "VMap0.libref_library_reference_l"> {
    // FACC values are positions in its list, not numbers taken from the code: AA010 is 1 and AP030
    // is 24. A code inserted in the middle would renumber all after it.
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct bnd_boundary_p final : Message<bnd_boundary_p, "VMap0.bnd_boundary_p"> {
    // country is a plain varint, not zigzag as the elevations are: read as sint32, a 4 would turn
    // into 2.
    PROTOBUF_FIELDS((feature, FACC, 1) (country, int32, 2) (name, string, 3));
};

struct bnd_coast_l final : Message<bnd_coast_l, "VMap0.bnd_coast_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (accuracy, Accuracy, 2) (existence, Existence, 3));
};

struct bnd_political_boundary_l final : Message<bnd_political_boundary_l, "VMap0.bnd_political_boundary_l"> {
    // A dispute can show in two fields: as Disputed, 5, in accuracy or as InDispute, 3, in
    // boundaryStatus.
    PROTOBUF_FIELDS((feature, FACC, 1) (accuracy, Accuracy, 2) (boundaryStatus, BoundaryStatus, 3) (usage, Usage, 4));
};

struct bnd_political_boundary_a final : Message<bnd_political_boundary_a, "VMap0.bnd_political_boundary_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (country, int32, 2) (name, string, 3));
};

struct elev_elevation_p final : Message<elev_elevation_p, "VMap0.elev_elevation_p"> {
    // sint32 is zigzag encoded, which keeps heights below zero short: -3 is stored as 5, and 100
    // as 200. Declared as int32, the field would yield those stored numbers.
    PROTOBUF_FIELDS((feature, FACC, 1) (accuracy, Accuracy, 2) (elevAccuracy, Accuracy, 3) (elevation, sint32, 4));
};

struct elev_contour_l final : Message<elev_contour_l, "VMap0.elev_contour_l"> {
    // elevation is field 3 here but field 4 in elev_elevation_p.
    PROTOBUF_FIELDS((feature, FACC, 1) (hypsography, Hypsography, 2) (elevation, sint32, 3));
};

struct hydro_danger_p final : Message<hydro_danger_p, "VMap0.hydro_danger_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct hydro_aqueduct_canal_l final : Message<hydro_aqueduct_canal_l, "VMap0.hydro_aqueduct_canal_l"> {
    // location tells covered stretches from open ones: 4 is below the surface, 8 on the ground and
    // 25 raised above it.
    PROTOBUF_FIELDS((feature, FACC, 1) (existence, Existence, 2) (location, Location, 3) (name, string, 4));
};

struct hydro_water_course_l final : Message<hydro_water_course_l, "VMap0.hydro_water_course_l"> {
    // A hydrological value of 6 marks water that does not flow all year, and 8 water that does; 0
    // says neither.
    PROTOBUF_FIELDS((feature, FACC, 1) (hydrological, Hydrological, 2) (name, string, 3));
};

struct hydro_inland_water_a final : Message<hydro_inland_water_a, "VMap0.hydro_inland_water_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (hydrological, Hydrological, 2) (name, string, 3));
};

struct ind_extraction_p final : Message<ind_extraction_p, "VMap0.ind_extraction_p"> {
    // Field 2 is text here but a Mining code in ind_extraction_a, so the bytes of one class cannot
    // be read as the other.
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct hydro_miscellaneous_p final : Message<hydro_miscellaneous_p, "VMap0.hydro_miscellaneous_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct ind_miscellaneous_p final : Message<ind_miscellaneous_p, "VMap0.ind_miscellaneous_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct ind_storage_p final : Message<ind_storage_p, "VMap0.ind_storage_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct ind_extraction_a final : Message<ind_extraction_a, "VMap0.ind_extraction_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (mining, Mining, 2));
};

struct phys_ground_a final : Message<phys_ground_a, "VMap0.phys_ground_a"> {
    // The two fields are independent: a surface of Mud, 65, is not thereby Wet, 3.
    PROTOBUF_FIELDS((feature, FACC, 1) (surfaceMaterial, SurfaceMaterial, 2) (soilWetness, SoilWetness, 3));
};

struct phys_land_ice_a final : Message<phys_land_ice_a, "VMap0.phys_land_ice_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct phys_sea_ice_a final : Message<phys_sea_ice_a, "VMap0.phys_sea_ice_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct pop_miscellaneous_population_p final
    : Message<pop_miscellaneous_population_p, "VMap0.pop_miscellaneous_population_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

// Areas; the similarly named pop_built_up_area_p holds points with the same fields.
struct pop_built_up_a final : Message<pop_built_up_a, "VMap0.pop_built_up_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct pop_miscellaneous_a final : Message<pop_miscellaneous_a, "VMap0.pop_miscellaneous_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct trans_miscellaneous_l final : Message<trans_miscellaneous_l, "VMap0.trans_miscellaneous_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct trans_airport_p final : Message<trans_airport_p, "VMap0.trans_airport_p"> {
    // usage separates Military, 8, JointMilitary_Civilian, 22, and Civilian_Public, 49. elevation
    // is signed, as airports can lie below sea level.
    PROTOBUF_FIELDS(
        (feature,   FACC,   1)
        (usage,     Usage,  2)
        (elevation, sint32, 3)
        (name,      string, 4)
        (ICAO,      string, 5)
        (name3,     string, 6)
    );
};

struct trans_railroad_yard_p final : Message<trans_railroad_yard_p, "VMap0.trans_railroad_yard_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct trans_structure_p final : Message<trans_structure_p, "VMap0.trans_structure_p"> {
    // Same layout as trans_structure_l, which holds lines. BothRoadandRailroad is 1, so a test for
    // Road, 4, alone misses structures that carry both.
    PROTOBUF_FIELDS((feature, FACC, 1) (transportationUse, TransportationUse, 2));
};

struct trans_railroad_l final : Message<trans_railroad_l, "VMap0.trans_railroad_l"> {
    // railroad can name no value but Unknown; existence and featureConfiguration are what
    // distinguishes lines, with Multiple as 2 and Double as 11.
    PROTOBUF_FIELDS(
        (feature,              FACC,                 1)
        (railroad,             Railroad,             2)
        (existence,            Existence,            3)
        (featureConfiguration, FeatureConfiguration, 4)
    );
};

struct trans_road_l final : Message<trans_road_l, "VMap0.trans_road_l"> {
    // median has three states: 1 with, 2 without and 0 not known, so it must not be tested like a
    // bool. route is a Route, where 14 is the primary one.
    PROTOBUF_FIELDS(
        (feature,   FACC,      1)
        (accuracy,  Accuracy,  2)
        (existence, Existence, 3)
        (median,    Median,    4)
        (route,     Route,     5)
    );
};

struct trans_trail_l final : Message<trans_trail_l, "VMap0.trans_trail_l"> {
    // existence is field 2 here, but field 3 for roads and railroads.
    PROTOBUF_FIELDS((feature, FACC, 1) (existence, Existence, 2));
};

struct trans_structure_l final : Message<trans_structure_l, "VMap0.trans_structure_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (transportationUse, TransportationUse, 2));
};

struct util_p final : Message<util_p, "VMap0.util_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct util_pipeline_l final : Message<util_pipeline_l, "VMap0.util_pipeline_l"> {
    // location is field 2, whereas hydro_aqueduct_canal_l has it as field 3.
    PROTOBUF_FIELDS((feature, FACC, 1) (location, Location, 2));
};

struct util_l final : Message<util_l, "VMap0.util_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct veg_cropland_a final : Message<veg_cropland_a, "VMap0.veg_cropland_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (vegetation, Vegetation, 2) (farming, Farming, 3));
};

struct veg_grassland_a final : Message<veg_grassland_a, "VMap0.veg_grassland_a"> {
    // Field 2 is a density here, but a Vegetation code in the other classes of this theme that
    // have such a field.
    PROTOBUF_FIELDS((feature, FACC, 1) (density, Density, 2));
};

struct veg_swamp_a final : Message<veg_swamp_a, "VMap0.veg_swamp_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (vegetation, Vegetation, 2));
};

struct veg_tree_a final : Message<veg_tree_a, "VMap0.veg_tree_a"> {
    // vegetation tells Deciduous, 24, Evergreen, 25, and MixedTrees, 50, apart. density and
    // predominantHeight have no named value beyond Unknown.
    PROTOBUF_FIELDS(
        (feature,           FACC,              1)
        (vegetation,        Vegetation,        2)
        (density,           Density,           3)
        (existence,         Existence,         4)
        (predominantHeight, PredominantHeight, 5)
        (name,              string,            6)
    );
};

struct veg_tundra_a final : Message<veg_tundra_a, "VMap0.veg_tundra_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct tile_reference_a final : Message<tile_reference_a, "VMap0.tile_reference_a"> {
    // Field 1 is text here, so code that reads a feature code from field 1 of any message must
    // leave this class out.
    PROTOBUF_FIELDS((path, string, 1));
};

struct bnd_ocean_a final : Message<bnd_ocean_a, "VMap0.bnd_ocean_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct bnd_barrier_l final : Message<bnd_barrier_l, "VMap0.bnd_barrier_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct bnd_depth_l final : Message<bnd_depth_l, "VMap0.bnd_depth_l"> {
    // The type allows both signs and so does not settle whether depths count downwards.
    PROTOBUF_FIELDS((feature, FACC, 1) (depth, sint32, 2));
};

struct ind_fishery_a final : Message<ind_fishery_a, "VMap0.ind_fishery_a"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct phys_cut_fill_l final : Message<phys_cut_fill_l, "VMap0.phys_cut_fill_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct phys_landform_l final : Message<phys_landform_l, "VMap0.phys_landform_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct hydro_miscellaneous_l final : Message<hydro_miscellaneous_l, "VMap0.hydro_miscellaneous_l"> {
    PROTOBUF_FIELDS((feature, FACC, 1));
};

struct pop_built_up_area_p final : Message<pop_built_up_area_p, "VMap0.pop_built_up_area_p"> {
    PROTOBUF_FIELDS((feature, FACC, 1) (name, string, 2));
};

struct dq_data_quality_l final : Message<dq_data_quality_l, "VMap0.dq_data_quality_l"> {
    // quality takes the place of the feature code as field 1; it is a bare number without an
    // enumeration.
    PROTOBUF_FIELDS((quality, int32, 1) (source1, string, 2) (source2, string, 3));
};

struct dq_data_quality_a final : Message<dq_data_quality_a, "VMap0.dq_data_quality_a"> {
    // Shares no layout with dq_data_quality_l: field 1 is a zigzag time here and a plain int32
    // there. remark is a number, not text; the text is in source.
    PROTOBUF_FIELDS(
        (compTime,  sint64, 1)
        (revTime,   sint64, 2)
        (printTime, sint64, 3)
        (horizAcc,  sint32, 4)
        (vertAcc,   sint32, 5)
        (remark,    uint32, 6)
        (source,    string, 7)
    );
};

// clang-format on

}  // namespace VMap0

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureVMap0MessagesRegistered();

/*
 * Declares the aeronautical messages, from runways to volcanic ash reports, as tables of field
 * name, type and number. The larger messages nest the smaller ones: a waypoint holds runways,
 * frequencies and addresses, and a runway holds its two thresholds, so each type stands above the
 * one that uses it. The wire carries only the numbers, so changing one makes existing data
 * unreadable, while changing a name affects whoever looks it up by name. The codec knows the
 * family once `ensureAeroMessagesRegistered` has run.
 */
#pragma once

#include "vectordataengine/codec/messageDeclaration.h"

/// The attributes of aeronautical features. Names of classes, fields and values are also the words of the style sheet.
///
/// Where a value has several names, the first is the one to show. In it "_1" to "_5" stand for ",", "—", "(…)", "/" and
/// "-", and any other underscore for a blank.
namespace Aero {

using namespace protobuf::vocabulary;

// clang-format off

PROTOBUF_ENUM(Aero, OptBoolean, Unknown, No, Yes);
/// A new type needs a style (`Aero_Waypoint` in map_base_style.lua), its bit in the default of "filteredMask"
/// (aeronauticSettings.cpp), and a number below 32, but not 28, 30 or 31: records have types of their own there
/// (waypointTypes.h). The data maker refuses what has no style (waypoints.cpp).
PROTOBUF_ENUM(Aero, WaypointType,
    Unknown, Airport, Fix, Waypoint, Helipad, SeaplaneBase, UlmField, BalloonField, SignificantPoint, GliderField, DME,
    NDB, VOR, NDB_DME, VOR_DME, Tacan, Vortac, ILS, ILS_DME, Locator, Holding_Left, Holding_Right, Obstacle, Notam,
    SarStart, SarIntermediate, SarExit, OilRig);
/// A new type needs a style (`Aero_Airspace` in map_base_style.lua, and a layer there), its bit in the default of
/// "zonesFilteredMask" (contentSettings.cpp), and a number up to 28 or of 30 or 31, since a mask has no more. The data
/// maker refuses what has no style (airspaces.cpp).
PROTOBUF_ENUM(Aero, AirspaceType,
    Unknown, A, B, C, D, E, F, G, Z, CTA, TMA, RadarZone, Danger=16, Restricted, Prohibited, GliderProhibited, CTR, TMZ,
    WW, TSA, TRA, MATZ, Recreational, Nature_Reserve, FIR, FlightInformationService=31);
// The values count up from 0 for Unknown to 9 for Water. Add new ones at the end: a name put in
// the middle would shift those behind it, and stored data would then mean another surface.
PROTOBUF_ENUM(Aero, SurfaceType, Unknown, Asphalt, Concrete, Grass, Gravel, Dirt, Sand, Snow, Ice, Water);
// Written in lower case, unlike the other enumerations. A style or a lookup by name has to use the
// same spelling, including `unknown` for 0.
PROTOBUF_ENUM(Aero, WeatherType, unknown, vmc, marginal, imc);
// The numbers run from 0 for Unknown to 13 for kActivitySmoke. There is no underscore in these
// names, so the rule for names to show finds nothing to replace in them.
PROTOBUF_ENUM(Aero, AdvisoryType,
    Unknown, kActivityOther, kActivityUAV, kActivityAerobatic, kActivityAerialWork, kActivityGlider,
    kActivityParachuteJumping, kActivityFreeFlight, kActivityAirBalloon, kActivityRadiosondeBalloon,
    kActivityModelAircraft, kActivityFireworks, kActivityFire, kActivitySmoke);
// A set of bits with names for the usual combinations: 1, 2, 4, 8 and 16 are the single purposes,
// and NBO is 1 + 2 + 4 = 7. Test for one purpose with a bit mask, not with equality: 6 contains
// Operations (4) but isn't equal to it. Each number has its words first and its letters second, so
// the order of the two matters for display.
PROTOBUF_ENUM(Aero, NotamPurpose,
    Unknown, X=0, Immediate, N=1, PIB, B=2, Operations=4, O=4, Miscellaneous=8, M=8, Checklist=16, K=16,
    Immediate_and_PIB=3, NB=3, PIB_and_operations=6, BO=6, Immediate_1_PIB_and_operations, NBO=7);
// Bits again: AE is 1 + 2 = 3 and AW is 1 + 4 = 5. The other sums, such as 6 for E with W, have no
// name here, so code that goes by name must expect a number without one. The letter K is 8 here,
// but 16 among the purposes and 4 in the traffic, so a letter means nothing without its
// enumeration.
PROTOBUF_ENUM(Aero, NotamScope,
    Unknown, X=0, Aerodrome, A=1, En_5route, E=2, Warning=4, W=4, Checklist=8, K=8, Aerodrome_and_En_5route=3, AE=3,
    Aerodrome_and_Warning=5, AW=5);
// IV is 1 + 2 = 3, so a filter for VFR traffic has to test the bit 2 to find both V and IV.
PROTOBUF_ENUM(Aero, NotamTraffic, Unknown, X=0, IFR, I=1, VFR, V=2, Checklist=4, K=4, IFR_and_VFR=3, IV=3);
// The letters count from A = 1 to Z = 26, so adding 64 gives the ASCII code: 1 + 64 = 65 is "A". X
// is the 24th letter here, not another name for 0 as in the three enumerations above.
PROTOBUF_ENUM(Aero, NotamSeries, Unknown, A, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P, Q, R, S, T, U, V, W, X, Y, Z);
/// The subject of a NOTAM: in words, then in the same order as the second and third letter of its code.
PROTOBUF_ENUM(Aero, Code23,
    Unknown, Plain_language, Approach_lighting_system, Aerodrome_beacon, Runway_centre_line_lights,
    Landing_direction_indicator_lights, Runway_edge_lights, Sequenced_flashing_lights, Pilot_5controlled_lighting,
    High_intensity_runway_lights, Runway_end_identifier_lights, Runway_alignment_indicator_lights,
    Category_II_components_of_approach_lighting_system, Low_intensity_runway_lights, Medium_intensity_runway_lights,
    Precision_approach_path_indicator, All_landing_area_lighting_facilities, Stopway_lights, Threshold_lights,
    Helicopter_approach_path_indicator, Visual_approach_slope_indicator_system, Heliport_lighting,
    Taxiway_centre_line_lights, Taxiway_edge_lights, Runway_touchdown_zone_lights, Movement_area, Bearing_strength,
    Clearway, Declared_distances, Taxiing_guidance_system, Runway_arresting_gear, Parking_area, Daylight_markings,
    Apron, Stopbar, Aircraft_stands, Runway, Stopway, Threshold, Runway_turning_bay, Strip_4shoulder, Taxiway,
    Rapid_exit_taxiway, Aerodrome, Friction_measuring_device, Ceiling_measurement_equipment, Docking_system, Oxygen,
    Firefighting_and_rescue, Ground_movement_control, Helicopter_alighting_area_4platform, Aircraft_de_5icing, Oils,
    Landing_direction_indicator, Meteorological_service, Fog_dispersal_system, Heliport, Snow_removal_equipment,
    Transmissometer, Fuel_availability, Wind_direction_indicator, Customs_4immigration, Air_4ground_facility,
    Automatic_dependent_surveillance__2_broadcast, Automatic_dependent_surveillance__2_contract,
    Controller_5pilot_data_link_communications, En_5route_surveillance_radar, Ground_controlled_approach_system,
    Selective_calling_system, Surface_movement_radar, Precision_approach_radar,
    Surveillance_radar_element_of_precision_approach_radar_system, Secondary_surveillance_radar,
    Terminal_area_surveillance_radar, Instrument_landing_system, DME_associated_with_ILS, Glide_path, Inner_marker,
    Localizer, Middle_marker, Localizer_without_ILS, Outer_marker, ILS_category_I, ILS_category_II, ILS_category_III,
    Microwave_landing_system, Locator_1_outer, Locator_1_middle, GNSS_airfield_5specific_operations,
    GNSS_area_5wide_operations, All_radio_navigation_facilities, Non_5directional_radio_beacon, DECCA,
    Distance_measuring_equipment, Fan_marker, Locator, VOR_4DME, TACAN, OMEGA, VORTAC, VOR, Direction_finding_station,
    Minimum_altitude, Control_zone, Air_defence_identification_zone, Control_area, Flight_information_region,
    Upper_control_area, Minimum_usable_flight_level, Area_navigation_route, Oceanic_control_area, Reporting_point,
    ATS_route, Terminal_control_area, Upper_flight_information_region, Upper_advisory_area, Significant_point,
    Aerodrome_traffic_zone, Automatic_terminal_information_service, ATS_reporting_office, Area_control_centre,
    Flight_information_service, Aerodrome_flight_information_service, Flow_control_centre, Oceanic_area_control_centre,
    Approach_control_service, Flight_service_station, Aerodrome_control_tower, Upper_area_control_centre,
    VOLMET_broadcast, Upper_advisory_service, Standard_instrument_arrival, Standard_VFR_arrival, Contingency_procedures,
    Standard_instrument_departure, Standard_VFR_departure, Flow_control_procedure, Holding_procedure,
    Instrument_approach_procedure, VFR_approach_procedure, Flight_plan_processing_1_filing_and_related_contingency,
    Aerodrome_operating_minima, Noise_operating_restrictions, Obstacle_clearance_altitude_and_height,
    Radio_failure_procedure, Transition_altitude_or_transition_level, Missed_approach_procedure,
    Minimum_holding_altitude, ADIZ_procedure, Airspace_reservation, Danger_area, Military_operating_area,
    Overflying_of__3, Prohibited_area, Restricted_area, Temporary_restricted_area, Air_display, Aerobatics,
    Captive_balloon_or_kite, Demolition_of_explosives, Exercises, Air_refuelling, Glider_flying, Blasting,
    Banner_4target_towing, Ascent_of_free_balloon, Missile_1_gun_or_rocket_firing,
    Parachute_jumping_exercises_1_paragliding_or_hang_gliding, Radioactive_materials_or_toxic_chemicals,
    Burning_or_blowing_gas, Mass_movement_of_aircraft, Unmanned_aircraft, Formation_flight,
    Significant_volcanic_activity, Model_flying, Aeronautical_information_service, Obstacle,
    Aircraft_entry_requirements, Obstacle_lights_on__3, Rescue_coordination_centre, Checklist, Aerial_survey, SNOWTAM,
    ASHTAM, General_facility, Optical_landing_system, Transient_maintenance, Starter_unit, Soap, Demineralized_water,
    Oxygen_military, Oil, Drag_chutes, ASR, Precision_approach_landing_system, FACSFAC, Firing_range,
    Night_vision_goggle_operations, Warning_area, Arresting_gear_markers,
    Pulsating_4steady_visual_approach_slope_indicator, Diverse_departure, Nitrogen,
    Ifr_take_1off_minimums_and_departure_procedures, De_1ice, Clear_zone, Runway_distance_remaining_signs, Helo_pad,
    Base_operations, Obstacle_clearance_height, MIJI, UU=0, XX, LA, LB, LC, LD, LE, LF, LG, LH, LI, LJ, LK, LL, LM, LP,
    LR, LS, LT, LU, LV, LW, LX, LY, LZ, MA, MB, MC, MD, MG, MH, MK, MM, MN, MO, MP, MR, MS, MT, MU, MW, MX, MY, FA, FB,
    FC, FD, FE, FF, FG, FH, FI, FJ, FL, FM, FO, FP, FS, FT, FU, FW, FZ, CA, CB, CC, CD, CE, CG, CL, CM, CP, CR, CS, CT,
    IC, ID, IG, II, IL, IM, IN, IO, IS, IT, IU, IW, IX, IY, GA, GW, NA, NB, NC, ND, NF, NL, NM, NN, NO, NT, NV, NX, AA,
    AC, AD, AE, AF, AH, AL, AN, AO, AP, AR, AT, AU, AV, AX, AZ, SA, SB, SC, SE, SF, SL, SO, SP, SS, ST, SU, SV, SY, PA,
    PB, PC, PD, PE, PF, PH, PI, PK, PL, PM, PN, PO, PR, PT, PU, PX, PZ, RA, RD, RM, RO, RP, RR, RT, WA, WB, WC, WD, WE,
    WF, WG, WH, WJ, WL, WM, WP, WR, WS, WT, WU, WV, WW, WZ, OA, OB, OE, OL, OR, KK, WY, YA, YB, AG, GB, GC, GD, GE, GF,
    GG, GH, GI, GJ, GK, GL, GM, GN, GO, GP, GQ, GR, GS, GT, GU, GV, GX, GY, GZ, PP, TT);
/// The condition of the subject: in words, then in the same order as the fourth and fifth letter of the code.
PROTOBUF_ENUM(Aero, Code45,
    Unknown, Available_for_daylight_operation, Operating_but_ground_checked_only_1_awaiting_flight_check,
    Hours_of_service_are_now__3, Resumed_normal_operation, Operative, Military_operations_only,
    Available_for_night_operation, Operational, Available_1_prior_permission_required, Available_on_request,
    Unserviceable, Not_available, Completely_withdrawn, Activated, Completed, Deactivated, Erected,
    Operating_frequency_changed_to__3, Downgraded_to__3, Changed, Identification_or_radio_call_sign_changed_to__3,
    Realigned, Displaced, Cancelled, Temporarily_replaced_by__3, Installed, On_test_1_do_not_use, Work_completed,
    Work_in_progress, Concentration_of_birds, Checklist, Reserved_for_aircraft_based_therein, Closed,
    Interference_from__3, Operating_without_identification, Unserviceable_for_aircraft_heavier_than__3,
    Closed_to_IFR_operations, Usable_for_length_of__3_and_width_of__3, Closed_to_all_night_operations, Prohibited_to__3,
    Aircraft_restricted_to_runways_and_taxiways, Subject_to_interruption, Limited_to__3, Closed_to_VFR_operations,
    Will_take_place__3, Operating_but_caution_advised_due_to__3, Trigger, Plain_language, Grass_cutting_in_progress,
    Withdrawn_for_maintenance, Flight_checked_and_found_reliable, Completely_withdrawn_AQ,
    Previously_promulgated_shutdown_has_been_cancelled, Operating, Operating_on_reduced_power,
    Not_coincidental_with_ils_4par, In_raised_position, Tail_hook_only, Official_business_only, Expect_landing_delay,
    Extensive_service_delay, Unusable_beyond, Unusable, Unmonitored, In_progress, Moderate, Severe, Not_illuminated,
    Frequency_not_available, Is_wet, Not_authorized, Braking_action_is, Braking_coefficient_is,
    Covered_by_compacted_snow_to_a_depth_of, Covered_by_dry_snow_to_a_depth_of, Covered_by_water_to_a_depth_of,
    Totally_free_of_snow_and_ice, Hazard_due_to, Covered_by_ice, Launch_planned, Migration_in_progress,
    Snow_clearance_completed, Marked_by, Covered_by_wet_snow_or_slush_to_a_depth_of, Obscured_by_snow,
    Snow_clearance_in_progress, Operations_cancelled, Standing_water, Sanding, Approach_according_to_signal_area_only,
    Launch_in_progress, Snow_banks_exist, Covered_by_frozen_ruts_and_ridges, Operating_on_auxiliary_power_supply,
    Unsafe, Operating_without_auxiliary_power_supply, Operating_as_a_fixed_light, Effective, UU=0, AD, AG, AH, AK, AL,
    AM, AN, AO, AP, AR, AS, AU, AW, CA, CC, CD, CE, CF, CG, CH, CI, CL, CM, CN, CR, CS, CT, HV, HW, HX, KK, LB, LC, LF,
    LG, LH, LI, LL, LN, LP, LR, LS, LT, LV, LW, LX, TT, XX, HG, AC, AF, AQ, AX, CO, CP, GA, GB, GC, GD, GE, GF, GG, GH,
    GI, GJ, GK, GL, GM, GN, GO, GV, HA, HB, HC, HD, HE, HF, HH, HI, HJ, HK, HL, HM, HN, HO, HP, HQ, HR, HS, HT, HU, HY,
    HZ, LA, LD, LE, LK, LY);
// Zero is a real mode here, Normal, whereas the other enumerations keep it for the unknown. A
// NOTAM whose mode was left out therefore can't be told from a normal one by this number.
PROTOBUF_ENUM(Aero, NotamMode, Normal, Airport, Heliport, Obstacle, Airspace);
// Both is 3, which is also Left (1) and Right (2) put together as bits. Keep it so if a value is
// added: the next free bit is 4.
PROTOBUF_ENUM(Aero, Side, Unknown, Left, Right, Both);
// The numbers rise with the alert, so two of them can be compared: from Yellow (2) to Orange (3)
// is a step up. Leave Unknown (0) out of such a comparison, as it would pass for less than Green.
PROTOBUF_ENUM(Aero, AlertColor, Unknown, Green, Yellow, Orange, Red);

/// One end of a runway.
struct Threshold final : Message<Threshold, "Aero.Threshold"> {
    // `lighted` and `has_ils` have three states, with No as 1 and Yes as 2. Compare them with Yes:
    // a test for nonzero would take No for a yes. The fields `lda`, `toda`, `asda` and `eda` are
    // plain `float`, unlike the `float_m` of a runway's width and length, so their type names no
    // unit.
    PROTOBUF_FIELDS(
        (lighted,    OptBoolean,  1)
        (ils_cat,    string,      2)
        (ils_id,     string,      3)
        (has_ils,    OptBoolean,  4)
        (location,   fixed64,     5)
        (identifier, string,      6)
        (lda,        float,       7)
        (toda,       float,       8)
        (asda,       float,       9)
        (ils_freq,   float,      10)
        (eda,        float,      11)
    );
};

// A strip with both of its ends. What differs by direction, such as the location or the ILS,
// stands in the two nested thresholds, and what the whole strip shares stands here.
struct Runway final : Message<Runway, "Aero.Runway"> {
    // The lines are ordered by meaning, not by number: 10 and 11 stand beside 5 because all three
    // are orientations. Look for the highest number, 11, before adding a field, not for the last
    // line. `lighted` is a plain `bool` here, but an `OptBoolean` in the threshold, so the same
    // test doesn't fit both.
    PROTOBUF_FIELDS(
        (identifier,      string,       1)
        (surface_type,    SurfaceType,  2)
        (width,           float_m,      3)
        (length,          float_m,      4)
        (orientation,     uint32,       5)
        (geo_orientation, uint32,      10)
        (mag_orientation, uint32,      11)
        (lighted,         bool,         6)
        (strength,        string,       7)
        (left_threshold,  Threshold,    8)
        (right_threshold, Threshold,    9)
    );
};

// One radio frequency of a waypoint, which can have several. An airspace doesn't use this type: it
// has a single frequency and its name among its own fields.
struct Frequency final : Message<Frequency, "Aero.Frequency"> {
    // `channel` is text and separate from the number in `frequency`, so neither can stand in for
    // the other without a conversion. `operating_hours` is text too and has to be parsed before it
    // can be compared with a time.
    PROTOBUF_FIELDS(
        (frequency,       float_Hz, 1)
        (frequency_type,  string,   2)
        (description,     string,   3)
        (call_sign,       string,   4)
        (operating_hours, string,   5)
        (channel,         string,   6)
    );
};

// Contact details of a waypoint, which can have several of them. There is no identifier, so
// entries can be told apart only by their content, such as `category`.
struct Address final : Message<Address, "Aero.Address"> {
    // All fields are strings. That includes `country`, which is a number in the waypoint, the
    // airspace and the weather station, so a result of `countryNumber` doesn't fit here. With
    // numbers up to 15, each tag takes a single byte: 15 * 8 + 2 = 122 is still below 128.
    PROTOBUF_FIELDS(
        (postal_code,    string,  1)
        (country,        string,  2)
        (address_line_1, string,  3)
        (address_line_2, string,  4)
        (fixed_phone,    string,  5)
        (other_phone,    string,  6)
        (category,       string,  7)
        (city,           string,  8)
        (company_name,   string,  9)
        (remarks,        string, 10)
        (email,          string, 11)
        (fax,            string, 12)
        (mobile_phone,   string, 13)
        (region,         string, 14)
        (website,        string, 15)
    );
};

/// Two letters of ISO 3166, as the fields `country` have them: the first one times 256, plus the second.
constexpr uint32_t countryNumber(std::string_view letters) {
    // "FR" gives 70 * 256 + 82 = 18002. Any other length gives 0, which no pair of letters does,
    // so 0 can serve as "no country". Upper and lower case give different numbers: "fr" is 102 *
    // 256 + 114 = 26226. The letters are not checked. They are promoted to `int` before the
    // multiplication, so it doesn't overflow a `char`.
    return letters.size() == 2 ? static_cast<uint32_t>(letters[0] * 256 + letters[1]) : 0;
}

/// An aerodrome, a navigation aid or another named point.
struct Waypoint final : Message<Waypoint, "Aero.Waypoint"> {
    // Numbers above 15 need a tag of two bytes: `location` has 100 * 8 + 0 = 800, written as A0
    // 06. The numbers 28, 37, 39, 40 and 49 to 99 have no field, and 43 to 45 stand between lower
    // ones, so check the whole list before giving a number to a new field. The `OptBoolean`
    // fields, such as `parking` and `ppr`, have to be compared with Yes, as No is 1. Since 0 in
    // `main_orientation` means none, a direction due north written as 0 would be lost.
    PROTOBUF_FIELDS(
        (idtext,                    string,                1)
        (name,                      string,                2)
        (type,                      WaypointType,          3)
        (elevation,                 float_m,               4)
        (country,                   uint32,                5)  // see `countryNumber`
        (mag_dec,                   float_deg,            31)
        (main_orientation,          uint32,               33)  // degrees; 0 for none
        (runways,                   Repeated<Runway>,      6)
        (frequencies,               Repeated<Frequency>,   7)
        (addresses,                 Repeated<Address>,     8)
        (ats_ais_office_remarks,    string,                9)
        (customs_facility_remarks,  string,               10)
        (remarks,                   string,               11)
        (night_vfr_remarks,         string,               12)
        (parking_remarks,           string,               13)
        (fuel_availability,         string,               14)
        (fuel_availability_remarks, string,               15)
        (ppr_remarks,               string,               16)
        (hangar_remarks,            string,               17)
        (opening_hours,             string,               18)
        (oil_availability,          string,               19)
        (oil_availability_remarks,  string,               20)
        (ats_ais_office,            string,               21)
        (restrictions,              string,               22)
        (parking,                   OptBoolean,           23)
        (hangar,                    OptBoolean,           24)
        (customs_facility,          OptBoolean,           25)
        (ppr,                       OptBoolean,           26)
        (night_vfr,                 OptBoolean,           27)
        (traffic_type,              string,               29)
        (traffic_usage,             string,               30)
        (assigned_AD,               string,               32)
        (alt_res,                   float_m,              34)
        (alt_res_on_point,          string,               35)
        (closed_field,              bool,                 36)
        (helicopter_fix,            bool,                 43)
        (private_field,             bool,                 38)
        (report_on_ARR,             bool,                 44)
        (report_on_DEP,             bool,                 45)
        (vfrroute,                  string,               41)
        (weight,                    uint32,               42)  // importance; in databases a constant of the table
        (helicopter_operations,     bool,                 46)
        (helicopter_operations_rmk, string,               47)
        (near_AD,                   string,               48)
        (location,                  uint64,              100)
    );
};

// An airspace with its limits and labels, but without its outline: no field here holds the points
// of a border. `is_line` and `line_width` are for one that is described by a line and a width.
struct Airspace final : Message<Airspace, "Aero.Airspace"> {
    // Each limit comes twice, as text in `lower_desc` and `upper_desc` and as a number in
    // `lower_alt` and `upper_alt`. Calculate with the numbers and show the text, and change both
    // together, as nothing here ties them to each other. `label_location` is repeated, so a label
    // can have several places or none. `frequency_name` has the number 16 and thus the first tag
    // of two bytes: 16 * 8 + 2 = 130.
    PROTOBUF_FIELDS(
        (identifier,        string,            1)
        (name,              string,            2)
        (type,              AirspaceType,      3)
        (lower_desc,        string,            4)
        (upper_desc,        string,            5)
        (lower_alt,         float_m,           6)
        (upper_alt,         float_m,           7)
        (is_ctr,            bool,              8)
        (is_corridor,       bool,              9)
        (is_line,           bool,             10)
        (frequency,         float_Hz,         11)
        (line_width,        float_m,          12)
        (time_of_operation, string,           13)
        (label_location,    Repeated<uint64>, 14)  // Morton identifiers
        (country,           uint32,           15)
        (frequency_name,    string,           16)
    );
};

/// The minimum off-route altitude of one cell.
struct Mora final : Message<Mora, "Aero.Mora"> {
    // `label` is the text and `safe_altitude` the number for the same cell. The cell's place isn't
    // among the fields, so whoever passes the message on has to keep the place with it.
    PROTOBUF_FIELDS(
        (label,         string,  1)
        (safe_altitude, float_m, 2)
    );
};

// A place that reports the weather. `type` is the present class of the weather and not a kind of
// station, so it can change while the other fields stay the same.
struct WeatherStation final : Message<WeatherStation, "Aero.WeatherStation"> {
    // Several names are the same as in the waypoint, but not their numbers: `elevation` is 3 here
    // and 4 there, `country` is 4 here and 5 there. The bytes of one message therefore can't be
    // read as the other, although a style can use the same words for both.
    PROTOBUF_FIELDS(
        (idtext,    string,      1)
        (name,      string,      2)
        (elevation, float_m,     3)
        (country,   uint32,      4)
        (weight,    uint32,      5)
        (type,      WeatherType, 6)
    );
};

// Tells whether an activity goes on, and of which kind. It has no position and no identifier, so
// it makes sense only together with the object that it belongs to.
struct AdvisoryActivity final : Message<AdvisoryActivity, "Aero.AdvisoryActivity"> {
    // The two fields are independent: an activity that isn't `active` still has its type. Check
    // both before showing it as going on.
    PROTOBUF_FIELDS(
        (type,   AdvisoryType, 1)
        (active, bool,         2)
    );
};

// One notice with its coded qualifiers, its text and its place. `series`, `number` and `year` are
// the parts of the designation that people read, while `id` is a number of its own.
struct Notam final : Message<Notam, "Aero.Notam"> {
    // In `code23` and `code45` the words and the letters share a number, as 1 is both
    // Available_for_daylight_operation and AD, so a comparison holds for either spelling.
    // `purpose`, `scope` and `traffic` are sets of bits and need a mask. A test for expiry must
    // first let a missing `endvalidity` pass: read as 0, it would lie in 1970, and a permanent
    // notice would seem long over. `itema` is repeated, as one notice can concern several places.
    // The numbers 1, 2, 9, 18, 20 and 22 have no field.
    PROTOBUF_FIELDS(
        (lower,           float_m,           3)
        (upper,           float_m,           4)
        (id,              uint32,            5)
        (purpose,         NotamPurpose,      6)
        (scope,           NotamScope,        7)
        (traffic,         NotamTraffic,      8)
        (estimation,      bool,             10)
        (startvalidity,   uint64,           11)  // seconds since 1970
        (endvalidity,     uint64,           12)  // none, or in the year 4001, for a permanent one
        (code23,          Code23,           13)
        (code45,          Code45,           14)
        (fir,             string,           15)
        (nof,             string,           16)
        (number,          uint32,           17)
        (year,            uint32,           19)
        (series,          NotamSeries,      21)
        (itema,           Repeated<string>, 23)
        (itemd,           string,           24)
        (iteme,           string,           25)
        (itemf,           string,           26)
        (itemg,           string,           27)
        (location,        fixed64,          28)  // Morton identifier
        (radius,          uint32,           29)
        (mode,            NotamMode,        30)
        (runway_paved,    bool,             31)
        (runway_length,   float_m,          32)
        (airspaces_names, Repeated<string>, 33)
    );
};

// The state of one runway within a `Snowtam`, which holds one such report for each of its runways.
// Time and aerodrome stand in the outer message, so a report taken out of it loses both.
struct RunwaySnowReport final : Message<RunwaySnowReport, "Aero.RunwaySnowReport"> {
    // `cleared_length` and `cleared_width` are plain integers, not the `float_m` of a runway, so
    // don't compare the two without making sure of the unit. `mean_depth` and `friction` are text:
    // they may hold more than a single number and have to be parsed before any calculation.
    // `cleared_side` says from which side the cleared width is meant, with 3 for both.
    PROTOBUF_FIELDS(
        (id,                 uint32,  1)
        (cleared_length,     uint32,  2)
        (cleared_width,      uint32,  3)
        (cleared_side,       Side,    4)
        (contamination,      string,  5)
        (mean_depth,         string,  6)
        (friction,           string,  7)
        (critical_snowbanks, string,  8)
        (runway_lights,      string,  9)
        (further_clearance,  string, 10)
        (completion_time,    string, 11)
        (taxiway,            string, 12)
        (taxiway_snowbanks,  string, 13)
    );
};

// A report on snow and ice at one aerodrome. It has no position, so it gets its place on a map
// only through the aerodrome that it names.
struct Snowtam final : Message<Snowtam, "Aero.Snowtam"> {
    // `observation` and `next_observation` are `uint64` like the times of a NOTAM, but only there
    // does a remark name the unit. `aerodrome` is text and has to match an identifier elsewhere
    // exactly. The numbers 2 and 5 have no field.
    PROTOBUF_FIELDS(
        (number,           uint32,                     1)
        (observation,      uint64,                     3)
        (aerodrome,        string,                     4)
        (runways,          Repeated<RunwaySnowReport>, 6)
        (apron,            string,                     7)
        (next_observation, uint64,                     8)
        (remarks,          string,                     9)
    );
};

// A report on the ash of one volcano. Unlike the snow report it has a position of its own, and it
// names a flight information region in place of an aerodrome.
struct Ashtam final : Message<Ashtam, "Aero.Ashtam"> {
    // `alert_color` and `prev_color` together show the trend: 3 after 2 is Orange after Yellow and
    // so a rise, unless one of them is 0 for Unknown. `observation` and `eruption_time` are
    // separate, since ash can be seen long after the eruption. `location` is a `fixed64`, which
    // takes eight bytes whatever its value, where a varint of a large identifier can take ten.
    PROTOBUF_FIELDS(
        (number,          uint32,      1)
        (observation,     uint64,      3)
        (fir,             string,      4)
        (nationalletter,  string,      5)
        (eruption_time,   uint64,      6)
        (volcano,         string,      7)
        (location,        fixed64,     8)  // Morton identifier
        (alert_color,     AlertColor,  9)
        (prev_color,      AlertColor, 10)
        (extend,          string,     11)
        (direction,       string,     12)
        (affected_routes, string,     13)
        (closure,         string,     14)
        (source,          string,     15)
        (remarks,         string,     16)
        (lower_alt,       float_m,    17)
        (upper_alt,       float_m,    18)
    );
};

/// One row of the area table of the NOTAM database.
struct NotamUpdate final : Message<NotamUpdate, "Aero.NotamUpdate"> {
    // The fields from `minX` to `maxLOD` come in the same order as the coordinates that
    // tileSearch.cpp expects of an area table, where both levels are included: with 5 and 9, the
    // row is found for tiles of the levels 5 to 9. The box is in `float`, the 32 bits that
    // SQLite's R-tree also keeps. `data` is declared as bytes, not as a nested message, so reading
    // the update doesn't decode what is in it.
    PROTOBUF_FIELDS(
        (id,     uint32,  1)
        (minX,   float,   2)
        (maxX,   float,   3)
        (minY,   float,   4)
        (maxY,   float,   5)
        (minZ,   float,   6)
        (maxZ,   float,   7)
        (minLOD, uint32,  8)
        (maxLOD, uint32,  9)
        (data,   bytes,  10)
    );
};

// The outer message that makes a list out of single updates, since protobuf has no list at the top
// level: messages written one behind another carry no sign of where each ends.
struct NotamUpdates final : Message<NotamUpdates, "Aero.NotamUpdates"> {
    // Each update gets the tag 1 * 8 + 2 = 10 and its length in front. Two encoded lists can
    // therefore be joined by putting their bytes together, and the result reads as one list with
    // the updates of both. An empty list takes no bytes at all, so empty data is valid and means
    // no updates.
    PROTOBUF_FIELDS(
        (notams, Repeated<NotamUpdate>, 1)
    );
};

// clang-format on

}  // namespace Aero

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureAeroMessagesRegistered();

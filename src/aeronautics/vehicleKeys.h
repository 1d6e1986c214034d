#pragma once

#include "core/text/BaseString.h"

/// The values of a vehicle, in base units: for `Vehicle::value`, in messages, and from devices. The end of a key tells
/// which unit devices tend to use. A vehicle holds those that `vehicleValues.h` lists, and passes over all others.
namespace vehicleKey {
inline constexpr BaseString* longitude = "llo_wgs"_S;
inline constexpr BaseString* latitude = "lla_wgs"_S;
inline constexpr BaseString* altitude = "lal_m"_S;
inline constexpr BaseString* groundSpeed = "lsp_mps"_S;
/// Over ground.
inline constexpr BaseString* course = "lcr_deg"_S;
inline constexpr BaseString* horizontalAccuracy = "lha_m"_S;
inline constexpr BaseString* verticalAccuracy = "lva_m"_S;
inline constexpr BaseString* verticalSpeed = "lvs_mps"_S;
inline constexpr BaseString* magneticDeclination = "lmd_deg"_S;
inline constexpr BaseString* groundElevation = "lge_m"_S;

inline constexpr BaseString* pitch = "api_deg"_S;
inline constexpr BaseString* roll = "aro_deg"_S;
inline constexpr BaseString* heading = "ahe_deg"_S;
inline constexpr BaseString* accelerationX = "aax_g"_S;
inline constexpr BaseString* accelerationY = "aay_g"_S;
inline constexpr BaseString* accelerationZ = "aaz_g"_S;

inline constexpr BaseString* qnh = "pqn_hpa"_S;
inline constexpr BaseString* staticPressure = "press_pa"_S;
inline constexpr BaseString* pressureAltitude = "pal_hpa"_S;
/// Corrected for the QNH.
inline constexpr BaseString* correctedPressureAltitude = "pca_hpa"_S;
inline constexpr BaseString* airspeed = "psp_mps"_S;
/// By pressure.
inline constexpr BaseString* airVerticalSpeed = "pvs_mps"_S;

inline constexpr BaseString* engineSpeed = "esp_rpm"_S;
inline constexpr BaseString* manifoldPressure = "emp_psi"_S;
inline constexpr BaseString* fuelFlow = "eff_lph"_S;
inline constexpr BaseString* oilPressure = "eop_psi"_S;
inline constexpr BaseString* oilTemperature = "eot_cel"_S;
inline constexpr BaseString* cylinderHeadTemperature = "ech_cel"_S;
inline constexpr BaseString* exhaustGasTemperature = "egt_cel"_S;
inline constexpr BaseString* fuelPressure = "efp_psi"_S;
inline constexpr BaseString* secondFuelFlow = "efr_lph"_S;
inline constexpr BaseString* leftFuelTank = "eftl_%"_S;
inline constexpr BaseString* rightFuelTank = "eftr_%"_S;
inline constexpr BaseString* ammeter = "eam_amp"_S;
inline constexpr BaseString* voltage = "evo_vlt"_S;
inline constexpr BaseString* engineAirTemperature = "eat_cel"_S;

// Only in messages

/// Smoothed, as instruments show it; so are the next two.
inline constexpr BaseString* smoothAltitude = "alt_m"_S;
inline constexpr BaseString* smoothCourse = "crs_deg"_S;
inline constexpr BaseString* smoothSpeed = "spd_mps"_S;
inline constexpr BaseString* isSimulated = "lisim_bool"_S;
inline constexpr BaseString* isReplay = "lireplay_bool"_S;
}  // namespace vehicleKey

namespace notification {
/// About once a second on the main thread, from what shows the vehicle to the user: the values of its location.
inline constexpr BaseString* vehicleMoved = "vtxtUpd"_S;
}  // namespace notification

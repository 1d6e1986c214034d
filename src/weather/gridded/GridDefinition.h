#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/containers/BaseDictionary.h"

/// The quantities of a weather model, by their GRIB2 abbreviations.
// clang-format off
enum class GridVariable : uint8_t {
    ABSV, ACPCP, ALBDO, APCP, APTMP, CAPE, CFRZR, CICEP, CIN, CLWMR, CPOFP, CPRAT, CRAIN, CSNOW, CWAT, CWORK, DLWRF,
    DPT, DSWRF, FLDCP, GFLUX, GPA, GUST, GWD, HGT, HINDEX, HLCY, HPBL, ICAHT, ICEC, ICSEV, LAND, LFTX, LHTFL, MSLET,
    O3MR, PEVPR, PLPL, POT, PRATE, PRES, PRMSL, PWAT, RH, SHTFL, SNOD, SOILW, SPFH, SUNSD, TCDC, TMAX, TMIN, TMP, TOZNE,
    TSOIL, UFLX, UGRD, ULWRF, USTM, USWRF, U_GWD, V_GWD, VFLX, VGRD, VRATE, VSTM, VVEL, VWSH, WATR, WEASD, WILT, _4LFTX,
    _5WAVA, _5WAVH, LANDN, VIS, DZDT, GRLE, ICMR, REFC, RWMR, SNMR, ICEG, Max
};
// clang-format on

/// Names a tile: a piece of the grid, for one variable on one level at one time.
struct GridTileId {
    uint16_t tile = 0;
    uint8_t level = 0, variable = 0;  ///< positions in the definition's lists
    uint16_t time = 0;                ///< see `GridDefinition::timeIndex`

    int64_t packed() const { return tile | int64_t{level} << 16 | int64_t{variable} << 24 | int64_t{time} << 32; }
};

/// What one source of gridded weather is made of: its variables, its levels and the step between its times.
class GridDefinition {
public:
    /// From the service's description; none where that is incomplete or makes no sense.
    static std::optional<GridDefinition> parse(BaseDictionary* description);

    /// A number to sort and choose levels by: "850 mb" is -9150, "500 m above mean sea level" 500, "surface" 100000 and
    /// "2 m above ground" 100002. Any other gets its position in the list less 20000.
    static double levelCode(std::string_view description, uint32_t position);
    /// NaN where the source has no such level.
    double levelCodeAt(int64_t position) const;

    /// The variable's position in the source's list, if it is there. Any number may be asked for.
    std::optional<uint8_t> indexOfVariable(int64_t variable) const;
    /// The low 16 bits of the number of steps since 1970.
    uint16_t timeIndex(double seconds) const;

    /// Whether the identifiers of tiles mean the same by both.
    friend bool operator==(const GridDefinition&, const GridDefinition&) = default;

private:
    static constexpr uint8_t absent = 255;

    double timeStep_ = 0;  ///< seconds
    std::array<uint8_t, static_cast<std::size_t>(GridVariable::Max)> variableMap_{};
    std::vector<double> levelCodes_;
    std::vector<std::string> levelNames_;
    std::array<double, 6> grid_{};  ///< the area's sides, then the number of cells eastwards and northwards
};

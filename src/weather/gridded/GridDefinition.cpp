/*
 * Turns a service's description of its grid into lookup tables, and answers from them which
 * position a variable has, how a level sorts and which number a time gets. Parsing checks the
 * area, the cell counts and the time step first, so the later lookups need not. The positions and
 * time numbers go into the ids of tiles, so two definitions that differ can't share stored tiles.
 */
#include "weather/gridded/GridDefinition.h"

#include <charconv>
#include <cmath>

#include "core/text/characters.h"

namespace {

// clang-format off
constexpr std::string_view variableNames[] = {
    "ABSV", "ACPCP", "ALBDO", "APCP", "APTMP", "CAPE", "CFRZR", "CICEP", "CIN", "CLWMR", "CPOFP", "CPRAT", "CRAIN",
    "CSNOW", "CWAT", "CWORK", "DLWRF", "DPT", "DSWRF", "FLDCP", "GFLUX", "GPA", "GUST", "GWD", "HGT", "HINDEX", "HLCY",
    "HPBL", "ICAHT", "ICEC", "ICSEV", "LAND", "LFTX", "LHTFL", "MSLET", "O3MR", "PEVPR", "PLPL", "POT", "PRATE", "PRES",
    "PRMSL", "PWAT", "RH", "SHTFL", "SNOD", "SOILW", "SPFH", "SUNSD", "TCDC", "TMAX", "TMIN", "TMP", "TOZNE", "TSOIL",
    "UFLX", "UGRD", "ULWRF", "USTM", "USWRF", "U_GWD", "V_GWD", "VFLX", "VGRD", "VRATE", "VSTM", "VVEL", "VWSH", "WATR",
    "WEASD", "WILT", "_4LFTX", "_5WAVA", "_5WAVH", "LANDN", "VIS", "DZDT", "GRLE", "ICMR", "REFC", "RWMR", "SNMR",
    "ICEG"};
// clang-format on
static_assert(std::size(variableNames) == static_cast<std::size_t>(GridVariable::Max));

/// `GridVariable::Max` for one that is not known here.
std::size_t variableNumberOf(std::string_view abbreviation) {
    // Brings an abbreviation into the form of an enumerator: "4LFTX" becomes "_4LFTX" and "U-GWD"
    // becomes "U_GWD". The search relies on the names standing in the order of the enum.
    std::string name(abbreviation);
    if (!name.empty() && characters::isDigit(name[0])) name.insert(name.begin(), '_');
    std::ranges::replace(name, '-', '_');
    return static_cast<std::size_t>(std::ranges::find(variableNames, name) - std::begin(variableNames));
}

std::string_view textOfItem(BaseArray* items, uint32_t index, BaseString* key) {
    return orEmpty(cast<BaseDictionary>(items->objectAtIndex(index)))->stringForKey(key, ""_S)->view();
}

}  // namespace

std::optional<GridDefinition> GridDefinition::parse(BaseDictionary* description) {
    const auto list = [=](BaseString* key) { return orEmpty(description)->objectForKey<BaseArray>(key); };
    BaseArray *cells = list("datasize"_S), *area = list("area"_S), *times = list("time"_S);
    BaseArray *variables = list("variables"_S), *levels = list("levels"_S);
    // With at most 255 variables the last position is 254, which leaves 255 free to mean absent.
    if (!cells || !area || !times || !variables || !levels || variables->count() > absent) return std::nullopt;

    GridDefinition definition;
    for (uint32_t side = 0; side < 4; ++side) definition.grid_[side] = area->doubleAtIndex(side, NAN);
    for (const uint32_t axis : {0, 1}) {
        definition.grid_[4 + axis] = cells->doubleAtIndex(axis, NAN);
        const double extent = definition.grid_[2 * axis + 1] - definition.grid_[2 * axis];
        // A missing side or count is NaN and ends here, as does a count of 0, since the size of a
        // cell is then not finite.
        if (!std::isfinite(extent / definition.grid_[4 + axis])) return std::nullopt;
    }
    definition.timeStep_ = times->doubleAtIndex(2);
    // Written as a negation so that NaN is refused as well; `timeIndex` divides by this step.
    if (!(definition.timeStep_ > 0)) return std::nullopt;
    definition.variableMap_.fill(absent);
    for (uint32_t i = 0; i < variables->count(); ++i) {
        const std::size_t number = variableNumberOf(textOfItem(variables, i, "abbr"_S));
        // Unknown variables are skipped but still take up a position. Of two entries with the same
        // abbreviation, the later one counts.
        if (number < definition.variableMap_.size()) definition.variableMap_[number] = static_cast<uint8_t>(i);
    }
    constexpr uint32_t mostLevels = 256;  // that a tile's id can name
    for (uint32_t i = 0; i < std::min(levels->count(), mostLevels); ++i) {
        const std::string& name = definition.levelNames_.emplace_back(textOfItem(levels, i, "desc"_S));
        definition.levelCodes_.push_back(levelCode(name, i));
    }
    return definition;
}

double GridDefinition::levelCode(std::string_view description, uint32_t position) {
    constexpr double ground = 100'000;
    if (description == "surface") return ground;

    uint32_t number = 0;
    const char* end = description.data() + description.size();
    // Reads only the leading digits. "30-0 mb above ground" gives 30 and a rest that matches no
    // unit, so at position 7 it ends up as -19993.
    if (const auto [rest, error] = std::from_chars(description.data(), end, number); error == std::errc()) {
        const std::string_view unit(rest, end);
        // The constant is a double, so the unsigned number can't wrap around below zero.
        if (unit == " mb") return number - 10'000.0;
        if (unit == " m above mean sea level") return number;
        if (unit == " m above ground") return number + ground;
    }
    return position - 20'000.0;
}

double GridDefinition::levelCodeAt(int64_t position) const {
    return position >= 0 && position < std::ssize(levelCodes_) ? levelCodes_[static_cast<std::size_t>(position)] : NAN;
}

std::optional<uint8_t> GridDefinition::indexOfVariable(int64_t variable) const {
    if (variable < 0 || variable >= std::ssize(variableMap_)) return std::nullopt;
    const uint8_t index = variableMap_[static_cast<std::size_t>(variable)];
    return index == absent ? std::nullopt : std::optional(index);
}

uint16_t GridDefinition::timeIndex(double seconds) const {
    // The remainder is taken before the cast, to stay within the range of the integer. With a step
    // of 10800 s, 1700000000 s is step 157407, which gives 157407 - 2 * 65536 = 26335.
    const double steps = std::fmod(seconds / timeStep_, 65536);
    return std::isnan(steps) ? 0 : static_cast<uint16_t>(static_cast<int32_t>(steps));
}

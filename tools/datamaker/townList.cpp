#include "datamaker/townList.h"

#include <algorithm>

#include "datamaker/Shapefile.h"
#include "datamaker/sources.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

/// For each level the last rank of Natural Earth that it shows, and the least population that the style sheet draws.
constexpr struct {
    int lastRank;
    uint32_t leastPopulation;
} levels[] = {{1, 5'000'000}, {3, 1'000'000}, {4, 300'000}, {7, 100'000}, {9, 20'000}, {99, 2000}, {99, 2000}, {99, 0}};

Town rankedTown(const Shape& shape) {
    const bool hasLostLetters = shape.text("name").find('?') != std::string::npos;
    Town town{shape.parts[0][0], shape.text(hasLostLetters ? "nameascii" : "name"),
              static_cast<uint32_t>(std::max(0.0, shape.number("pop_max"))), 0};
    while (shape.number("scalerank") > levels[town.firstLod].lastRank ||
           town.population < levels[town.firstLod].leastPopulation)
        ++town.firstLod;
    return town;
}

Town furtherTown(const TableRow& row) {
    const BaseGeoPoint position = row.position(0);
    const auto population = static_cast<uint32_t>(std::clamp(row.number(2), 0.0, 1e8));
    return {position, row.text(3), population,
            population >= 30'000   ? 5
            : population >= 10'000 ? 6
                                   : 7,
            population < 70'000};
}

/// The same town by another name, or a quarter of it.
bool takesIn(const Town& town, const Town& other) {
    if (std::abs(town.position.latitude - other.position.latitude) > 0.3) return false;
    const bool soundsAlike = town.name.compare(0, 4, other.name, 0, 4) == 0;
    const double reach = std::max(soundsAlike ? 25'000.0 : 4000.0, 5 * std::sqrt(town.population));  // metres
    return GeoCalculus::distanceBetween(town.position, other.position) < reach;
}

/// Whether a name is a plain one with accents on up to two of its letters.
bool addsAccentsTo(std::string_view name, std::string_view plain) {
    std::size_t at = 0, accents = 0;
    for (const char byte : name) {
        if ((byte & 0xC0) == 0x80) continue;
        if (at == plain.size() || (plain[at] & 0x80) || (byte & 0x80 ? ++accents > 2 : byte != plain[at])) return false;
        ++at;
    }
    return at == plain.size();
}

}  // namespace

std::vector<Town> readTowns(const Sources& sources) {
    std::vector<Town> towns, further;
    for (const Shape& shape :
         readShapefile(sources.naturalEarth + "populated_places_simple", {"name", "nameascii", "pop_max", "scalerank"}))
        towns.push_back(rankedTown(shape));
    for (const TableRow& row : readTable(sources.project + "/towns.tsv")) {
        const Town town = furtherTown(row);
        const auto known = std::ranges::find_if(towns, [&](const Town& ranked) { return takesIn(ranked, town); });
        if (known == towns.end())
            further.push_back(town);
        else if (known->firstLod > 2 && addsAccentsTo(town.name, known->name))  // great cities go by English names
            known->name = town.name;
    }
    const auto sortByImportance = [](std::vector<Town>& list) {
        std::ranges::stable_sort(list, {}, [](const Town& town) { return std::pair(town.firstLod, ~town.population); });
    };
    sortByImportance(towns);
    sortByImportance(further);
    towns.insert(towns.end(), further.begin(), further.end());
    return towns;
}

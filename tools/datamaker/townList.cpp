#include "datamaker/townList.h"

#include <algorithm>
#include <limits>

#include "datamaker/Page.h"
#include "datamaker/Shapefile.h"
#include "datamaker/sources.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

/// For each level the last rank of Natural Earth that it shows, and the least population that the style sheet draws.
constexpr struct {
    int lastRank;
    uint32_t leastPopulation;
} levels[] = {{1, 5'000'000}, {3, 1'000'000}, {4, 300'000}, {7, 100'000}, {9, 20'000}, {99, 2000}, {99, 2000}, {99, 0}};

/// Without accents, signs and the letters that spellings differ in most: "Kyzylorda" and "Qyzylorda".
std::string lettersOf(const std::string& name) {
    const BaseAutoreleaseInstance pool;
    std::string letters;
    for (const char letter : str(name)->normalizedString(NormalForm::NFD)->lowercaseString()->view())
        if (letter >= 'a' && letter <= 'z' && letter != 'h')
            letters += letter == 'y' ? 'i' : letter == 'q' ? 'k' : letter;
    return letters;
}

Town rankedTown(const Shape& shape) {
    const bool hasLostLetters = shape.text("name").find('?') != std::string::npos;
    Town town{shape.parts[0][0], shape.text(hasLostLetters ? "nameascii" : "name"),
              static_cast<uint32_t>(std::max(0.0, shape.number("pop_max"))), 0};
    town.letters = lettersOf(town.name);
    while (shape.number("scalerank") > levels[town.firstLod].lastRank ||
           town.population < levels[town.firstLod].leastPopulation)
        ++town.firstLod;
    return town;
}

Town furtherTown(const TableRow& row) {
    const BaseGeoPoint position = row.position(0);
    const auto population = static_cast<uint32_t>(std::clamp(row.number(2), 0.0, 1e8));
    Town town{position, row.text(3), population,
              population >= 30'000   ? 5
              : population >= 10'000 ? 6
                                     : 7,
              population < 70'000};
    town.letters = lettersOf(town.name);
    return town;
}

/// How far a town extends with its suburbs, in metres.
double reachOf(const Town& town) { return 5 * std::sqrt(town.population); }

/// What a town of GeoNames is to one of Natural Earth; the larger counts.
enum class Kinship { None, Suburb, SameTown, Namesake };

/// The distance is in metres.
Kinship kinshipOf(const Town& town, const Town& ranked, double distance) {
    if (distance < 35'000 && town.letters == ranked.letters) return Kinship::Namesake;
    const bool soundsAlike = town.letters.compare(0, 4, ranked.letters, 0, 4) == 0;
    if (distance < (soundsAlike ? 25'000 : std::clamp(reachOf(ranked), 4000.0, 7000.0))) return Kinship::SameTown;
    return distance < reachOf(ranked) ? Kinship::Suburb : Kinship::None;
}

struct Kin {
    Kinship kinship = Kinship::None;
    double distance = std::numeric_limits<double>::infinity();
    Town* town = nullptr;
};

Kin closestKin(const Town& town, std::vector<Town>& rankedTowns) {
    Kin closest;
    for (Town& ranked : rankedTowns) {
        if (std::abs(ranked.position.latitude - town.position.latitude) > 0.35) continue;
        const double distance = GeoCalculus::distanceBetween(ranked.position, town.position);
        const Kinship kinship = kinshipOf(town, ranked, distance);
        if (std::pair(kinship, -distance) > std::pair(closest.kinship, -closest.distance))
            closest = {kinship, distance, &ranked};
    }
    return closest;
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
        Town town = furtherTown(row);
        const auto [kinship, distance, known] = closestKin(town, towns);
        if (kinship <= Kinship::Suburb) {
            if (kinship == Kinship::Suburb) town.firstLod = deepestPage;
            further.push_back(town);
            continue;
        }
        if (known->firstLod > 2 && addsAccentsTo(town.name, known->name))  // great cities go by English names
            known->name = town.name;
        // Where the two differ by more than the size of a city, Natural Earth is wrong.
        if (kinship == Kinship::Namesake && distance > std::clamp(reachOf(*known), 8500.0, 10'000.0))
            known->position = town.position;
    }
    const auto sortByImportance = [](std::vector<Town>& list) {
        std::ranges::stable_sort(list, {}, [](const Town& town) { return std::pair(town.firstLod, ~town.population); });
    };
    sortByImportance(towns);
    sortByImportance(further);
    towns.insert(towns.end(), further.begin(), further.end());
    return towns;
}

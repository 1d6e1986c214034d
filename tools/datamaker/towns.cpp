// The towns of each level: as many as have room, with their names clear of the aeronautical content.

#include <algorithm>
#include <limits>

#include "datamaker/Page.h"
#include "datamaker/TileSet.h"
#include "datamaker/townList.h"
#include "vectordataengine/messages/Geo.h"
#include "writer/TileBuilder.h"

namespace {

/// Units across a face, at every level: a town that keeps its very position is not faded out and in again.
constexpr int64_t faceExtent = 1 << 22;

constexpr Box dot = Box::around(5, 5);

/// Where a name stands, seen from its dot.
struct Name {
    uint32_t side;  ///< as the style sheet numbers them; 0 is above
    Box box;
};

/// As in the style sheet: the size of a name, and how far above the dot it begins.
struct Lettering {
    double size, above;
};

Lettering letteringOf(uint32_t population) {
    if (population >= 5'000'000) return {14, 10.5};
    if (population >= 1'000'000) return {13, 10.5};
    if (population >= 300'000) return {13, 9.5};
    return {12, population >= 100'000 ? 9.5 : 8};
}

struct SetTown {
    const Town* town;
    Name name;
};

/// Sets the towns of one page, the most important first.
class Typesetter {
public:
    explicit Typesetter(Page& page) : page(page), townsAlone(page.lod) {}

    /// False when there is no room. One that is required takes what there is.
    bool set(const Town& town, bool isRequired) {
        const std::vector<Name> names = possibleNames(town);
        if (!isRequired && !hasRoom(town, names)) return false;
        const Name& name = *std::ranges::min_element(names, {}, [&](const Name& each) { return costOf(town, each); });
        for (Page* target : {&page, &townsAlone}) {
            target->add(town.position, dot);
            target->add(town.position, name.box, 1, true);
        }
        towns.push_back({&town, name});
        return true;
    }

    std::vector<SetTown> towns;

private:
    /// As seen from farthest away. The deepest level serves everything nearer too, and takes all but the second records
    /// of a town: the map itself hides names that touch.
    bool hasRoom(const Town& town, const std::vector<Name>& names) const {
        constexpr Box elbowRoom = Box::around(22, 11);
        constexpr uint32_t greatCity = 5'000'000;
        const auto isClear = [&](const Name& name) { return !page.touchesLabel(town.position, name.box, 1); };
        const bool needsLittle = town.population >= greatCity && std::ranges::any_of(names, isClear);
        if (townsAlone.crowding(town.position, needsLittle ? dot : elbowRoom) > 0) return false;
        if (needsLittle || page.lod == deepestPage) return true;
        double leastCost = std::numeric_limits<double>::infinity();
        for (const Name& name : names) leastCost = std::min(leastCost, distanceCost(name) + crowding(town, name, 1));
        return town.isMinor ? leastCost + page.crowding(town.position, dot) <= 80 : leastCost <= 400;
    }

    static std::vector<Name> possibleNames(const Town& town) {
        constexpr double halo = 2;
        const auto [size, above] = letteringOf(town.population);
        const double width = halo + size * widthOfText(town.name);
        std::vector<Name> names{{0, {-width / 2, above, width / 2, above + size}}};
        const std::pair<double, double> ends[] = {{-6, 0},  {-2, 10}, {-2, -9},        {-12, 0},
                                                  {-9, 10}, {-9, -9}, {width / 2, -11}};
        for (uint32_t side = 1; side <= std::size(ends); ++side) {
            const auto [right, up] = ends[side - 1];
            names.push_back({side, {right - width, up - size / 2, right, up + size / 2}});
        }
        return names;
    }

    /// The name shall be read at all distances that its level serves: nearer ones, too, where what stood far apart from
    /// it may come to touch it, or the other way round. A label that it touches hides it, and so do many symbols.
    double costOf(const Town& town, const Name& name) const {
        constexpr double hidden = 1e6, distances[] = {1, 1.19, 1.41, 1.68, 2};
        const double allSymbols = 6 * (name.box.right - name.box.left) * (name.box.top - name.box.bottom);
        double cost = distanceCost(name);
        for (const double nearness : distances) {
            const double covered = crowding(town, name, nearness);
            cost += covered / std::size(distances);
            if (covered > allSymbols || page.touchesLabel(town.position, name.box, nearness)) cost += hidden;
        }
        return cost;
    }

    double crowding(const Town& town, const Name& name, double nearness) const {
        return page.crowding(town.position, name.box, nearness) +
               20 * townsAlone.crowding(town.position, name.box, nearness);
    }

    static double distanceCost(const Name& name) {
        if (name.side == 0) return 0;
        const double up = (name.box.bottom + name.box.top) / 2;
        const double gap = std::hypot(std::min(name.box.right, 0.0), std::max(std::abs(up) - 6, 0.0));
        return 20 + gap * gap / 2;
    }

    Page& page;
    Page townsAlone;
};

/// For each page. A town that one level shows stays on the deeper ones.
std::vector<std::vector<SetTown>> setTowns(const std::vector<Town>& towns, std::vector<Page>& pages) {
    std::vector<std::vector<SetTown>> levels;
    std::vector<bool> isShown(towns.size());
    for (Page& page : pages) {
        Typesetter typesetter(page);
        for (std::size_t i = 0; i < towns.size(); ++i)
            if (isShown[i]) typesetter.set(towns[i], true);
        for (std::size_t i = 0; i < towns.size(); ++i)
            if (!isShown[i] && towns[i].firstLod <= page.lod) isShown[i] = typesetter.set(towns[i], false);
        levels.push_back(std::move(typesetter.towns));
    }
    return levels;
}

/// The dot with the name above it, or one of the two alone.
Geo::Locality* localityOf(const Town& town, bool hasDot, bool hasName, uint32_t side = 0) {
    auto* locality = make<Geo::Locality>();
    if (hasName) locality->name = str(town.name);
    locality->hidden = !hasDot;
    locality->side = side;
    locality->population = town.population;
    locality->type = town.population >= 100000  ? Geo::LocalityType::city
                     : town.population >= 10000 ? Geo::LocalityType::town
                                                : Geo::LocalityType::village;
    return locality;
}

void addLevel(int lod, const std::vector<SetTown>& towns, TileSet& tiles) {
    std::map<uint64_t, TileBuilder> builders;
    const auto add = [&](Geo::Locality* locality, const BaseGeoPoint& position) {
        auto* tile = make<TileCubic>(position.toCartesian().toCubic(anyFace), lod);
        TileBuilder& builder = builders.try_emplace(tile->packedId(), tile, faceExtent >> lod).first->second;
        builder.addPoint(locality, builder.pointAt(position));
    };
    for (const auto& [town, name] : towns) {
        BaseAutoreleaseInstance pool;
        add(localityOf(*town, true, name.side == 0), town->position);
        if (name.side != 0) add(localityOf(*town, false, true, name.side), town->position);
    }
    for (TileCubic* tile : tilesOfLevel(lod)) {
        BaseAutoreleaseInstance pool;
        const auto found = builders.find(tile->packedId());
        tiles.add(tile, found == builders.end() ? nullptr : found->second.encoded());
    }
}

}  // namespace

void addTowns(const Sources& sources, std::vector<Page>& pages) { setTowns(readTowns(sources), pages); }

void writeTowns(const Sources& sources, const std::string& path) {
    ensureGeoMessagesRegistered();
    std::vector<Page> pages = emptyPages();
    addWaypoints(sources, pages);
    addAirspaceEdges(sources, pages);
    const std::vector<Town> towns = readTowns(sources);
    const auto levels = setTowns(towns, pages);
    TileSet tiles;
    for (const Page& page : pages) addLevel(page.lod, levels[page.lod], tiles);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("towns", "Towns"));
    tiles.writeTo(database);
    database.finish();
}

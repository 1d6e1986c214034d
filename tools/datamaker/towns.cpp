// The towns of each level: as many as have room, with their names clear of the aeronautical content.

#include <algorithm>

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
    double cost;
};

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
        const Name name = bestName(town);
        if (!isRequired && !hasRoom(town, name)) return false;
        for (Page* target : {&page, &townsAlone}) {
            target->add(town.position, dot);
            target->add(town.position, name.box);
        }
        towns.push_back({&town, name});
        return true;
    }

    std::vector<SetTown> towns;

private:
    bool hasRoom(const Town& town, const Name& name) const {
        constexpr Box elbowRoom = Box::around(22, 11);
        if (townsAlone.crowding(town.position, elbowRoom) > 0) return false;
        return town.isMinor ? name.cost + page.crowding(town.position, dot) <= 80 : name.cost <= 400;
    }

    Name bestName(const Town& town) const {
        const auto letters = std::ranges::count_if(town.name, [](char byte) { return (byte & 0xC0) != 0x80; });
        const double width = 4 + static_cast<double>(letters) * (town.population >= 300'000 ? 7.8 : 7);
        const auto costOf = [&](const Box& box) {
            return page.crowding(town.position, box) + 20 * townsAlone.crowding(town.position, box);
        };
        const Box above{-width / 2, 5, width / 2, 22};
        Name best{0, above, costOf(above)};
        // The deepest level serves all below it, where a town is an area, and no dot.
        if (page.lod == deepestPage) return best;

        const std::pair<double, double> ends[] = {{-6, 0},  {-2, 10}, {-2, -9},        {-12, 0},
                                                  {-9, 10}, {-9, -9}, {width / 2, -11}};
        for (uint32_t side = 1; side <= std::size(ends); ++side) {
            const auto [right, up] = ends[side - 1];
            const Box box{right - width, up - 9, right, up + 7};
            const double gap = std::hypot(std::min(right, 0.0), std::max(std::abs(up) - 6, 0.0));
            const double cost = 20 + gap * gap / 2 + costOf(box);
            if (cost < best.cost) best = {side, box, cost};
        }
        return best;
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

// Towns from Natural Earth: the deeper the level, the smaller the towns that it holds.

#include "datamaker/LabelledPlaces.h"
#include "datamaker/Shapefile.h"
#include "datamaker/TileSet.h"
#include "datamaker/databases.h"
#include "vectordataengine/messages/Geo.h"
#include "writer/TileBuilder.h"

namespace {

/// For each level the last rank that it shows.
constexpr int lastRanks[] = {1, 3, 4, 7, 9, 99};

/// Units across a face, at every level: a town that keeps its very position is not faded out and in again.
constexpr int64_t faceExtent = 1 << 20;

Geo::Locality* localityOf(const Shape& town) {
    auto* locality = make<Geo::Locality>();
    const bool hasLostLetters = town.text("name").find('?') != std::string::npos;
    locality->name = str(town.text(hasLostLetters ? "nameascii" : "name"));
    locality->population = static_cast<uint32_t>(std::max(0.0, town.number("pop_max")));
    locality->type = locality->population >= 100000  ? Geo::LocalityType::city
                     : locality->population >= 10000 ? Geo::LocalityType::town
                                                     : Geo::LocalityType::village;
    return locality;
}

void addLevel(int lod, const std::vector<Shape>& towns, TileSet& tiles) {
    std::map<uint64_t, TileBuilder> builders;
    for (const Shape& town : towns) {
        if (town.number("scalerank") > lastRanks[lod]) continue;
        BaseAutoreleaseInstance pool;
        const BaseGeoPoint position = town.parts[0][0];
        auto* tile = make<TileCubic>(position.toCartesian().toCubic(anyFace), lod);
        TileBuilder& builder = builders.try_emplace(tile->packedId(), tile, faceExtent >> lod).first->second;
        builder.addPoint(localityOf(town), builder.pointAt(position));
    }
    for (TileCubic* tile : tilesOfLevel(lod)) {
        BaseAutoreleaseInstance pool;
        const auto found = builders.find(tile->packedId());
        tiles.add(tile, found == builders.end() ? nullptr : found->second.encoded());
    }
}

std::vector<Shape> readTowns(const Sources& sources) {
    return readShapefile(sources.naturalEarth + "populated_places_simple",
                         {"name", "nameascii", "pop_max", "scalerank"});
}

}  // namespace

void addTowns(const Sources& sources, LabelledPlaces& places) {
    for (const Shape& town : readTowns(sources)) places.add(town.parts[0][0], 4);
}

void writeTowns(const Sources& sources, const std::string& path) {
    ensureGeoMessagesRegistered();
    const std::vector<Shape> towns = readTowns(sources);
    TileSet tiles;
    for (int lod = 0; lod < static_cast<int>(std::size(lastRanks)); ++lod) addLevel(lod, towns, tiles);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("towns", "Towns"));
    tiles.writeTo(database);
    database.finish();
}

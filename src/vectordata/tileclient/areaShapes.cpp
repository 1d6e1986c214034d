/*
 * Turns geometry into what the cache works with: positions become unit vectors, a line becomes a
 * corridor, and tiles become sets of ids.
 */
#include "vectordata/tileclient/areaShapes.h"

#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/tileclient/TileCache.h"

namespace {

// Sets hold 32-bit ids, so the depth is checked before the cast.
void addId(TileCubic* tile, std::vector<uint32_t>& ids) {
    if (tile->lod <= TileCache::deepestLevel) ids.push_back(static_cast<uint32_t>(tile->packedId()));
}

}  // namespace

UnitVectorPolygon* unitVectorsOf(BasePolygonT<BaseGeoPoint>* positions) {
    auto* vectors = make<UnitVectorPolygon>(positions->pointCount());
    for (const BaseGeoPoint& position : positions->points())
        if (position.isValid()) vectors->appendPoint(position.toCartesian());
    return vectors;
}

AreaShape* corridorAlong(UnitVectorPolygon* line, double halfWidth) {
    return GeoCalculus::offsetPolygon(line, halfWidth, BufferStyle::Round);
}

CompactNumberSet* tileIdsOfTiles(BaseArray* tiles) {
    std::vector<uint32_t> ids;
    for (auto* tile : ItemsOf<TileCubic>(tiles)) addId(tile, ids);
    return make<CompactNumberSet>(std::move(ids));
}

CompactNumberSet* tileIdsWithAncestors(BaseArray* tiles) {
    std::vector<uint32_t> ids;
    for (auto* tile : ItemsOf<TileCubic>(tiles)) {
        BaseAutoreleaseInstance pool;
        // A tile that is too deep still brings its ancestors: from two levels below the limit, the
        // first two steps add nothing and the rest do.
        for (; tile; tile = tile->parent()) addId(tile, ids);
    }
    return make<CompactNumberSet>(std::move(ids));
}

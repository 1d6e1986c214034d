#pragma once

#include <map>
#include <optional>

#include "vectordata/loader/tables/SplitTileEnv.h"
#include "vectordata/loader/tables/TileJob.h"
#include "vectordata/loader/tables/VectorTileContent.h"
#include "vectorengine/data/VectorEngine2DTileData.h"

/// Makes the render data of a job's tile from a vector tile: its own, or that of an ancestor, cut to size.
/// Lives for one tile, on one worker.
class VectorTileBuilder {
public:
    /// The keys of the results begin with the prefix. `classNames` has the names of the classes that sections give by
    /// number.
    VectorTileBuilder(const TileJob& job, BaseString* keyPrefix, BaseDictionary* classNames)
        : job_(job), keyPrefix_(keyPrefix), classNames_(classNames) {}

    /// Adds to the job's results all or nothing: damaged data throws a `BaseException`. Can be cancelled.
    void buildVectorTile(VectorTileContent* content, bool isOfAncestor);

private:
    /// One way of drawing the features of a section.
    struct Pass {
        VectorTile::Section* features;
        BaseString* className;
        StyleList* styles;
        BaseString* resultKey;
    };

    void drawSection(VectorTileContent::Section& section);
    void drawPoints(const Pass& pass);
    void drawLines(const Pass& pass, BaseArray* polylines);
    void drawAreas(const Pass& pass);
    void storeFlatSurfaces();

    const TileJob& job_;
    BaseString* const keyPrefix_;
    BaseDictionary* const classNames_;
    VectorTile::Tile* transform_ = nullptr;
    std::optional<SplitTileEnv> split_;
    const Retained<BaseDictionary> results_ = makeRetained<BaseDictionary>();
    std::map<uint8_t, Retained<VectorEngine2DTileData::Surfaces>> flatSurfacesByLayer_;
};

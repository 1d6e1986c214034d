#pragma once

#include <optional>

#include "geography/tiles/TileCubic.h"
#include "vectordata/filters/VDFeatureFilter.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/styles/StyleMatcher.h"

/// One tile that a worker loads from a vector-tile database: what its readers work with, fixed when it begins.
struct TileJob {
    using Style = VEStyleFactory::Style;

    /// Calls back with each of a class's styles that draws the feature at the tile's level, unless the user has
    /// filtered it out.
    template <class Draw>
    void forEachStyle(StyleList* styles, BaseBuffer* feature, BaseString* className, Draw draw) const {
        std::optional<bool> isWanted;  // asked only once there is something to draw
        loader.style->forEachStyleOfObject(tile->lod, styles, feature, className, [&](Style* style) {
            if (!isWanted) isWanted = !rules || rules->acceptsFeature(feature, className);
            if (*isWanted) draw(style);
        });
    }

    /// Null where no style of that name draws anything at the tile's level: its features need not be read.
    StyleList* stylesNamed(BaseString* name) const {
        StyleList* styles = loader.style->stylesForClass(name);
        return styles && styles->matcher().hasStyleAtLevel(tile->lod) ? styles : nullptr;
    }

    VectorLoaderAbstract& loader;
    VDDatabaseSourceAbstract* source;
    TileCubic* tile;
    BaseDictionary* results;
    FeatureRules* rules;  ///< null without a filter
    BaseString* styleKeySuffix;
    bool usesTextures;
    ColorRGBA textureTint;
};

#pragma once

#include <deque>

#include "vectordata/loader/DecodedTileCache.h"
#include "vectordataengine/messages/VectorTile.h"

/// A vector tile whose sections are decoded only when somebody draws them, and then kept. Workers share one that they
/// cut finer tiles from. Whatever finds the bytes damaged throws a `BaseException`.
class VectorTileContent final : public Object<"VectorTileContent"> {
public:
    class Section {
    public:
        explicit Section(BaseBuffer* encoded);

        VectorTile::Section* features();
        /// For each of the features' polylines the lines along its flagged edges.
        BaseArray* outlines();

        const Retained<VectorTile::Section> header;  ///< class and shape, without features

    private:
        const Retained<BaseBuffer> encoded_;
        MadeOnce<VectorTile::Section> features_;
        MadeOnce<BaseArray> outlines_;
    };

    explicit VectorTileContent(BaseBuffer* encoded);

    /// The runs of flagged edges of each polyline's rings, as a polyline of its own.
    static BaseArray* outlinePolylines(BaseArray* polylines);

    const Retained<VectorTile::Tile> transform = makeRetained<VectorTile::Tile>();  ///< has no sections
    std::deque<Section> sections;
};

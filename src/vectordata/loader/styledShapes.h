#pragma once

#include <vector>

#include "core/geometry/MultiPolygonsT.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectorengine/data/VEVector.h"

// The shapes of one section or table of a tile, gathered by style so that each style becomes as few elements as can be.
// Each belongs to the worker that builds the tile.
//
// A style with "multicolors" hands its shapes on to the styles of its colours: feature by feature, or, with a
// "multimode", by the parts of a feature. Each collection begins again with the first colour, so a tile looks the same
// each time.

/// Lines, and the areas of area tables.
class StyledLines {
public:
    using Style = VEStyleFactory::Style;
    using Polygons = MultiPolygonsT<VEVector3d>;

    /// "multimode" 1 gives the colours to the polygons in turn, any higher one to their segments.
    void addStyledLines(Polygons* polygons, Style* style);
    /// Appends the elements to the results, under the key, a dot and the name of their class.
    void storeStyledPolygons(VectorLoaderAbstract& loader, TileCubic* tile, BaseString* key, BaseDictionary* results);

private:
    std::vector<std::pair<Retained<Style>, Retained<Polygons>>> byStyle_;
    uint32_t turn_ = 0;
};

/// The areas of a vector tile, as triangles.
class FilledAreas {
public:
    using Style = VEStyleFactory::Style;

    /// The triangles of an area, for all the styles that draw it.
    struct Mesh {
        /// Null gives an empty mesh.
        explicit Mesh(MultiPolygonsT<CubicGeoPointT<double>>* rings);

        std::vector<CubicGeoPointT<double>> points;
        std::vector<int32_t> indices;
    };

    /// A "multimode" gives the colours to the triangles in turn.
    void addFilledPolygons(const Mesh& mesh, Style* style);

    /// A `VectorEngineSurfaceData` on the globe for each style.
    BaseArray* mergeSurfaces(VectorLoaderAbstract& loader) const;
    /// A `VectorEngine2DSurfaceData` on the cube's face for each style.
    BaseArray* mergeFlatSurfaces() const;

private:
    struct Surface {
        std::vector<CubicGeoPointT<double>> points;
        std::vector<uint32_t> indices;
    };

    void addTriangles(const Mesh& mesh, std::size_t first, std::size_t step, Style* style);

    std::vector<std::pair<Retained<Style>, Surface>> byStyle_;
    uint32_t turn_ = 0;
};

/// Appends render data to what the results have under the key. No elements make no entry.
void appendResults(BaseDictionary* results, BaseString* key, BaseArray* elements);
/// The same for what `convertPointFeature` has gathered; ".icons" and ".texts" follow the key.
void appendPointResults(BaseDictionary* results, BaseString* key, BaseDictionary* points);

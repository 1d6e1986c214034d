#pragma once

#include "datamaker/Shapefile.h"
#include "datamaker/databases.h"

enum class Water { Seas, Lakes };

/// Debian's copy of Natural Earth keeps both in one file.
inline std::vector<Shape> readWater(const Sources& sources, Water kind) {
    std::vector<Shape> shapes = readShapefile(sources.naturalEarth + "ocean", {"featurecla"});
    std::erase_if(
        shapes, [kind](const Shape& shape) { return (shape.text("featurecla") == "Ocean") != (kind == Water::Seas); });
    return shapes;
}

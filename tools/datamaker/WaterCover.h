#pragma once

#include <cstdint>
#include <vector>

class SQLWrapper;
class TileCubic;

/// How much of each pixel of a tile the seas and lakes of the base map cover.
class WaterCover {
public:
    /// The base map is the finished database; the side counts pixels.
    WaterCover(SQLWrapper* baseMap, TileCubic* tile, uint32_t side);

    /// From 0 to 1. Pixels count along u and v.
    float at(uint32_t x, uint32_t y) const { return cover[y * side + x]; }

private:
    struct Point {
        double x, y;
    };

    void addEdge(Point from, Point to);

    const uint32_t side;
    std::vector<float> cover;
};

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/geometry/BasePointT.h"

/// Turns the edges between counter-clockwise triangles until no point lies in the circle around a triangle that it
/// borders on, so that each point is joined with those next to it. The triangles still cover the same area.
///
/// `next` tells for each point which one follows it in its ring: the edges of rings stay.
void flipToDelaunay(std::vector<int32_t>& triangles, std::span<const BasePointT<double>> points,
                    std::span<const int32_t> next);

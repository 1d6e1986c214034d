#pragma once

#include <array>
#include <span>
#include <vector>

#include "core/geometry/CartesianBoundingBox.h"

// Lines on the sphere, whose points are joined by great circles.

/// The box around the points and the arcs between them. Where it straddles two coordinate planes it reaches out to the
/// axis in which they meet, as an area that surrounds the axis does.
template <class T>
CartesianBoundingBoxT<T> boxOfArcs(std::span<const CartesianGeoPointT<T>> line);

/// For each cube face how far what the box holds reaches towards the face's rim: 0 in the middle, infinite where it
/// can't be projected onto the face. All NaN for an empty box.
template <class T>
std::array<T, 6> cubeFaceDistances(const CartesianBoundingBoxT<T>& box);

/// The line with further points, evenly spaced, where neighbours lie more than a step in degrees apart.
template <class T>
std::vector<CartesianGeoPointT<T>> densified(std::span<const CartesianGeoPointT<T>> line, double step);
/// The same on straight lines in longitude and latitude; none to a point that is no position.
std::vector<BaseGeoPoint> densified(std::span<const BaseGeoPoint> line, double step);

#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

/// A point, a line or an area of a shapefile, with its attributes.
struct Shape {
    /// Outer rings run clockwise, holes the other way; both repeat their first point.
    std::vector<std::vector<BaseGeoPoint>> parts;
    std::map<std::string, std::string> attributes;  ///< in UTF-8

    const std::string& text(const std::string& name) const { return attributes.at(name); }
    double number(const std::string& name) const;  ///< 0 for an empty one
};

/// The shapes that have points, with the named attributes. The path has no extension. Throws a `SourceError`.
std::vector<Shape> readShapefile(const std::string& path, const std::vector<std::string>& attributeNames = {});

#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoRect.h"
#include "core/geometry/BaseRects.h"
#include "core/text/BaseString.h"

namespace mapPackageKey {
inline constexpr BaseString* name = "human_readable_name"_S;
/// An array of the levels of detail.
inline constexpr BaseString* levels = "lods"_S;
/// See `boundingBox`.
inline constexpr BaseString* bounds = "min_bounding_box"_S;
}  // namespace mapPackageKey

class TileOrbelk;

/// What all readers of map packages know about them: raster charts with a picture, north at the top, for each
/// `TileOrbelk`, and a mask beside those pictures that the chart doesn't fill.
namespace mapPackages {

/// The side in pixels of the pictures that are made from those of a package.
constexpr uint32_t pictureSize = 512;

/// The paths of all files in the maps folder, the latest last: of packages with one name, the latest counts.
std::vector<BaseString*> filesByAge();

/// By its extension, in any case.
bool isPackage(BaseString* path);

BaseString* pictureName(TileOrbelk* tile);
BaseString* maskName(TileOrbelk* tile);

/// Those that have pictures, the finest first. A package that doesn't tell has the usual ones.
std::vector<int32_t> levelsOf(BaseDictionary* metadata);

/// Where a tile lies in the picture of one of its ancestors, from 0 to 1 eastwards and northwards. A picture shows all
/// of its tile's square, also what reaches beyond a pole.
BaseRectT<double> placeInAncestor(TileOrbelk* tile, TileOrbelk* ancestor);

// The metadata. Rectangles are in normal form, and invalid where the metadata lacks them

/// What the user and the settings call the package: its readable name, else its id, else nothing.
BaseString* nameOf(BaseDictionary* metadata);
BaseGeoRect cornerBounds(BaseDictionary* metadata);
/// From an array of west, south, east and north.
BaseGeoRect boundingBox(BaseDictionary* metadata, BaseString* key);

}  // namespace mapPackages

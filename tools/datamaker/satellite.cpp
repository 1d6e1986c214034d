// Tiles of compressed textures from NASA's picture of the Earth.

#include <functional>

#include "core/formats/byteOrder.h"
#include "core/images/BaseImage.h"
#include "core/values/BaseMutableBuffer.h"
#include "datamaker/TileSet.h"
#include "datamaker/WaterCover.h"
#include "datamaker/WorldGrid.h"
#include "datamaker/databases.h"
#include "datamaker/etc2.h"
#include "datamaker/forEachInParallel.h"
#include "datamaker/sources.h"

namespace {

using Picture = WorldGrid<3>;

/// The first level already holds all that the photograph shows. Deeper ones have sharper shores, and a tile can be cut
/// out of an ancestor only while a block of it is left: eight levels further down.
constexpr uint32_t side = 1024;
constexpr int deepestLod = 2, deepestLodOfAlps = 5;

/// As through a thin haze: woods are almost black in the source, and blue and black lines would be lost on them.
float lightened(uint8_t value) {
    constexpr float haze = 52;
    return std::lerp(haze, 255.0f, std::pow(value / 255.0f, 0.85f));
}

Picture readPicture(const std::string& path) {
    const std::string file = contentsOfSource(path);
    BaseImage* image = BaseImage::decodeJPEG(BaseBuffer::bufferWithBytes(file.data(), file.size()), true);
    if (!image || image->width() != 2 * image->height() || image->bytesPerPixel() < 3)
        throw SourceError(path, "is no colour picture of the whole Earth");
    const double halfStep = 90.0 / image->height();
    Picture picture{
        static_cast<int>(image->width()), static_cast<int>(image->height()), {halfStep - 180, halfStep - 90}};
    for (uint32_t y = 0; y < image->height(); ++y)
        for (uint32_t x = 0; x < image->width(); ++x)
            std::ranges::transform(std::span(image->row(y) + x * image->bytesPerPixel(), 3),
                                   picture.values[y * image->width() + x].begin(), lightened);
    return picture;
}

std::vector<Retained<TileCubic>> tilesToMake() {
    std::vector<Retained<TileCubic>> tiles;
    for (int lod = 0; lod <= deepestLodOfAlps; ++lod)
        for (TileCubic* tile : tilesOfLevel(lod)) {
            const BaseGeoRect bounds = tile->geoBounds();
            const bool touchesAlps = bounds.west < 16 && bounds.east > 5 && bounds.south < 49 && bounds.north > 44;
            if (lod <= deepestLod || touchesAlps) tiles.push_back(tile);
        }
    return tiles;
}

/// What is painted in: multiples of 17, which a texture keeps exactly where two colours meet.
constexpr Picture::Value dryGreen = {153, 153, 119}, lakeBlue = {85, 136, 187};

/// From 0 for the blue of water to 1.
float landLikeness(const Picture::Value& colour) {
    return std::clamp((std::max(colour[0], colour[1]) - colour[2] + 25) / 20, 0.0f, 1.0f);
}

Picture::Value mixed(Picture::Value colour, const Picture::Value& other, float part) {
    for (std::size_t i = 0; i < colour.size(); ++i) colour[i] = std::lerp(colour[i], other[i], part);
    return colour;
}

/// The land goes on over the water beside it, and far from any, where the photograph misses islands, is a dry green.
Picture landAlone(Picture picture) {
    constexpr int reach = 3;  // values of the grid, over which a shore is blurred
    std::vector<bool> isLand;
    for (const Picture::Value& colour : picture.values) isLand.push_back(landLikeness(colour) > 0.9f);
    for (int step = 0; step < reach; ++step) {
        const auto before = isLand;
        for (int row = 0; row < picture.height; ++row)
            for (int column = 0; column < picture.width; ++column) {
                const std::size_t here = picture.indexOf(column, row);
                if (before[here]) continue;
                Picture::Value sum = {};
                float count = 0;
                for (int i = 0; i < 9; ++i) {
                    const std::size_t beside = picture.indexOf(column + i % 3 - 1, row + i / 3 - 1);
                    if (!before[beside]) continue;
                    ++count;
                    std::ranges::transform(sum, picture.values[beside], sum.begin(), std::plus());
                }
                if (count == 0) continue;
                picture.values[here] = mixed({}, sum, 1 / count);
                isLand[here] = true;
            }
    }
    for (std::size_t i = 0; i < isLand.size(); ++i)
        if (!isLand[i]) picture.values[i] = dryGreen;
    return picture;
}

/// The photograph blurs a shore over 15 km, and misses small islands. Water that has the colour of the land beside it
/// is painted over, and so is land that has the colour of water; the deep sea, shallows and ice stay as they are.
Picture::Value colourAt(const BaseGeoPoint& position, const Picture& picture, const Picture& land, float waterCover) {
    const Picture::Value colour = picture.at(position);
    const float landLike = landLikeness(colour);
    const float iceLike = std::clamp((std::ranges::min(colour) - 150) / 40, 0.0f, 1.0f);
    const float wrongLand = waterCover * landLike * (1 - iceLike),
                wrongWater = (1 - waterCover) * std::min(2 * (1 - landLike), 1.0f) * (1 - iceLike);
    const Picture::Value withWater = mixed(colour, lakeBlue, wrongLand);
    return wrongWater > 0 ? mixed(withWater, land.at(position), wrongWater) : withWater;
}

/// A header of 52 bytes, then the blocks in rows from the tile's edge where v is highest.
BaseBuffer* textureOf(const TileCubic* tile, const Picture& picture, const Picture& land, const WaterCover& water) {
    auto* texture = make<BaseMutableBuffer>();
    constexpr uint32_t version = 0x03525650, withoutAlpha = 22;
    for (const uint32_t word : {version, 0u, withoutAlpha, 0u, 0u, 0u, side, side, 1u, 1u, 1u, 1u, 0u}) {
        uint8_t bytes[4];
        byteOrder::writeLittleEndian(word, bytes);
        texture->appendBytes(bytes, sizeof bytes);
    }
    for (uint32_t top = 0; top < side; top += 4)
        for (uint32_t left = 0; left < side; left += 4) {
            PixelBlock pixels;
            for (uint32_t i = 0; i < 16; ++i) {
                const uint32_t x = left + i % 4, y = side - 1 - (top + i / 4);
                const BasePointT<double> local{(x + 0.5) / side, (y + 0.5) / side};
                const BaseGeoPoint position = tile->cartesianPointForLocalPoint(local).toGeoPoint();
                pixels[i] = colourAt(position, picture, land, water.at(x, y));
            }
            uint8_t bytes[8];
            byteOrder::writeLittleEndian(encodeETC2(pixels), bytes);
            std::ranges::reverse(bytes);
            texture->appendBytes(bytes, sizeof bytes);
        }
    return texture;
}

}  // namespace

void writeSatellitePicture(const Sources& sources, const std::string& path) {
    const Picture picture = readPicture(sources.picture), land = landAlone(picture);
    const auto wanted = tilesToMake();
    const std::string baseMapPath = path.substr(0, path.rfind('/')) + "/layer_0.vtdb";
    const Retained<SQLWrapper> baseMap = SQLWrapper::open(str(baseMapPath), SQLMode::ReadOnly);
    if (!baseMap) throw SourceError(baseMapPath, "can't be read");
    TileSet tiles;
    forEachInParallel(wanted.size(), [&](std::size_t i) {
        tiles.add(wanted[i], textureOf(wanted[i], picture, land, WaterCover(baseMap, wanted[i], side)));
    });

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("satellite", "Satellite picture"));
    tiles.writeTo(database, Dict("protobuf_class"_S, ""_S));
    database.finish();
}

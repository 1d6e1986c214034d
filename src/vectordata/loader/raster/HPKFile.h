#pragma once

#include "core/geometry/BaseGeoRect.h"
#include "vectordata/loader/raster/AllHPKFilesLoader.h"

class BaseBuffer;
class BaseReadOnlyPackage;

/// One open map package. It never changes, and any thread may read it.
class AllHPKFilesLoader::HPKFile final : public BaseObject {
public:
    /// Null unless the file is a package with a binary index, an id and an area.
    static HPKFile* open(BaseString* path);
    /// Starts composing, on another thread, the coarse levels that the package lacks for views from far away.
    void composeCoarseLevels() const;

    HPKFile(BaseString* path, BaseReadOnlyPackage* package);
    ~HPKFile() override;

    struct Picture {
        BaseImage* image = nullptr;  ///< new and premultiplied, with the south in its first row
        uint8_t coveringAlpha = 0;   ///< below it, a pixel lets other packages show through
        bool isStandIn = false;      ///< the package has finer ones, but not here
        int32_t level = 0;           ///< of the package's picture that it is from
    };
    /// From the finest level that shows the tile. Without an image if there is none.
    Picture pictureOf(TileOrbelk* tile) const;
    /// From the package's next coarser level, for the gaps of a picture.
    Picture pictureBelow(const Picture& picture, TileOrbelk* tile) const;

    /// A level of `TileOrbelk`: smaller numbers are finer.
    int32_t finestLevel() const { return finestLevel_; }

    const Retained<BaseString> path, name, packageId;

private:
    /// Where a tile's picture comes from: itself or an ancestor.
    struct Source {
        TileOrbelk* tile = nullptr;
        BaseBuffer *picture = nullptr, *mask = nullptr;
        bool isComposed = false;  ///< of finer ones
    };
    Source sourceOf(TileOrbelk* tile, int32_t finestWanted) const;
    Picture pictureFrom(const Source& source, TileOrbelk* tile) const;

    const Retained<BaseReadOnlyPackage> package_;
    BaseGeoRect bounds_;
    int32_t finestLevel_ = 8192, coarsestLevel_ = -10;
};

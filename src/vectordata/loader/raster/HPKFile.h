#pragma once

#include "core/geometry/BaseGeoRect.h"
#include "vectordata/loader/raster/AllHPKFilesLoader.h"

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

    /// A new premultiplied image with the south in its first row, or null. It is complete where the package has no
    /// mask for it: then no other package shows through.
    BaseImage* tileImage(TileOrbelk* tile, bool& isComplete) const;

    /// A level of `TileOrbelk`: smaller numbers are finer.
    int32_t finestLevel() const { return finestLevel_; }

    const Retained<BaseString> path, name, packageId;

private:
    const Retained<BaseReadOnlyPackage> package_;
    BaseGeoRect bounds_;
    int32_t finestLevel_ = 8192, coarsestLevel_ = -10;
};

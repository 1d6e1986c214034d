#pragma once

#include <vector>

#include "core/values/LockedObjectSlot.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordata/sources/MapChoices.h"

class BaseImage;
class TileOrbelk;

/// Loads the raster charts in the user's maps folder: for each tile one of the "textures", put together from all
/// enabled packages that cover it, and one of the "surfaces" that shows it.
///
/// It follows the folder and the `MapChoices` on the loader thread. A file that it can't use stays where it is.
class AllHPKFilesLoader final : public Object<"AllHPKFilesLoader", VectorLoaderAbstract> {
public:
    class HPKFile;

    AllHPKFilesLoader();
    ~AllHPKFilesLoader() override;

    /// Reads the folder anew. Packages that the user's order doesn't know yet come first in it, and are enabled.
    void refresh();

    Grid getGrid() override { return kOrbelkGrid; }
    bool openSource() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
    BaseString* getSourceFilePath() override { return "HPK files"_S; }
    BaseString* getSourceName() override { return "ALL HPK packages"_S; }

private:
    class Shelf;

    LockedObjectSlot<Shelf> shelf_;
    MapChoices choices_;  ///< as the last refresh left them
};

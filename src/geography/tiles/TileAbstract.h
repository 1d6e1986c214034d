#pragma once

#include "core/containers/BaseArray.h"
#include "core/geometry/BaseGeoRect.h"
#include "core/logging/BaseException.h"

/// A tile that doesn't exist in its grid: a damaged key, a level too deep, a column too far.
class TileConstructException : public BaseException {
    using BaseException::BaseException;
};

/// A piece of the Earth in one of the tile grids: an immutable value, and the key under which stores keep its data.
///
/// Whatever would make a tile that its grid doesn't have throws a `TileConstructException`.
class TileAbstract : public BaseImmutableObject {
public:
    /// The tile one level coarser that holds this one; null at the top.
    virtual TileAbstract* parent() = 0;
    /// The tiles one level finer, row by row; null at the finest level.
    virtual BaseArray* children() = 0;
    /// The tile's file in a store that spreads its files over a number of folders: the folder, the key and a suffix.
    /// A negative number puts a "/" in front; 0 means no folders.
    virtual BaseString* path(int32_t folderCount = 0, BaseString* suffix = nullptr) = 0;
    virtual BaseGeoRect geoBounds() = 0;
    virtual int32_t getLod() = 0;
    /// The grid's tiles of a level that cover an area, row by row; null for an invalid area.
    virtual BaseArray* tilesInArea(BaseGeoRect area, int32_t lod) = 0;
    /// The grid's levels from one to another, both included.
    virtual BaseArray* lodList(int32_t from, int32_t to);
    /// The tile as one number, unique in its grid.
    virtual uint64_t packedId() = 0;

    /// The tiles that cover an area, of each level in turn.
    BaseArray* allTilesInArea(BaseDictionary* area, int32_t fromLOD, int32_t toLOD);

    BaseString* key() { return path(); }
    BaseString* description(uint32_t) override { return key(); }

    static void throwUnless(bool condition);
};

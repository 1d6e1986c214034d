#pragma once

#include <memory>

#include "vectordata/loader/tables/TileJob.h"
#include "vectordata/loader/tables/TileRangeCheck.h"
#include "vectordataengine/database/decompression.h"

/// Adds the features of one table of a vector-tile database to a tile. There is a kind for each "data_structure".
///
/// Made from the table's metadata, which may throw a `BaseException`, and never changed: several workers use it at the
/// same time. What is damaged in the table is left out, with one line in the log for each tile.
class TableReader {
public:
    struct Table {
        BaseString* name;
        BaseDictionary* metadata;
        VDDatabaseSourceAbstract* source;
    };

    /// A row for each tile, which holds a whole vector tile.
    static std::unique_ptr<TableReader> ofCubicTiles(const Table& table);
    /// A row for each point, under the Morton id of its position.
    static std::unique_ptr<TableReader> ofMortonPoints(const Table& table);
    /// A row for each area, found by its box.
    static std::unique_ptr<TableReader> ofAreas(const Table& table);

    virtual ~TableReader() = default;
    virtual void read(const TileJob& job) const = 0;

protected:
    explicit TableReader(const Table& table);

    const TileRangeCheck rangeCheck_;
    const CompressionCode compression_;
    const Retained<BaseString> resultKey_;  ///< the prefix of all its keys in the results
};

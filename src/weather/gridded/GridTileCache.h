#pragma once

#include <span>
#include <vector>

#include "core/objects/Retained.h"
#include "core/text/BaseString.h"

class GridDefinition;
class SQLWrapper;
class Zorvet;

/// The file that mirrors one source of gridded weather: its description, and its tiles as they came, still packed.
/// A tile is marked while somebody needs it, also before it is loaded.
///
/// Belongs to the source's thread. Times are seconds by the service's clock. A change is made completely or, when the
/// result is false, not at all.
class GridTileCache {
public:
    /// JSON texts; null while there are none.
    struct Description {
        BaseString *definition = nullptr, *levels = nullptr;
    };

    /// A file of another version, or with tiles of another size in degrees, begins anew.
    GridTileCache(BaseString* path, double tileWidth, double tileHeight);
    ~GridTileCache();
    /// Nothing else may be called unless it is.
    bool isOpen() const { return database_ != nullptr; }

    Description description();
    /// Tiles that another definition named are of no use.
    bool setDescription(const Description& description, bool keepsTiles);

    /// Marks these tiles and no others, and drops those that were loaded before a time.
    bool markOnly(std::span<const int64_t> identifiers, double dropBefore);
    void clearMarks();
    /// Marked ones that were never loaded or, if there are none, that were loaded before a time.
    std::vector<int64_t> tilesToLoad(double loadedBefore, uint32_t limit);
    bool hasTileLoadedBefore(double time);

    /// Keeps the tiles of an answer. None that was asked for stays marked, whether it came or not.
    bool store(std::span<const int64_t> asked, const Zorvet& answer, const GridDefinition& definition);

    const double tileWidth, tileHeight;

private:
    bool fits(SQLWrapper* database) const;

    Retained<SQLWrapper> database_;
};

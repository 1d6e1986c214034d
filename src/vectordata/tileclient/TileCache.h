#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>

#include "core/sql/SQLWrapper.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/CompactNumberSet.h"
#include "vectordata/tileclient/SummedBytes.h"

/// The file in which a tile-server source keeps its layer: the metadata, the tiles, which of them are valid under the
/// current tag, and which areas needed which.
///
/// All changes between two commits are one transaction, so that the file agrees with itself whenever the program ends.
/// Where SQLite gives a transaction up, the cache goes back to what the file holds, but for new tiles: they wait in
/// memory for the commit, so that other programs can use the file meanwhile. The source's thread alone changes the
/// cache and looks at tag and areas; any thread may read tiles and sizes.
class TileCache {
public:
    // No tiles, but rows among them. The first is the server's list of the tiles that it has.
    static constexpr uint32_t tileListId = 0xFFFFFFFF, formerTilesId = tileListId - 1, exchangeCountId = tileListId - 2,
                              missingLayerId = tileListId - 3;
    static constexpr int32_t deepestLevel = VDDatabaseSourceAbstract::deepestServedLevel;
    /// What the checksum of a tile begins with that belongs to a macro tile; often it is all there is.
    static constexpr BaseString* macroMark = "_"_S;
    static BaseString* withoutMacroMark(BaseString* md5) { return orEmpty(md5)->stringByRemovingPrefix(macroMark); }
    /// Identifiers that are no tile's are negative in the file and in requests.
    static constexpr int64_t signedId(uint32_t id) { return id > 0xFFFFFFC0 ? static_cast<int32_t>(id) : int64_t{id}; }

    explicit TileCache(BaseString* path);
    ~TileCache();

    /// In that place, if the file has a substitute. A file of another version or kind begins anew. A cache that has the
    /// file open already, as that of a source which was dropped a moment ago, loses what it has not committed and can
    /// only read from now on.
    bool open(BaseString* substitute = nullptr);
    bool isOpen() const { return database_ != nullptr; }
    /// False when changes have been lost or still wait.
    bool commit();
    /// Before the source waits for the network: other programs can't write while a transaction is open.
    bool endTransaction() { return !isInTransaction_ || commit(); }
    /// Takes over the tag and the valid tiles that another program may have written. Each transaction does so, too.
    void followOtherPrograms();

    /// Whether a query has met damage in the file. Reads all of it where there is doubt.
    bool isDamaged() const;
    struct Rescue {
        BaseDictionary* metadata;
        bool checksumsFit;  ///< not those of the records of macro tiles
        std::function<bool()> shouldGoOn;
    };
    /// Fills the file anew with all tiles that can still be read; others get theirs meanwhile. Returns those tiles: no
    /// other is valid any more, even if the file could not be filled. Null when it could not be gone through, for a
    /// reason such as a lock: then nothing has changed.
    CompactNumberSet* rebuild(const Rescue& rescue);

    const Retained<BaseString> path;
    /// In bytes; between commits an estimate.
    int64_t size() const { return size_; }
    static int64_t sizeOfAllCaches();
    static int64_t unsavedBytesOfAllCaches();

    // Metadata

    /// Null before any were saved.
    BaseDictionary* readMetadata();
    /// Commits, or else changes nothing. Under a new tag no tile is valid yet.
    bool saveMetadata(BaseDictionary* metadata, BaseString* tag);
    /// Any write may meet another one, which another program has begun.
    BaseString* tag() const { return BaseObject::retainAutorelease(tag_.get()); }

    // Tiles

    struct Row {
        int64_t length = 0;           ///< of the data
        BaseString* md5 = nullptr;    ///< null while the tile must not be relied on
        std::optional<int32_t> code;  ///< in place of bytes
    };
    std::optional<Row> row(int64_t id);
    /// Of these tiles, as it counts for `size`.
    int64_t sizeOf(const CompactNumberSet& tiles);
    /// A buffer, a number for a code, or null.
    BaseObject* data(int64_t id);
    /// Runs work that reads tiles; false, with nothing done, where it would have to wait for a writer.
    bool tryReading(const std::function<void()>& work) const;
    struct CheckedData {
        BaseObject* data = nullptr;
        bool isDamaged = false;  ///< the bytes don't have their checksum, or the file is damaged there; no data then
    };
    CheckedData checkedData(int64_t id);
    /// Under any tag. Of a damaged file, those that can be found.
    CompactNumberSet* storedTiles();
    /// The tiles that are valid under the current tag.
    const CompactNumberSet& tagTiles() const { return *tagTiles_; }

    /// The tiles that the server has; null while that is unknown. For any thread.
    CompactNumberSet* existingTiles() const { return existingTiles_.get(); }
    /// Takes these from the server's list for the current tag. False without one.
    bool readTileList();
    /// Those of the tiles that are not valid, though the server has them.
    CompactNumberSet* missing(const CompactNumberSet& tiles) const;
    /// Whether none is missing, nor would be after a crash.
    bool isOnDisk(const CompactNumberSet& tiles) {
        return missing(tiles)->isEmpty() && (!hasUnsavedTiles_ || commit());
    }

    /// The tile is then valid, if it has a checksum. After a failure the old one is still there.
    bool store(uint32_t id, BaseString* md5, BaseObject* data);
    /// Makes a stored tile valid under the current tag.
    void confirm(uint32_t id);
    /// What came with macro tiles alone is no longer valid, but stays. False when there was none.
    bool doubtMacroContents();
    /// Takes validity and checksum from a tile, so that it will be fetched again. The mark replaces the checksum.
    bool distrust(uint32_t id, BaseString* mark = nullptr);
    /// The tile no longer belongs to a macro tile, but stays as valid as it was.
    bool removeMacroMark(uint32_t id);
    bool remove(uint32_t id);
    /// Gives the room of removed tiles back to the disk.
    void vacuum();

    // Areas: a row for each state of an area, outdated once the area has another

    /// Adds tiles to the current row for that checksum and tag, which is made if need be. Returns all of its tiles.
    CompactNumberSet* extendArea(BaseString* name, BaseString* checksum, CompactNumberSet* tiles);
    /// What the last row for that checksum lists, under any tag.
    CompactNumberSet* lastTilesOfArea(BaseString* area, BaseString* checksum);
    void expireArea(BaseString* name);
    CompactNumberSet* outdatedAreaRows(bool onlyOldest);
    /// The tiles that no other row lists.
    CompactNumberSet* tilesListedOnlyBy(const CompactNumberSet& rows);
    void removeAreaRow(uint32_t row);

private:
    /// Where tiles are read.
    SQLWrapper* readable() const;
    template <class... A>
    bool write(BaseString* sql, const A&... arguments) {
        SQLWrapper* database = database_;
        const auto lock = database->scopedLock();
        if (beginTransaction(database) && database->executeQuery(sql, arguments...)) return true;
        recoverFromRollback(database);
        return false;
    }
    void takeOver(SQLWrapper* database);
    bool isReplaced(SQLWrapper* database) const;
    static int64_t nextSerialNumber();
    /// Also where there is no checksum to tell by.
    static bool fitsChecksum(BaseObject* data, BaseString* md5);
    bool beginTransaction(SQLWrapper* database);
    bool writeNewTiles();
    bool isWritten(uint32_t id);
    /// Looks whether SQLite has ended the transaction by itself, and then forgets what was lost with it.
    bool recoverFromRollback(SQLWrapper* database);
    void readTag(SQLWrapper* database);
    bool describeRescuedTiles(SQLWrapper* file, const CompactNumberSet& tiles, BaseDictionary* metadata);

    const int64_t serialNumber_ = nextSerialNumber();
    Retained<BaseString> file_;                    ///< the path, or that of the substitute
    std::atomic<SQLWrapper*> database_ = nullptr;  ///< owned; set once
    mutable LockedObjectSlot<SQLWrapper> draft_;   ///< has all tiles while the file is filled anew; else null
    SummedBytes size_;
    Retained<BaseString> tag_;
    Retained<CompactNumberSet> tagTiles_ = makeRetained<CompactNumberSet>();
    mutable LockedObjectSlot<CompactNumberSet> existingTiles_;
    bool isInTransaction_ = false;
    bool hasUnsavedTiles_ = false;
    int64_t freedPages_ = 0;   ///< since the last commit
    int64_t dataVersion_ = 0;  ///< SQLite's: another one shows that another program has changed the file

    struct NewTile {
        Retained<BaseString> md5;
        Retained<BaseObject> data;
        bool isValid = false;  ///< under the current tag

        Row row() const;
    };
    std::optional<NewTile> newTile(int64_t id) const;
    mutable std::mutex newTilesMutex_;
    std::map<int64_t, NewTile> newTiles_;  ///< since the last commit
    SummedBytes newBytes_;
};

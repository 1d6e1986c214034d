#pragma once

#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"

namespace notification {
/// The sender of both is the source.
inline constexpr BaseString* notamDownloadStarted = "kNotamDownloadStarted"_S;
/// With or without success.
inline constexpr BaseString* notamDownloadFinished = "kNotamDownloadFinished"_S;
}  // namespace notification

class BaseCurlHttpRequest;

/// The NOTAM database, which a thread of its own keeps current: it asks the NOTAM service what has come since the last
/// file that it applied, and gets whole databases or changes of rows. Each is applied completely or not at all.
/// A damaged database is shown as far as it can be read, until a whole one has come in its place. Several programs may
/// keep one file current: each goes on from what it holds.
///
/// Loaders query the database on any thread, under a `ReadLock`. The thread ends when nobody else holds the source, or
/// when another source opens the same file.
class VDNotamsSource final : public Object<"VDNotamsSource", VDDatabaseSourceAbstract>, public BaseThread {
public:
    explicit VDNotamsSource(BaseString* path);
    ~VDNotamsSource() override;

    // Seconds between two polls; may be changed before `open`.
    double pauseAfterAnswer = 60, pauseAfterFailure = 30;
    /// Seconds after which a transfer that brings nothing is given up, so that a dead link doesn't hold up the polls.
    int32_t longestSilence = 15;
    /// Seconds for which a whole database that is older than the stored one is refused.
    double longestLag = 600;

    bool open() override;
    BaseBuffer* getTileData(TileAbstract*) override { return nullptr; }
    BaseString* getTileChecksum(TileAbstract*) override { return nullptr; }
    /// The whole database is fetched again, but only once: the NOTAM may be damaged on the server too.
    void tileIsDamaged(TileAbstract*) override;
    BaseDictionary* getMetadata() override { return metadata_.get(); }
    BaseString* getPath() override { return path_; }
    bool isTileServerSource() override { return false; }
    /// Its tables stay as they are until the read lock ends.
    SQLWrapper* getDatabase() override;
    void lockForReading() override { readLock_.lockForReading(); }
    void unlockForReading() override { readLock_.unlockReading(); }

    void signalStop() override;

private:
    void stopPredecessor();
    void openDatabase();
    void serve(SQLWrapper* database);
    void followOtherPrograms();
    void takeOverDownload();
    void threadMethod() override;
    /// False when the service gave no list of files.
    bool poll();
    bool mustWait(BaseDictionary* answer, bool needsAll);
    /// Empty before the first database has arrived.
    BaseDictionary* tableMetadata();
    // Of the last file that was applied; null and NaN without any.
    BaseString* lastChecksum();
    double lastIdentifier();
    void followClock();
    void redrawAsOfNow();
    BaseCurlHttpRequest* newRequest();
    /// Tells the host that the network is in use meanwhile. Work that throws has failed.
    bool whileDownloading(const std::function<bool()>& work);
    // These take an entry of the service's list of files.
    bool replaceDatabase(BaseDictionary* file);
    bool storeDownload(BaseDictionary* file);
    bool applyUpdates(BaseDictionary* file);

    const Retained<BaseString> path_, downloadPath_;
    LightMutex readLock_;                    ///< its write side is held while another connection is taken into use
    LockedObjectSlot<SQLWrapper> database_;  ///< for readers
    LockedObjectSlot<BaseDictionary> metadata_;

    // For the thread alone; times are those of `platform::monotonicSeconds`.
    Retained<SQLWrapper> stored_;     ///< null while the file can't be opened
    Retained<BaseString> tableName_;  ///< null until the first database has arrived
    double lastRedraw_ = 0;
    double timeOfOlderOffer_ = std::numeric_limits<double>::infinity();  ///< the first in a row
    double databasePause_ = 0, nextDatabase_ = 0;

    std::atomic<bool> isStopping_ = false;
    enum class Rows { Trusted, Damaged, FetchedAgain };
    std::atomic<Rows> rows_ = Rows::Trusted;
};

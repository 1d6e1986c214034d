#include "vectordata/sources/VDNotamsSource.h"

#include <random>

#include "communication/BaseCurlHttpRequest.h"
#include "communication/DownloadedFile.h"
#include "communication/URLHelper.h"
#include "communication/answerText.h"
#include "core/formats/BaseMD5.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/inTransaction.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "platform/clock.h"
#include "vectordata/filters/VDNotamFilter.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/database/tileSearch.h"
#include "vectordataengine/messages/Aero.h"

namespace {

/// Seconds. The next poll resumes the transfer of a whole database that takes longer.
constexpr double longestTransfer = 1800;
/// Seconds before a whole database that could not be stored is fetched again.
constexpr double longestPause = 900;
constexpr BaseString* checksumKey = "notam_update_cksum"_S;

BaseString* notamTableOf(SQLWrapper* database) {
    for (auto* name : ItemsOf<BaseString>(database ? database->getTableNames() : nullptr))
        if (name->view() != "metadata") return name;
    return nullptr;
}

/// The next poll goes on from that file.
bool markAsApplied(BaseDictionary* file, SQLWrapper* database, BaseString* table) {
    auto* metadata = make<VectorDatabaseMetadata>(database);
    return metadata->setValueForKey(checksumKey, file->stringForKey("checksum"_S), table) &&
           metadata->setValueForKey(metadataKey::creationTime, formatted("%.0f_s", file->doubleForKey("identifier"_S)),
                                    table);
}

/// Where a source leaves what it has of a download when it ends. The next one goes on with that.
BaseString* partForTheNext(BaseString* path) { return formatted("%S.tmp", path); }

/// Null for what is no NOTAM database.
Retained<SQLWrapper> openDownload(BaseDictionary* file, BaseString* path) {
    BaseAutoreleaseInstance pool;
    SQLWrapper* database = SQLWrapper::open(path, SQLMode::ReadWrite);
    BaseString* table = notamTableOf(database);
    const bool isMarked = table && inTransaction(database, [=] { return markAsApplied(file, database, table); });
    return isMarked ? database : nullptr;
}

bool applyRows(Aero::NotamUpdates* updates, SQLWrapper* database, BaseString* table) {
    BaseString* name = SQLWrapper::quotedIdentifier(table);
    BaseString* insertion = formatted("INSERT OR REPLACE INTO %S VALUES(?,?,?,?,?,?,?,?,?,?)", name);
    BaseString* deletion = formatted("DELETE FROM %S WHERE `id`=?", name);
    for (auto* row : ItemsOf<Aero::NotamUpdate>(updates->notams)) {
        BaseAutoreleaseInstance pool;
        if (!row->data) {
            if (!database->executeQuery(deletion, row->id)) return false;
        } else if (row->minX <= row->maxX && row->minY <= row->maxY && row->minZ <= row->maxZ &&
                   row->minLOD <= row->maxLOD) {
            if (!database->executeQuery(insertion, row->id, row->minX, row->maxX, row->minY, row->maxY, row->minZ,
                                        row->maxZ, row->minLOD, row->maxLOD, row->data.get()))
                return false;
        } else {
            // The table would refuse it at every poll, and so keep all later updates out.
            logError("NOTAM %u is left out: its bounds are reversed", row->id);
        }
    }
    return true;
}

}  // namespace

VDNotamsSource::VDNotamsSource(BaseString* path)
    : path_(path), downloadPath_(formatted("%S.%08x.tmp", path, std::random_device()())) {
    ensureAeroMessagesRegistered();
}

VDNotamsSource::~VDNotamsSource() {
    if (BaseFile::fileExistsAtPath(downloadPath_)) BaseFile::movePath(downloadPath_, partForTheNext(path_));
    DownloadedFile::deletePart(downloadPath_);
}

SQLWrapper* VDNotamsSource::getDatabase() { return database_.get(); }

bool VDNotamsSource::open() {
    if (isStarted()) return true;
    BaseAutoreleaseInstance pool;
    stopPredecessor();
    takeOverDownload();
    openDatabase();
    return startThread();
}

/// Each source downloads to a file of its own: another program may be downloading at this moment.
void VDNotamsSource::takeOverDownload() {
    if (BaseFile::fileExistsAtPath(partForTheNext(path_))) BaseFile::movePath(partForTheNext(path_), downloadPath_);
    constexpr double longestPause = 3600;  // seconds
    for (BaseString* name : *BaseFile::findFilesWithPattern(formatted("%S.*", path_))) {
        BaseString* download = path_->stringByReplacingLastPathComponent(name);
        const double age = BaseDate::currentTime() - BaseFile::modificationTimeAtPath(download);
        if (!download->isEqual(downloadPath_) && age > longestPause) BaseFile::deleteFile(download);
    }
}

/// A source that was dropped a moment ago may be in the middle of an update.
void VDNotamsSource::stopPredecessor() {
    static auto& latestSources = *new BaseTypedDictionary<WeakRefObject>();
    WeakRefObject* latest = latestSources.objectForKey(path_);
    latestSources.setObjectForKey(weakReference(this), path_);
    auto* predecessor = latest ? cast<VDNotamsSource>(latest->getObject()) : nullptr;
    if (predecessor && predecessor->isStarted()) predecessor->stopThread();
}

void VDNotamsSource::signalStop() {
    isStopping_ = true;
    BaseThread::signalStop();
}

void VDNotamsSource::openDatabase() {
    // A missing or damaged file becomes a database without tables.
    SQLWrapper* database = SQLWrapper::open(
        path_, SQLMode::ReadWrite, [](SQLWrapper*) { return true; },
        [](SQLWrapper* opened) { return opened->getTableNames() != nullptr; });
    if (!database) return;  // the next poll tries again
    stored_ = database;
    serve(database);
}

/// Lets readers use that connection. They are locked out only for the change itself.
void VDNotamsSource::serve(SQLWrapper* database) {
    registerTileSearch(database, "in_tile"_S);
    BaseString* table = notamTableOf(database);
    BaseDictionary* metadata = table ? make<VectorDatabaseMetadata>(database)->valuesOfAllTables() : nullptr;
    const LightMutex::WriteLock lock(readLock_);
    database_.set(database);
    if (!metadata) return;  // it may be locked; what is known still holds
    tableName_ = table;
    metadata_.set(metadata);
}

/// They may have filled the file, or applied what this one would ask for.
void VDNotamsSource::followOtherPrograms() {
    const Retained<BaseDictionary> known = getMetadata();
    if (stored_ && stored_->connection())
        serve(stored_);
    else
        openDatabase();
    if (!objectsAreEqual(known, getMetadata()))
        NotificationCenter::notify(notification::metadataArrived, nullptr, this);
}

void VDNotamsSource::threadMethod() {
    {
        BaseAutoreleaseInstance pool;
        if (stored_) stored_->searchForDamage();
    }
    lastRedraw_ = platform::monotonicSeconds();
    while (isRunning()) {
        const bool knewOfDamage = rows_ == Rows::Damaged;
        bool isAnswered = false;
        runLoggingExceptions("Poll of the NOTAM service", [&] {
            BaseAutoreleaseInstance pool;
            isAnswered = poll();
            if (isAnswered)
                redrawAsOfNow();
            else
                followClock();
        });
        const auto mustWake = [&] { return !isHeldByOthers() || (rows_ == Rows::Damaged && !knewOfDamage); };
        waitUntil(mustWake, isAnswered ? pauseAfterAnswer : pauseAfterFailure);
    }
}

void VDNotamsSource::tileIsDamaged(TileAbstract*) {
    updateAndNotify([this] {
        Rows trusted = Rows::Trusted;
        rows_.compare_exchange_strong(trusted, Rows::Damaged);
    });
}

BaseDictionary* VDNotamsSource::tableMetadata() {
    return tableName_ ? orEmpty(getMetadata())->dictionaryForKey(tableName_) : Dict();
}

BaseString* VDNotamsSource::lastChecksum() { return tableMetadata()->stringForKey(checksumKey); }

double VDNotamsSource::lastIdentifier() {
    return BaseString::doubleValue(tableMetadata()->stringForKey(metadataKey::creationTime), NAN);
}

bool VDNotamsSource::poll() {
    followOtherPrograms();
    BaseString* url = URLHelper::sharedInstance()->getNotamURL();
    BaseString* checksum = lastChecksum();
    const bool needsAll = !checksum || rows_ == Rows::Damaged || (stored_ && stored_->damageCount() > 0);
    if (!needsAll)
        url = formatted("%s%cchecksum=%s", url, BaseString::countOfByte(url, '?') > 0 ? '&' : '?',
                        checksum->stringByEncodingURL());
    BaseDictionary* answer = nullptr;
    const auto ask = [&] {
        BaseBuffer* text = answerText(newRequest()->sendGetRequest(url));
        answer = cast<BaseDictionary>(JSONParser::parseJSON(text, false));
        return answer != nullptr;
    };
    if (!whileDownloading(ask)) {
        logError("Could not retrieve updates for NOTAM database");
        return false;
    }

    if (mustWait(answer, needsAll)) return true;
    bool hasNewDatabase = false;
    for (auto* file : answer->itemsForKey<BaseDictionary>("files"_S)) {
        BaseAutoreleaseInstance pool;
        const bool isComplete = file->boolForKey("complete_dump"_S);
        if (!whileDownloading([&] { return isComplete ? replaceDatabase(file) : applyUpdates(file); })) {
            logError("NOTAM file %S was not applied", file->stringForKey("checksum"_S, "without a checksum"_S));
            break;
        }
        hasNewDatabase |= isComplete;
    }

    if (hasNewDatabase) NotificationCenter::notify(notification::metadataArrived, nullptr, this);
    return true;
}

/// Whether the files that the service lists are better left alone for now, since they begin with a whole database.
bool VDNotamsSource::mustWait(BaseDictionary* answer, bool needsAll) {
    bool hasDatabase = false, isOlder = !needsAll;
    for (auto* file : answer->itemsForKey<BaseDictionary>("files"_S)) {
        hasDatabase |= file->boolForKey("complete_dump"_S);
        isOlder &= file->doubleForKey("identifier"_S, NAN) < lastIdentifier();
    }
    const double now = platform::monotonicSeconds();
    if (!hasDatabase || !isOlder) {
        timeOfOlderOffer_ = INFINITY;
        return hasDatabase && now < nextDatabase_;
    }
    // Of several servers, one may be an update behind the others. Where all are, that is the service's state.
    timeOfOlderOffer_ = std::min(timeOfOlderOffer_, now);
    return now < nextDatabase_ || now - timeOfOlderOffer_ < longestLag;
}

/// NOTAMs come into force and expire also while a transfer lasts, and in flight, where the service can't be reached.
void VDNotamsSource::followClock() {
    if (platform::monotonicSeconds() - lastRedraw_ >= pauseAfterAnswer) redrawAsOfNow();
}

void VDNotamsSource::redrawAsOfNow() {
    lastRedraw_ = platform::monotonicSeconds();
    refreshNotamWindow();
    for (WeakRefObject* listener : *listeners)
        NotificationCenter::notify(notification::loaderUpdated, Dict("source"_S, listener->getObject()), this);
}

BaseCurlHttpRequest* VDNotamsSource::newRequest() {
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(longestTransfer);
    request->setLongestSilence(longestSilence);
    request->abortWhen([this] {
        runLoggingExceptions("The time of NOTAMs", [this] { followClock(); });
        return isStopping_ || !isHeldByOthers();
    });
    return request;
}

bool VDNotamsSource::whileDownloading(const std::function<bool()>& work) {
    bool hasSucceeded = false;
    NotificationCenter::notify(notification::notamDownloadStarted, nullptr, this);
    runLoggingExceptions("Download from the NOTAM service", [&] { hasSucceeded = work(); });
    NotificationCenter::notify(notification::notamDownloadFinished, nullptr, this);
    checkCancellation();
    return hasSucceeded;
}

bool VDNotamsSource::replaceDatabase(BaseDictionary* file) {
    auto* request = newRequest();
    const bool isFetched = request->downloadToFile(file->stringForKey("url"_S, ""_S), downloadPath_,
                                                   file->stringForKey("checksum"_S, ""_S));
    // The next poll goes on with what a broken transfer has left.
    const bool isLost = request->httpStatus() == 200 && !BaseFile::fileExistsAtPath(downloadPath_);
    if (!isFetched && !isLost) return false;

    const bool isStored = isFetched && storeDownload(file);
    BaseFile::deleteFile(downloadPath_);
    databasePause_ = isStored ? 0 : std::min(std::max(2 * databasePause_, pauseAfterAnswer), longestPause);
    nextDatabase_ = platform::monotonicSeconds() + databasePause_;
    if (isStored && rows_ == Rows::Damaged) rows_ = Rows::FetchedAgain;
    return isStored;
}

bool VDNotamsSource::storeDownload(BaseDictionary* file) {
    const Retained<SQLWrapper> download = openDownload(file, downloadPath_);
    if (!download || !stored_) return false;
    // On a slow disk the copying takes a while, in which readers turn to the download. They need a connection of their
    // own: the one that is copied from is busy.
    SQLWrapper* preview = SQLWrapper::open(downloadPath_, SQLMode::ReadOnly | SQLMode::Unshared);
    if (preview) serve(preview);
    const bool isStored = stored_->replaceContent(download);
    serve(stored_);
    if (preview) preview->close();
    return isStored;
}

bool VDNotamsSource::applyUpdates(BaseDictionary* file) {
    if (!tableName_) return true;  // nothing to change before the first database, which the list may still bring
    BaseBuffer* bytes = newRequest()->sendGetRequest(file->stringForKey("url"_S, ""_S));
    if (!bytes || !BaseMD5::areEqual(BaseMD5::md5HexOfBuffer(bytes), file->stringForKey("checksum"_S))) return false;
    auto* updates = parseProtobufMessage<Aero::NotamUpdates>(bytes);

    const auto apply = [&] {
        // Another program may have applied this file and later ones, which must not be undone.
        auto* stored = make<VectorDatabaseMetadata>(stored_)->valueForKey(checksumKey, tableName_);
        return objectsAreEqual(stored, lastChecksum()) && applyRows(updates, stored_, tableName_) &&
               markAsApplied(file, stored_, tableName_);
    };
    if (!inTransaction(stored_.get(), apply)) return false;
    serve(stored_);
    return true;
}

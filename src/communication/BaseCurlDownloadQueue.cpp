/*
 * Keeps an ordered list of downloads and works through it one at a time. The list exists twice, as
 * dictionaries in a document that can be saved and as items with their live state, and both must
 * change together so that positions agree. The item handed to the download thread is held as the
 * current one until its end is reported. The error and the reason for an interruption then decide
 * whether it is announced, waits, counts as cancelled or leaves the queue. After a pause a timer
 * posts a notification to which the queue itself listens, and the next item starts.
 */
#include "communication/BaseCurlDownloadQueue.h"

#include "communication/BaseConnectivityManager.h"
#include "communication/DownloadedFile.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/onMainThread.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseBuffer.h"

namespace {

using Queue = BaseCurlDownloadQueue;
using rpc::onMainThread;

// Calls that change the queue are passed to the main thread, to which it belongs; those that only
// read are bound directly.
const RemoteClass<Queue> remote{
    {"static BaseCurlDownloadQueue* sharedDownloadQueue()", [] { return Queue::sharedDownloadQueue(); },
     describe::ByReference},
    {"void setPaused(bool flag)", onMainThread(&Queue::setPaused)},
    {"int count()", &Queue::count},
    {"void BaseCurlDownloadQueue::removeAllItems()", onMainThread(&Queue::removeAllItems)},
    {"RequestedItem* queueItemAtPosition(int pos)", &Queue::queueItemAtPosition, describe::ByReference},
    {"void stop(int queuePos, bool deleteFile)", onMainThread(&Queue::stop)},
    {"void removeItemAtIndex(U32 anIndex)", onMainThread(&Queue::removeItemAtIndex)},
    {"void moveItem(U32 from, U32 to)", onMainThread(&Queue::moveItem)},
    {"BaseDictionary* getDownloadInformation(int pos)", &Queue::getDownloadInformation},
};

/// Names of downloads come from outside: here none meets a file that the engine itself has in the temporary folder.
BaseString* downloadsFolder() {
    BaseString* folder = StoragePaths::temporaryDirectory()->stringByAppendingPathComponent("downloads"_S);
    BaseFile::createDirectoryAtPath(folder, true);
    return folder;
}

}  // namespace

Queue* Queue::sharedDownloadQueue(BaseString* documentPath) {
    // The static is initialised once, so the path counts only in the first call; later calls get
    // the same queue whatever they pass.
    static Queue* const shared = [documentPath] {
        auto* queue = new Queue();
        queue->setFilePath(documentPath);
        if (documentPath) queue->load();
        return queue;
    }();
    return shared;
}

BaseCurlDownloadQueue::BaseCurlDownloadQueue() {
    download_->setDelegate(this);
    NotificationCenter::subscribe(this, "QUEUE_DOWNLOAD_NEXT"_S, [this](NotificationMessage&) { downloadNext(); });
    NotificationCenter::subscribe(this, notification::connectivityChanged, &Queue::connectivityChanged);
}

BaseCurlDownloadQueue::~BaseCurlDownloadQueue() {
    // The delegate goes first, so that the cancel on the next line sends no report to a queue that
    // is being destroyed.
    download_->setDelegate(nullptr);
    download_->cancelDownload();
}

// What is in the queue

RequestedItem* Queue::itemForEntry(BaseDictionary* entry) {
    // The document holds only the name. The full path is built anew each time, so an entry stays
    // good if the temporary folder has moved since it was saved.
    BaseString* path = downloadsFolder()->stringByAppendingPathComponent(entry->stringForKey("localpath"_S));
    auto* item = make<RequestedItem>(entry->stringForKey("url"_S), path, entry->stringForKey("checksum"_S),
                                     entry->objectForKey<BaseDictionary>("information"_S));
    // removeItem() needs the entry to find the item's counterpart in the document.
    item->queueEntry = entry;
    return item;
}

void Queue::didLoad() {
    // An entry and its item have the same place in both lists, so what is no download leaves the document too.
    order()->removeObjectsPassingTest([](BaseObject* stored) {
        auto* entry = cast<BaseDictionary>(stored);
        BaseString* name = entry ? entry->stringForKey("localpath"_S) : nullptr;
        // Loaded entries don't pass through addDownloadRequest(), so the same check on the name is
        // made here.
        return !name || fileNames::leavesItsFolder(name->view());
    });
    items_->removeAllObjects();
    for (auto* entry : ItemsOf<BaseDictionary>(order())) items_->addObject(itemForEntry(entry));
    downloadNext();
}

bool Queue::addDownloadRequest(BaseString* url, BaseString* localName, BaseString* checksum,
                               BaseDictionary* information, bool defersSave, BaseString* contentType,
                               BaseBuffer* body) {
    if (!localName || fileNames::leavesItsFolder(localName->view())) {
        logError("A download can't go to '%S'", localName);
        return false;
    }
    auto* entry = Dict("url"_S, url, "localpath"_S, localName, "checksum"_S, checksum, "information"_S, information);
    // The entry holds the address, name, checksum and information, but neither content type nor
    // body, so a request that differs only in those two counts as already queued. A duplicate is a
    // success for the caller.
    if (!order()->addObjectIfAbsent(entry)) {
        logError("Item already in download queue %S", url);
        return true;
    }
    // When deferred, the entry is in the document but reaches the disk only with a later save.
    if (!defersSave) saveOrder();
    RequestedItem* item = itemForEntry(entry);
    item->contentType = contentType;
    item->body = body;
    // Added before it is started, so that reports about it find its index.
    items_->addObject(item);
    startItem(item);
    return true;
}

void Queue::saveOrder() {
    setModified(true);
    if (filePath()) save();
}

void Queue::announceOrder() {
    NotificationCenter::notifyOnMainThread(notification::downloadStateChanged, Dict("QUEUE_INDEX"_S, -1), this);
}

// An absent item gives -1, for which requestStateChanged() and letOthersPass() test.
int32_t Queue::indexOf(RequestedItem* item) { return static_cast<int32_t>(items_->indexOfObject(item)); }

RequestedItem* Queue::queueItemAtPosition(int32_t position) {
    // Without the test, -1 would turn into the index 4294967295.
    return position < 0 ? nullptr : items_->objectAtIndex(static_cast<uint32_t>(position));
}

BaseDictionary* Queue::getDownloadInformation(int32_t position) {
    RequestedItem* item = queueItemAtPosition(position);
    return item ? item->getInformation() : nullptr;
}

bool Queue::removeItem(RequestedItem* item) {
    // An item whose entry has already gone is neither saved nor announced again. A transfer under
    // way isn't stopped by the removal; current_ keeps its item alive until the end is reported.
    if (!item || order()->removeObject(item->queueEntry) == 0) return false;
    saveOrder();
    const bool wasQueued = items_->removeObject(item) > 0;
    announceOrder();
    return wasQueued;
}

void Queue::removeItemAtIndex(uint32_t index) { removeItem(items_->objectAtIndex(index)); }

void Queue::moveItem(uint32_t from, uint32_t to) {
    // The same move in both lists keeps an entry and its item at the same position.
    order()->moveObject(from, to);
    items_->moveObject(from, to);
    saveOrder();
    announceOrder();
}

void Queue::removeAllItems() {
    order()->removeAllObjects();
    // The items are still in the list here, so the reports that stopItem() sends at once carry
    // their index.
    for (RequestedItem* item : *items_) stopItem(item, true);
    items_->removeAllObjects();
    saveOrder();
    announceOrder();
}

// Downloading

void Queue::startItem(RequestedItem* item) {
    // The state is left as it is, so downloadNext() finds the item again once the pause is over or
    // the connection allows it.
    if (!item || isPaused_ || !BaseConnectivityManager::sharedManager()->isDownloadAllowed()) return;
    // Both tests are needed. The thread may have ended while its last report is still on the way,
    // and a new current item would then be cleared by that report. Or the report has been heard
    // while the thread is still ending.
    if (current_ || !download_->isIdle()) {
        item->state = RequestStateWaiting;
        return;
    }
    current_ = item;
    interruption_ = None;
    download_->longestSilence = longestSilence;
    download_->startDownload(item);  // last: who hears of it may stop it at once
}

void Queue::downloadNext() {
    // Takes the first item in order that is idle or waiting; cancelled, failed and finished ones
    // are passed over.
    for (RequestedItem* item : *items_)
        if (item->state == RequestStateIdle || item->state == RequestStateWaiting) return startItem(item);
}

void Queue::setPaused(bool isPaused) {
    // Set before anything is resumed, because startItem() reads it.
    isPaused_ = isPaused;
    if (isPaused) return download_->pauseDownload();
    download_->resumeDownload();
    // With a transfer under way this only marks the next item as waiting; with none it starts it.
    downloadNext();
}

void Queue::stop(int32_t position, bool deletesFile) {
    if (RequestedItem* item = queueItemAtPosition(position)) stopItem(item, deletesFile);
}

void Queue::stopItem(RequestedItem* item, bool deletesFile) {
    if (item == current_) {
        // The enumerators are ordered by weight, so a weaker reason never replaces a stronger one:
        // a deletion followed by a change of connection remains a deletion.
        interruption_ = std::max(interruption_, deletesFile ? WithDeletion : ByUser);
        download_->cancelDownload(deletesFile);
    } else {
        item->state = RequestStateCancelled;
        requestStateChanged(item);
    }
    // Done for the current item too, because its thread may already be past the point where it
    // would delete the part.
    if (deletesFile) DownloadedFile::deletePart(item->localPath);
}

void Queue::connectivityChanged(NotificationMessage&) {
    const bool isAllowed = BaseConnectivityManager::sharedManager()->isDownloadAllowed();
    if (current_) {
        // A running transfer is cut off even if the new connection allows downloads. This reason
        // makes requestFinished() set it back to waiting instead of cancelled.
        interruption_ = std::max(interruption_, ByConnection);
        download_->cancelDownload();
    }
    // Cancelled and failed items get another try as well; the current one gets its state from its
    // own end.
    for (RequestedItem* item : *items_)
        if (isAllowed && item != current_ && item->state != RequestStateFinished) item->state = RequestStateWaiting;
    // Failures on the former connection say nothing about this one, so the wait starts small
    // again.
    pause_ = shortestPause;
    if (isAllowed) downloadNext();
}

// What the request reports

namespace {

/// The network may have a gap, or a captive portal in front of it. But a server that breaks off again and again at the
/// same place has failed for good.
bool canSucceedLater(RequestedItem* item, RequestError error) {
    // Returned before anything is counted, so a server that can't be reached is tried without
    // limit.
    if (error == RequestErrorConnection) return true;
    if (error != RequestErrorTransfer) return false;
    constexpr int32_t mostTries = 3;
    // A missing file counts as length 0.
    const int64_t length = std::max<int64_t>(BaseFile::fileSizeAtPath(item->localPath), 0),
                  lengthBefore = std::exchange(item->partLength, length);
    // With a part of 500 bytes that stays at 500, the count goes 1, 2, 3, and the third such try
    // is the last. Growth to 501 sets it back to 0. A part that was begun anew and is shorter than
    // before counts as a try without progress.
    item->triesWithoutByte = length > lengthBefore ? 0 : item->triesWithoutByte + 1;
    return item->triesWithoutByte < mostTries;
}

}  // namespace

void Queue::requestProgress(RequestedItem* item, int64_t bytesCompleted, int64_t bytesTotal) {
    item->bytesCompleted = bytesCompleted;
    item->bytesTotal = bytesTotal;
    NotificationCenter::notify(notification::downloadProgressed,
                               Dict("BYTES_COMPLETED"_S, bytesCompleted, "BYTES_TOTAL"_S, bytesTotal, "QUEUE_INDEX"_S,
                                    indexOf(item), "DOWNLOAD_ITEM_KEY"_S, item->localPath));
}

void Queue::requestStateChanged(RequestedItem* item) {
    // The transfer may have finished just before the deletion, and say so only now.
    if (item == current_ && interruption_ == WithDeletion) item->state = RequestStateCancelled;
    const int32_t index = indexOf(item);
    auto* data = Dict("QUEUE_INDEX"_S, index, "DOWNLOAD_STATE"_S, item->state.load());
    // An item that has left the queue is reported with index -1 and without its path.
    if (index != -1) data->setObjectForKey(item->localPath, "DOWNLOAD_ITEM_KEY"_S);
    NotificationCenter::notifyOnMainThread(notification::downloadStateChanged, data, this);
}

void Queue::requestFinished(RequestedItem* item, RequestError error) {
    current_ = nullptr;
    // A stop by the user that comes after the file was complete changes nothing, and the file is
    // announced. A deletion counts as aborted even then.
    const bool isStopped = interruption_ == ByUser && error != RequestErrorNone;
    if (isStopped || interruption_ == WithDeletion) error = RequestErrorAborted;
    const bool isOutOfReach = canSucceedLater(item, error);
    // Failures in a row wait 1, 2, 4, 8 and then 15 seconds, as 16 is cut to the longest pause.
    // Any other outcome goes back to 0.5.
    pause_ = isOutOfReach ? std::min(2 * pause_, longestPause) : shortestPause;

    if (error == RequestErrorNone) {
        announceFile(item);
    } else if (error == RequestErrorAborted || isOutOfReach) {
        // An item cut off by a change of connection waits and keeps its place; one out of reach
        // also goes to the end of the list, after its state has been reported under the old index.
        item->state = isOutOfReach || interruption_ == ByConnection ? RequestStateWaiting : RequestStateCancelled;
        requestStateChanged(item);
        if (isOutOfReach) letOthersPass(item);
    } else {
        logError("An error occured with this request, continue ?");
        removeItem(item);
    }
    const auto goOn = [this] { NotificationCenter::notify("QUEUE_DOWNLOAD_NEXT"_S, nullptr, this); };
    // Even after a success the next start waits for the shortest pause. By then the download
    // thread has to be finished too, or startItem() only marks the item as waiting.
    BaseTimer::startTimer(pause_, this, goOn, 0, BaseTimer::OneShot | BaseTimer::OnMainThread);
}

void Queue::letOthersPass(RequestedItem* item) {
    const int32_t index = indexOf(item);
    // The count as target means the end of the list. An item removed during its transfer has index
    // -1 and isn't moved.
    if (index >= 0) moveItem(static_cast<uint32_t>(index), items_->count());
}

void Queue::announceFile(RequestedItem* item) {
    BaseDictionary* information = orEmpty(item->getInformation());
    BaseObject* group = information->objectForKey("cloudGroup"_S);
    const bool isPackage = information->containsKey("CORVANE_PACKAGE_ITEM_KEY"_S);
    auto* data = Dict("QUEUE_INDEX"_S, indexOf(item), "DOWNLOAD_ITEM_KEY"_S, item->localPath, "cloudGroup"_S, group);
    // The cloud group goes before the package, so an item with both is announced only as a cloud
    // item.
    BaseString* name = group       ? notification::cloudItemDownloaded
                       : isPackage ? notification::packageFileDownloaded
                                   : notification::downloadComplete;
    NotificationCenter::notify(name, data);
    // Removed only after the announcement, which needs the index. A plain download stays in the
    // queue as finished.
    if (group || isPackage) removeItem(item);
}

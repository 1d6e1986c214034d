#pragma once

#include "communication/BaseCurlDownload.h"
#include "core/formats/BaseDocument.h"
#include "core/text/BaseString.h"

namespace notification {
/// "QUEUE_INDEX", "DOWNLOAD_STATE" and "DOWNLOAD_ITEM_KEY", the local path; the index alone, as -1, for a new order.
inline constexpr BaseString* downloadStateChanged = "DOWNLOAD_STATE_DID_CHANGE"_S;
/// "BYTES_COMPLETED", "BYTES_TOTAL", "QUEUE_INDEX", "DOWNLOAD_ITEM_KEY".
inline constexpr BaseString* downloadProgressed = "DOWNLOAD_PROGRESS_DID_CHANGE"_S;
/// A file is complete: "QUEUE_INDEX", "DOWNLOAD_ITEM_KEY" and, if it has one, its "cloudGroup".
inline constexpr BaseString* downloadComplete = "DOWNLOAD_COMPLETE"_S;
/// Posted in place of `downloadComplete` for a file of a cloud group; without data when a whole group is up to date.
inline constexpr BaseString* cloudItemDownloaded = "CLOUD_ITEM_DOWNLOADED"_S;
/// Posted in place of `downloadComplete` for a file of a content package.
inline constexpr BaseString* packageFileDownloaded = "CORVANE_PACKAGE_FILE_DOWNLOADED"_S;
}  // namespace notification

/// Downloads files one after the other while the connection allows it, and remembers what is left to do. A file whose
/// server is out of reach goes behind the others, and is tried for as long as it takes; any other failure removes it.
///
/// Changes are posted as `notification::downloadStateChanged`, `notification::downloadProgressed` and, for a file that
/// is complete, `notification::downloadComplete`. Belongs to the main thread; any other may ask what is in it.
class BaseCurlDownloadQueue final : public Object<"BaseCurlDownloadQueue", BaseDocument>,
                                    public BaseCurlHttpRequestDelegate {
public:
    /// The first call makes the queue. Without a path it lives in memory alone.
    static BaseCurlDownloadQueue* sharedDownloadQueue(BaseString* documentPath = nullptr);
    BaseCurlDownloadQueue();
    ~BaseCurlDownloadQueue() override;

    /// Seconds after which a transfer that brings nothing is given up, so that a dead link doesn't hold up the others.
    int32_t longestSilence = 60;

    /// The local name is relative to the folder of downloads; one that leads out of it is refused. The information's
    /// keys "cloudGroup" and "CORVANE_PACKAGE_ITEM_KEY" choose under which name the finished file is announced. With a
    /// body the file is the answer to a POST.
    bool addDownloadRequest(BaseString* url, BaseString* localName, BaseString* checksum, BaseDictionary* information,
                            bool defersSave = false, BaseString* contentType = nullptr, BaseBuffer* body = nullptr);

    int32_t count() { return static_cast<int32_t>(items_->count()); }
    RequestedItem* queueItemAtPosition(int32_t position);  ///< null outside the queue
    BaseDictionary* getDownloadInformation(int32_t position);
    /// A paused queue starts nothing new; what runs goes on to its end.
    void setPaused(bool isPaused);
    /// The item stays in the queue.
    void stop(int32_t position, bool deletesFile);
    void removeItemAtIndex(uint32_t index);
    void moveItem(uint32_t from, uint32_t to);
    void removeAllItems();

    void requestProgress(RequestedItem* item, int64_t bytesCompleted, int64_t bytesTotal) override;
    void requestStateChanged(RequestedItem* item) override;
    void requestFinished(RequestedItem* item, RequestError error) override;

private:
    void didLoad() override;
    BaseArray* order() { return content->arrayForKeyCreating("DOWNLOAD_ORDER"_S); }
    void saveOrder();
    void announceOrder();
    RequestedItem* itemForEntry(BaseDictionary* entry);
    int32_t indexOf(RequestedItem* item);

    void startItem(RequestedItem* item);
    void downloadNext();
    void stopItem(RequestedItem* item, bool deletesFile);
    bool removeItem(RequestedItem* item);
    void announceFile(RequestedItem* item);
    void letOthersPass(RequestedItem* item);
    void connectivityChanged(NotificationMessage& message);

    const Retained<BaseTypedArray<RequestedItem>> items_ = makeRetained<BaseTypedArray<RequestedItem>>();
    const Retained<BaseCurlDownload> download_ = makeRetained<BaseCurlDownload>();
    Retained<RequestedItem> current_;  ///< whose transfer runs, or has ended without our having heard how
    enum Interruption { None, ByConnection, ByUser, WithDeletion } interruption_ = None;  ///< of the current one
    bool isPaused_ = false;
    static constexpr double shortestPause = 0.5, longestPause = 15;
    double pause_ = shortestPause;  ///< seconds to the next transfer; grows while no server is reached
};

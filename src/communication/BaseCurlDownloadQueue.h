#pragma once

#include "communication/BaseCurlHttpRequest.h"
#include "core/formats/BaseDocument.h"

/// Downloads files one after the other while the connection allows it, and remembers what is left to do.
///
/// Changes are posted as "DOWNLOAD_STATE_DID_CHANGE", "DOWNLOAD_PROGRESS_DID_CHANGE" and, for a file that is complete,
/// "DOWNLOAD_COMPLETE". Belongs to the main thread; any other may ask what is in it.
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
    void connectivityChanged(NotificationMessage& message);

    const Retained<BaseTypedArray<RequestedItem>> items_ = makeRetained<BaseTypedArray<RequestedItem>>();
    const Retained<BaseCurlHttpRequest> request_ = makeRetained<BaseCurlHttpRequest>();
    /// Its transfer was ended for a change of the connection, not by the user: it is to go on.
    Retained<RequestedItem> interrupted_;
    bool isPaused_ = false;
};

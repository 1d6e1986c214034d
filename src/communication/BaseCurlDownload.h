#pragma once

#include <atomic>

#include "communication/RequestedItem.h"
#include "core/notifications/NotificationMessage.h"
#include "core/threads/BaseThread.h"

/// Hears of a download on the main thread.
class BaseCurlHttpRequestDelegate {
public:
    virtual void requestProgress(RequestedItem* item, int64_t bytesCompleted, int64_t bytesTotal) = 0;
    virtual void requestStateChanged(RequestedItem* item) = 0;
    virtual void requestFinished(RequestedItem* item, RequestError error) = 0;

protected:
    virtual ~BaseCurlHttpRequestDelegate() = default;
};

/// Downloads the items of the download queue on a thread of its own, one at a time, and tells its delegate.
///
/// Belongs to the main thread.
class BaseCurlDownload final : public Object<"BaseCurlDownload">, public BaseThread {
public:
    /// Seconds for which nothing may come before a download is given up; 0 for no limit. Set it before.
    int32_t longestSilence = 0;

    /// Does nothing unless idle.
    void startDownload(RequestedItem* item);
    void pauseDownload() { changeState(RequestStateRunning, RequestStatePaused); }
    void resumeDownload() { changeState(RequestStatePaused, RequestStateRunning); }
    /// With its part the download goes without a trace. Whoever asks for that deletes the part too: the transfer does
    /// it only if it is still running.
    void cancelDownload(bool deletesPart = false);
    void signalStop() override;

    /// Also false while a cancelled download is still on its way to the end.
    bool isIdle() const;
    /// Null ends the reports. The delegate must outlive the download or take itself out.
    void setDelegate(BaseCurlHttpRequestDelegate* delegate);

private:
    void threadMethod() override;
    RequestError transfer();

    bool changeState(RequestState from, RequestState to);
    void announceState(RequestState before, RequestState now);
    void tellDelegate(BaseString* name, BaseDictionary* data);
    void passToDelegate(NotificationMessage& message);

    std::atomic<RequestState> state_ = RequestStateIdle;
    std::atomic<BaseCurlHttpRequestDelegate*> delegate_ = nullptr;
    Retained<RequestedItem> item_;  ///< the latest
    std::atomic<bool> deletesPart_ = false;
};

#pragma once

#include <atomic>

#include "communication/HttpTransfer.h"
#include "communication/RequestedItem.h"
#include "core/notifications/NotificationMessage.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"
#include "core/values/BaseMutableBuffer.h"

namespace notification {
/// On the main thread. The sender is the request.
inline constexpr BaseString* transferStarted = "DOWNLOAD_STARTED_NOTIFICATION"_S;
/// Likewise, however it ended.
inline constexpr BaseString* transferFinished = "DOWNLOAD_FINISHED_NOTIFICATION"_S;
}  // namespace notification

/// Hears of a download on the main thread.
class BaseCurlHttpRequestDelegate {
public:
    virtual void requestProgress(RequestedItem* item, int64_t bytesCompleted, int64_t bytesTotal) = 0;
    virtual void requestStateChanged(RequestedItem* item) = 0;
    virtual void requestFinished(RequestedItem* item, RequestError error) = 0;

protected:
    virtual ~BaseCurlHttpRequestDelegate() = default;
};

/// Transfers over HTTP and HTTPS, one at a time: on the caller's thread, or for the download queue on its own.
///
/// A server that answers 502 or 504 is asked again, up to three times. While a transfer runs, a second one is refused.
class BaseCurlHttpRequest final : public Object<"BaseCurlHttpRequest">, public BaseThread {
public:
    BaseCurlHttpRequest();

    /// Seconds for a whole transfer; 0 for no limit.
    void setTimeout(double seconds) { transfer_.timeout = seconds; }
    /// Seconds for which nothing may come before a transfer is given up; 0 for no limit. Set it before.
    void setLongestSilence(int32_t seconds) { transfer_.longestSilence = seconds; }
    /// A transfer is given up once the test holds, which its thread asks at least every second. Set it before.
    void abortWhen(std::function<bool()> test);
    /// Sent with every transfer of this object, by name.
    BaseDictionary* headers() const { return transfer_.headers; }

    /// The body of the answer, or null when there is none with a status of 200 to 299, and for one above 64 MB.
    BaseMutableBuffer* sendGetRequest(BaseString* url);
    BaseMutableBuffer* postDataWithContentType(BaseString* url, BaseBuffer* body, BaseString* contentType);
    /// Goes on where an earlier try ended, if the server still has that edition. True when the whole file is there,
    /// with the checksum if one is given. A file with another checksum is deleted; what a broken transfer leaves stays
    /// for the next try, beside it the name of its edition, also when a captive portal answers with its own page.
    bool downloadToFile(BaseString* url, BaseString* path, BaseString* checksum = nullptr);

    /// Of the answer to the latest transfer, once that has ended; 0 when none came.
    int32_t httpStatus() const { return transfer_.status(); }

    /// Downloads on a thread of its own, and tells the delegate.
    void startDownload(RequestedItem* item);
    // Of a download on the own thread alone.
    void pauseDownload() {
        if (item_) changeState(RequestStateRunning, RequestStatePaused);
    }
    void resumeDownload() {
        if (item_) changeState(RequestStatePaused, RequestStateRunning);
    }
    /// With its part the download goes without a trace. Whoever asks for that deletes the part too: the transfer does
    /// it only if it is still running.
    void cancelDownload(bool deletesPart = false);
    void signalStop() override;

    /// Also false while a cancelled download is still on its way to the end.
    bool isIdle() const;
    /// Null ends the reports. The delegate must outlive the request or take itself out.
    void setDelegate(BaseCurlHttpRequestDelegate* delegate);

private:
    void threadMethod() override;
    /// False, with nothing changed, while another transfer runs.
    bool begin();
    /// Does the work in the state `RequestStateRunning`. Only `begin` makes it possible.
    template <class Work>
    RequestError run(Work work);

    bool changeState(RequestState from, RequestState to);
    void announceState(RequestState before, RequestState now);
    void tellDelegate(BaseString* name, BaseDictionary* data);
    void passToDelegate(NotificationMessage& message);

    HttpTransfer transfer_;
    std::atomic<RequestState> state_ = RequestStateIdle;
    std::atomic<BaseCurlHttpRequestDelegate*> delegate_ = nullptr;
    Retained<RequestedItem> item_;  ///< of a download on the own thread
    std::atomic<bool> deletesPart_ = false;
};

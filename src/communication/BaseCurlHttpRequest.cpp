/*
 * Sends one HTTP request at a time and blocks the calling thread until the answer is there. Each
 * kind of request first takes a turn, which claims the busy flag and announces the start, and
 * whose destructor releases the flag and announces the end on every way out. A call that gets no
 * turn returns null or false at once. Failed answers are only logged, cut to a length fit for the
 * log.
 */
#include "communication/BaseCurlHttpRequest.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/logExceptions.h"

namespace {

/// The beginning of a body, which may be long.
std::string_view loggedText(BaseBuffer* body) {
    constexpr std::size_t mostBytes = 10'000;
    return body ? body->view().substr(0, mostBytes) : "";
}

}  // namespace

/// The time from the start of a transfer to its end, which both are announced.
class BaseCurlHttpRequest::Turn {
public:
    // The exchange reads and sets the flag in one step, so of two threads only one finds it free.
    // The other keeps a null request, and its destructor leaves the winner's flag alone.
    explicit Turn(BaseCurlHttpRequest* request) : request_(request->isBusy_.exchange(true) ? nullptr : request) {
        if (request_) NotificationCenter::notifyOnMainThread(notification::transferStarted, nullptr, request_);
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;
    ~Turn() {
        if (!request_) return;
        // Released before the announcement, so a failure to post can't leave the object busy.
        request_->isBusy_ = false;
        runLoggingExceptions("The end of a request", [this] {
            NotificationCenter::notifyOnMainThread(notification::transferFinished, nullptr, request_);
        });
    }
    /// False while another transfer runs.
    bool hasBegun() const { return request_ != nullptr; }

private:
    BaseCurlHttpRequest* const request_;
};

BaseMutableBuffer* BaseCurlHttpRequest::sendGetRequest(BaseString* url) {
    const Turn turn(this);
    if (!turn.hasBegun()) return nullptr;
    Retained<BaseMutableBuffer> answer;
    // The local reference ends with this method; the autorelease keeps the buffer alive for the
    // caller.
    if (transfer_.ask({url}, answer) == RequestErrorNone) return retainAutorelease(answer.get());
    logError("HTTP request error %d for '%s': %S", httpStatus(), url, loggedText(answer));
    return nullptr;
}

BaseMutableBuffer* BaseCurlHttpRequest::postDataWithContentType(BaseString* url, BaseBuffer* body,
                                                                BaseString* contentType) {
    const Turn turn(this);
    if (!turn.hasBegun()) return nullptr;
    headers()->setObjectForKey(contentType, "Content-Type"_S);
    logDebug("Send Request %S and %s", url, loggedText(body));
    // A request without a body goes out as a GET, so a null body becomes an empty buffer.
    BaseBuffer* data = body ? body : BaseBuffer::bufferWithBytes("", 0);
    Retained<BaseMutableBuffer> answer;
    const RequestError error = transfer_.ask({url, data}, answer);
    if (error == RequestErrorNone) return retainAutorelease(answer.get());
    logWarning("An error occured (%u)\nQuery %S\nresult %S\n", static_cast<uint32_t>(error), loggedText(body),
               loggedText(answer));
    return nullptr;
}

bool BaseCurlHttpRequest::downloadToFile(BaseString* url, BaseString* path, BaseString* checksum) {
    // Tested before the turn, so that nothing is announced.
    if (!path) return false;
    const Turn turn(this);
    return turn.hasBegun() && transfer_.download({url}, path, checksum) == RequestErrorNone;
}

#include "communication/BaseCurlHttpRequest.h"

#include "communication/DownloadedFile.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/threads/logExceptions.h"

namespace {

const RemoteClass<RequestedItem> remote{{"BaseDictionary* getInformation()", &RequestedItem::getInformation}};

RequestState endState(RequestError error) {
    if (error == RequestErrorNone) return RequestStateFinished;
    return error == RequestErrorAborted ? RequestStateCancelled : RequestStateFailed;
}

/// The beginning of a body, which may be long.
std::string_view loggedText(BaseBuffer* body) {
    constexpr std::size_t mostBytes = 10'000;
    return body ? body->view().substr(0, mostBytes) : "";
}

}  // namespace

BaseCurlHttpRequest::BaseCurlHttpRequest() {
    transfer_.abortTest = [this] { return state_ == RequestStateCancelled; };
}

void BaseCurlHttpRequest::abortWhen(std::function<bool()> test) {
    transfer_.abortTest = [this, test = std::move(test)] { return state_ == RequestStateCancelled || test(); };
}

template <class Work>
RequestError BaseCurlHttpRequest::run(Work work) {
    RequestError error = RequestErrorAborted;
    // However this ends, the request is free again.
    struct End {
        BaseCurlHttpRequest& request;
        RequestError& error;
        ~End() {
            const RequestState state = endState(error);
            runLoggingExceptions("The end of a request", [&] {
                if (request.deletesPart_.exchange(false)) DownloadedFile::deletePart(request.item_->localPath);
            });
            const RequestState before = request.state_.exchange(state);
            if (before == state) return;
            runLoggingExceptions("The end of a request", [&] { request.announceState(before, state); });
        }
    } end{*this, error};

    if (!changeState(RequestStateStarting, RequestStateRunning)) return error;  // cancelled before it began
    return error = work();
}

BaseMutableBuffer* BaseCurlHttpRequest::sendGetRequest(BaseString* url) {
    if (!begin()) return nullptr;
    item_ = nullptr;
    Retained<BaseMutableBuffer> answer;
    const RequestError error = run([&] { return transfer_.ask({url}, answer); });
    if (error == RequestErrorNone) return retainAutorelease(answer.get());
    logError("HTTP request error %d for '%s': %S", httpStatus(), url, loggedText(answer));
    return nullptr;
}

BaseMutableBuffer* BaseCurlHttpRequest::postDataWithContentType(BaseString* url, BaseBuffer* body,
                                                                BaseString* contentType) {
    if (!begin()) return nullptr;
    item_ = nullptr;
    headers()->setObjectForKey(contentType, "Content-Type"_S);
    logDebug("Send Request %S and %s", url, loggedText(body));
    BaseBuffer* data = body ? body : BaseBuffer::bufferWithBytes("", 0);
    Retained<BaseMutableBuffer> answer;
    const RequestError error = run([&] { return transfer_.ask({url, data}, answer); });
    if (error == RequestErrorNone) return retainAutorelease(answer.get());
    logWarning("An error occured (%u)\nQuery %S\nresult %S\n", static_cast<uint32_t>(error), loggedText(body),
               loggedText(answer));
    return nullptr;
}

bool BaseCurlHttpRequest::downloadToFile(BaseString* url, BaseString* path, BaseString* checksum) {
    if (!path || !begin()) return false;
    item_ = nullptr;
    return run([&] { return transfer_.download({url}, path, checksum); }) == RequestErrorNone;
}

void BaseCurlHttpRequest::startDownload(RequestedItem* item) {
    if (!item || !isIdle()) return;
    if (isStarted()) stopThread();  // of the last download, which has ended
    item_ = item;
    if (!begin()) return;
    if (item->body) headers()->setObjectForKey(item->contentType, "Content-Type"_S);
    startThread();
}

void BaseCurlHttpRequest::threadMethod() {
    BaseAutoreleaseInstance pool;
    transfer_.tellProgress = [this](int64_t bytesCompleted, int64_t bytesTotal) {
        tellDelegate("REQUEST_PROGRESS_DID_CHANGE"_S,
                     Dict("BYTES_COMPLETED"_S, bytesCompleted, "BYTES_TOTAL"_S, bytesTotal));
    };
    const auto download = [this] {
        return transfer_.download({item_->url, item_->body}, item_->localPath, item_->checksum);
    };
    RequestError error = RequestErrorAborted;
    runLoggingExceptions("A download", [&] { error = run(download); });
    transfer_.tellProgress = nullptr;
    tellDelegate("REQUEST_COMPLETE"_S, Dict("REQUEST_ERROR"_S, error));
}

// States

namespace {

bool isBusy(RequestState state) { return state > RequestStateIdle && state < RequestStateCancelled; }

}  // namespace

bool BaseCurlHttpRequest::isIdle() const { return !isBusy(state_) && (!isStarted() || isFinished()); }

bool BaseCurlHttpRequest::begin() {
    if (!isIdle()) return false;
    RequestState before = state_;
    while (!isBusy(before)) {
        if (!state_.compare_exchange_weak(before, RequestStateStarting)) continue;
        deletesPart_ = false;
        announceState(before, RequestStateStarting);
        return true;
    }
    return false;
}

bool BaseCurlHttpRequest::changeState(RequestState from, RequestState to) {
    if (!state_.compare_exchange_strong(from, to)) return false;
    announceState(from, to);
    return true;
}

void BaseCurlHttpRequest::cancelDownload(bool deletesPart) {
    if (deletesPart) deletesPart_ = true;
    for (const RequestState busy : {RequestStateStarting, RequestStateRunning, RequestStatePaused})
        if (item_ && changeState(busy, RequestStateCancelled)) return;
}

void BaseCurlHttpRequest::signalStop() {
    cancelDownload();
    BaseThread::signalStop();
}

void BaseCurlHttpRequest::announceState(RequestState before, RequestState now) {
    BaseAutoreleaseInstance pool;
    const auto isGoing = [](RequestState state) {
        return state == RequestStateStarting || state == RequestStateRunning;
    };
    if (isGoing(now) != isGoing(before))
        NotificationCenter::notifyOnMainThread(
            isGoing(now) ? notification::transferStarted : notification::transferFinished, nullptr, this);
    tellDelegate("REQUEST_STATE_DID_CHANGE"_S, Dict("REQUEST_STATE"_S, now));
}

// The delegate hears on the main thread, after the transfer has gone on

void BaseCurlHttpRequest::setDelegate(BaseCurlHttpRequestDelegate* delegate) {
    const auto names = {"REQUEST_PROGRESS_DID_CHANGE"_S, "REQUEST_STATE_DID_CHANGE"_S, "REQUEST_COMPLETE"_S};
    for (BaseString* name : names) NotificationCenter::unsubscribe(this, name);
    delegate_ = delegate;
    if (!delegate) return;
    NotificationCenter::subscribeLambdaToNames(this, names,
                                               [this](NotificationMessage& message) { passToDelegate(message); });
}

void BaseCurlHttpRequest::tellDelegate(BaseString* name, BaseDictionary* data) {
    if (!delegate_) return;
    data->setObjectForKey(item_.get(), "QUEUE_ITEM"_S);
    NotificationCenter::notifyOnMainThread(name, data, this);
}

void BaseCurlHttpRequest::passToDelegate(NotificationMessage& message) {
    BaseCurlHttpRequestDelegate* delegate = delegate_;
    auto* item = message.data->objectForKey<RequestedItem>("QUEUE_ITEM"_S);
    if (!delegate || !item || message.sender() != this) return;
    if (objectsAreEqual(message.name, "REQUEST_PROGRESS_DID_CHANGE"_S)) {
        delegate->requestProgress(item, message.data->longLongForKey("BYTES_COMPLETED"_S),
                                  message.data->longLongForKey("BYTES_TOTAL"_S));
    } else if (objectsAreEqual(message.name, "REQUEST_STATE_DID_CHANGE"_S)) {
        const auto told = static_cast<RequestState>(message.data->intForKey("REQUEST_STATE"_S));
        // Whoever pauses or cancels does it on this thread, and so overtakes what the transfer told before.
        const RequestState now = state_;
        const bool isOvertaken = item == item_ && (now == RequestStatePaused || now == RequestStateCancelled);
        item->state = isOvertaken ? now : told;
        delegate->requestStateChanged(item);
    } else {
        const auto error = static_cast<RequestError>(message.data->intForKey("REQUEST_ERROR"_S));
        item->state = endState(error);
        delegate->requestFinished(item, error);
    }
}

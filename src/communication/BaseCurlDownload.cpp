/*
 * Runs one download at a time on its own thread and reports to a delegate on the main thread. An
 * atomic state is the link between the two: the main thread starts, pauses and cancels by changing
 * it, and the running transfer polls it to learn that it was cancelled. Reports don't reach the
 * delegate directly. They are posted as notifications with this object as the sender, and come
 * back on the main thread, where the item's own state is brought up to date before the delegate is
 * called.
 */
#include "communication/BaseCurlDownload.h"

#include "communication/DownloadedFile.h"
#include "communication/HttpTransfer.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/threads/logExceptions.h"

namespace {

const RemoteClass<RequestedItem> remote{{"BaseDictionary* getInformation()", &RequestedItem::getInformation}};

// Rests on the order of the enumerators: what lies strictly between idle and cancelled counts as
// busy, so a new state must be placed with this in mind.
bool isBusy(RequestState state) { return state > RequestStateIdle && state < RequestStateCancelled; }

RequestState endState(RequestError error) {
    if (error == RequestErrorNone) return RequestStateFinished;
    return error == RequestErrorAborted ? RequestStateCancelled : RequestStateFailed;
}

}  // namespace

void BaseCurlDownload::startDownload(RequestedItem* item) {
    if (!item || !isIdle()) return;
    if (isStarted()) stopThread();  // of the last download, which has ended
    item_ = item;
    deletesPart_ = false;
    // The state is set before the thread starts, because threadMethod() goes on only from the
    // starting state.
    announceState(state_.exchange(RequestStateStarting), RequestStateStarting);
    startThread();
}

void BaseCurlDownload::threadMethod() {
    BaseAutoreleaseInstance pool;
    // Keeps this value if a cancel came before the thread got here: the change to running then
    // fails and no transfer is made.
    RequestError error = RequestErrorAborted;
    runLoggingExceptions("A download", [&] {
        if (changeState(RequestStateStarting, RequestStateRunning)) error = transfer();
    });
    // However it has ended, the next one may begin.
    runLoggingExceptions("The end of a download", [&] {
        // Only now has the transfer returned, so it no longer writes to the file.
        if (deletesPart_) DownloadedFile::deletePart(item_->localPath);
    });
    // A cancelled transfer that ends as aborted finds its state already set, so it isn't announced
    // twice. If it finished just before the cancel, finished replaces cancelled and is announced.
    const RequestState state = endState(error), before = state_.exchange(state);
    if (before != state) runLoggingExceptions("The end of a download", [&] { announceState(before, state); });
    tellDelegate("REQUEST_COMPLETE"_S, Dict("REQUEST_ERROR"_S, error));
}

RequestError BaseCurlDownload::transfer() {
    HttpTransfer transfer;
    transfer.longestSilence = longestSilence;
    // Only a cancelled state ends the transfer here; a paused one goes on.
    transfer.abortTest = [this] { return state_ == RequestStateCancelled; };
    transfer.tellProgress = [this](int64_t bytesCompleted, int64_t bytesTotal) {
        tellDelegate("REQUEST_PROGRESS_DID_CHANGE"_S,
                     Dict("BYTES_COMPLETED"_S, bytesCompleted, "BYTES_TOTAL"_S, bytesTotal));
    };
    if (item_->body) transfer.headers->setObjectForKey(item_->contentType, "Content-Type"_S);
    return transfer.download({item_->url, item_->body}, item_->localPath, item_->checksum);
}

// States

bool BaseCurlDownload::isIdle() const { return !isBusy(state_) && (!isStarted() || isFinished()); }

bool BaseCurlDownload::changeState(RequestState from, RequestState to) {
    // The swap succeeds only if the state is still the expected one, so when two threads compete,
    // the loser changes and announces nothing.
    if (!state_.compare_exchange_strong(from, to)) return false;
    announceState(from, to);
    return true;
}

void BaseCurlDownload::cancelDownload(bool deletesPart) {
    if (deletesPart) deletesPart_ = true;
    // The order follows the thread's own step from starting to running, so a step between two
    // tries is still caught. An idle or ended download matches none and stays as it is.
    for (const RequestState busy : {RequestStateStarting, RequestStateRunning, RequestStatePaused})
        if (changeState(busy, RequestStateCancelled)) return;
}

void BaseCurlDownload::signalStop() {
    // The transfer looks at the state and not at the thread's stop signal, so it has to be
    // cancelled as well.
    cancelDownload();
    BaseThread::signalStop();
}

void BaseCurlDownload::announceState(RequestState before, RequestState now) {
    BaseAutoreleaseInstance pool;
    const auto isGoing = [](RequestState state) {
        return state == RequestStateStarting || state == RequestStateRunning;
    };
    // Posted only when activity begins or ends: starting to running posts nothing, running to
    // paused posts the finish, and paused to cancelled nothing more.
    if (isGoing(now) != isGoing(before))
        NotificationCenter::notifyOnMainThread(
            isGoing(now) ? notification::transferStarted : notification::transferFinished, nullptr, this);
    tellDelegate("REQUEST_STATE_DID_CHANGE"_S, Dict("REQUEST_STATE"_S, now));
}

// The delegate hears on the main thread, after the transfer has gone on

void BaseCurlDownload::setDelegate(BaseCurlHttpRequestDelegate* delegate) {
    const auto names = {"REQUEST_PROGRESS_DID_CHANGE"_S, "REQUEST_STATE_DID_CHANGE"_S, "REQUEST_COMPLETE"_S};
    // The old subscriptions go first, or a second call would deliver each report twice.
    for (BaseString* name : names) NotificationCenter::unsubscribe(this, name);
    delegate_ = delegate;
    if (!delegate) return;
    NotificationCenter::subscribeLambdaToNames(this, names,
                                               [this](NotificationMessage& message) { passToDelegate(message); });
}

void BaseCurlDownload::tellDelegate(BaseString* name, BaseDictionary* data) {
    if (!delegate_) return;
    // The report carries its item, since item_ may be the next one by the time it is heard.
    data->setObjectForKey(item_.get(), "QUEUE_ITEM"_S);
    NotificationCenter::notifyOnMainThread(name, data, this);
}

void BaseCurlDownload::passToDelegate(NotificationMessage& message) {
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
        // If the main thread pauses while a report of running is on its way, the item is set to
        // paused. The state speaks only of the latest item, so reports of an earlier one are taken
        // as told.
        const bool isOvertaken = item == item_ && (now == RequestStatePaused || now == RequestStateCancelled);
        item->state = isOvertaken ? now : told;
        delegate->requestStateChanged(item);
    } else {
        const auto error = static_cast<RequestError>(message.data->intForKey("REQUEST_ERROR"_S));
        item->state = endState(error);
        delegate->requestFinished(item, error);
    }
}

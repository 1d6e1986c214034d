/*
 * Sends requests, reusing answers that were asked for early, and turns their outcome into waiting
 * times. Failures lengthen the pause of a single task or, in an outage, put off the queued
 * requests as well; an answer resets this through the task queue. Refusals are counted apart from
 * both, with a pause of their own. The caller judges each answer and must report it with the
 * matching note or retry method.
 */
#include "vectordata/tileclient/ServerContact.h"

#include <algorithm>

#include "communication/BaseCurlHttpRequest.h"
#include "platform/clock.h"
#include "vectordata/tileclient/ServerTaskQueue.h"

ServerAnswer ServerContact::send(BaseString* url, BaseString* body, int32_t longestSilence,
                                 const std::function<bool()>& isNeeded) {
    // In seconds, so half an hour for the whole transfer, whereas longestSilence limits the wait
    // without data.
    constexpr double longestTransfer = 1800;
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(longestTransfer);
    request->setLongestSilence(longestSilence);
    request->abortWhen([&] { return !isNeeded(); });
    BaseBuffer* answer = body
                             ? request->postDataWithContentType(
                                   url, BaseBuffer::bufferWithBytes(body->utf8(), body->length()), "application/json"_S)
                             : request->sendGetRequest(url);
    return {answer, request->httpStatus()};
}

BaseBuffer* ServerContact::ask(BaseString* url, BaseString* body, ServerTask& task,
                               const std::function<bool()>& isNeeded) {
    // Cleared before each tile and set again only by noteTile, so after a failed tile no more are
    // asked for beside the next one.
    if (task.job == ServerTask::Job::kDownloadOneTile)
        hasLastTile_ = false;
    else
        earlyRequests_.cancel();
    std::optional<ServerAnswer> answer = earlyRequests_.take(url, task.owner, isNeeded);
    if (!answer) answer = send(url, body, longestSilence, isNeeded);
    task.httpStatus = answer->status;
    if (answer->status == 0) earlyRequests_.cancel();  // they are to wait as well, and then to be asked anew
    if (answer->body) receivedBytes_ += static_cast<int64_t>(answer->body->length());
    // The local answer gives up its hold on return; the autorelease keeps the body alive for the
    // caller.
    return BaseObject::retainAutorelease(answer->body.get());
}

void ServerContact::askEarly(BaseString* url, const ServerTask& task) {
    earlyRequests_.begin(url, task.owner, longestSilence);
}

double ServerContact::longerPause(double pause) const {
    // With a firstPause of 5 this gives 5, 10, 20, 40, 80, and then 120 for each further failure.
    return std::min(pause == 0 ? firstPause : 2 * pause, longestPause);
}

bool ServerContact::noteAnswer() {
    lastAnswer_ = platform::monotonicSeconds();
    // Must be read before the next call, which sets the pause to 0.
    const bool wasOutage = outagePause_ > 0;
    noteAnswerToOthers();
    return wasOutage;
}

void ServerContact::noteAnswerToOthers() {
    // Without an outage the queue is left alone, so tasks that failed for reasons of their own
    // keep their pauses.
    if (std::exchange(outagePause_, 0) > 0) tasks_.endPauses(ServerTaskQueue::OnceForEach);
}

bool ServerContact::hasAnsweredLately() const {
    constexpr double lately = 60;
    return outagePause_ == 0 && platform::monotonicSeconds() - lastAnswer_ < lately;
}

void ServerContact::retryLater(ServerTask& task) const { task.retryDelay = longerPause(task.retryDelay); }

void ServerContact::retryWhenInReach(ServerTask& task) {
    outagePause_ = longerPause(outagePause_);
    // A first failure gives 5 seconds to both the outage and the task, and holds other requests
    // back for 2.5. If a fresh task fails next, the outage is at 10, which overrides that task's
    // own 5, and others wait 5.
    task.retryDelay = std::max(longerPause(task.retryDelay), outagePause_);
    tasks_.putOffRequests(outagePause_ / 2);  // another is tried first, in case that this one alone gets no answer
}

void ServerContact::endPauses() {
    outagePause_ = 0;
    tasks_.endPauses(ServerTaskQueue::Always);
}

double ServerContact::noteRefusal() {
    // The first refusal leaves the pause at 0, the second makes it 5 and the third 10, until
    // noteBatch resets the count.
    if (refusals_.count++ > 0) refusals_.pause = longerPause(refusals_.pause);
    refusals_.resumeTime = platform::monotonicSeconds() + refusals_.pause;
    return refusals_.pause;
}

double ServerContact::secondsUntilBatch() const { return refusals_.resumeTime - platform::monotonicSeconds(); }

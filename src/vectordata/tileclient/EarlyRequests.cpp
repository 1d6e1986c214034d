/*
 * Runs requests ahead of their turn, each on a `Line` that is taken from the free ones and goes
 * back to them. `begin` lists a request with its future; `take` waits for that future, frees the
 * line and hands over the answer. A request that was cancelled or has lost its owner stays listed
 * until its future is ready, and then `forgetEnded` takes its line back.
 */
#include "vectordata/tileclient/EarlyRequests.h"

#include <algorithm>
#include <utility>

#include "core/threads/BaseThread.h"
#include "vectordata/tileclient/ServerContact.h"

/// A thread for one request at a time. It ends by itself once nobody holds it.
class EarlyRequests::Line final : public Object<"EarlyRequests::Line">, public BaseThread {
public:
    Line() { startThread(); }

private:
    void threadMethod() override { serveCalls(); }
};

namespace {

bool isReady(const std::future<ServerAnswer>& answer, std::chrono::milliseconds wait = {}) {
    return answer.wait_for(wait) == std::future_status::ready;
}

bool areSame(const std::weak_ptr<TaskContext>& a, const std::weak_ptr<TaskContext>& b) {
    // Compares what the pointers share, not what they point to, so it still works when the owners
    // have expired.
    return !a.owner_before(b) && !b.owner_before(a);
}

}  // namespace

EarlyRequests::EarlyRequests() = default;
// Only sets the flags and doesn't wait: the work holds copies of all that it uses.
EarlyRequests::~EarlyRequests() { cancel(); }

void EarlyRequests::forgetEnded() {
    std::erase_if(requests_, [this](Request& request) {
        if (!request.isUseless() || !isReady(request.answer)) return false;
        freeLines_.push_back(std::move(request.line));
        return true;
    });
}

bool EarlyRequests::isFullBeside(BaseString* url) {
    constexpr int most = 4;
    forgetEnded();
    // Four others make it full, whether or not the address itself is listed.
    return std::ranges::count_if(requests_, [=](const Request& other) { return !other.url->isEqual(url); }) >= most;
}

void EarlyRequests::begin(BaseString* url, const std::weak_ptr<TaskContext>& owner, int32_t longestSilence) {
    // A useless request for the same address doesn't count, so a new one can begin while that one
    // is still ending.
    const auto isSame = [&](const Request& request) { return !request.isUseless() && request.url->isEqual(url); };
    if (std::ranges::any_of(requests_, isSame)) return;

    isInUse_ = true;
    const auto isCancelled = std::make_shared<std::atomic<bool>>();
    const auto ask = [=, url = Retained(url)] {
        return ServerContact::send(url, nullptr, longestSilence, [=] { return !*isCancelled && !owner.expired(); });
    };
    const auto work = std::make_shared<std::packaged_task<ServerAnswer()>>(ask);
    if (freeLines_.empty()) freeLines_.push_back(makeRetained<Line>());
    requests_.push_back({url, owner, isCancelled, work->get_future(), freeLines_.back()});
    // The request holds the line by now; a line that nobody holds would end.
    freeLines_.pop_back();
    requests_.back().line->runOnThread([work] { (*work)(); });
}

std::optional<ServerAnswer> EarlyRequests::take(BaseString* url, const std::weak_ptr<TaskContext>& owner,
                                                const std::function<bool()>& isNeeded) {
    const auto request = std::ranges::find_if(requests_, [&](const Request& candidate) {
        return !candidate.isUseless() && candidate.url->isEqual(url) && areSame(candidate.owner, owner);
    });
    if (request == requests_.end()) return std::nullopt;
    // An empty answer means that it's no longer needed, while `nullopt` invites the caller to ask
    // anew. The request stays listed.
    if (!waitFor(*request, isNeeded)) return ServerAnswer{};
    Request ended = std::move(*request);
    requests_.erase(request);
    freeLines_.push_back(std::move(ended.line));
    const ServerAnswer answer = ended.answer.get();
    if (answer.body) return answer;
    // The others are waited for, useless ones included, so that the caller's repetition runs
    // alone. Their answers stay in their futures for their own `take`.
    for (const Request& other : requests_)
        if (!waitFor(other, isNeeded)) return ServerAnswer{};
    return std::nullopt;
}

bool EarlyRequests::waitFor(const Request& request, const std::function<bool()>& isNeeded) {
    constexpr std::chrono::milliseconds timeBetweenLooks{50};
    while (!isReady(request.answer, timeBetweenLooks))
        if (!isNeeded()) return false;
    return true;
}

void EarlyRequests::cancel() {
    for (const Request& request : requests_) *request.isCancelled = true;
}

void EarlyRequests::cancel(BaseString* url) {
    for (const Request& request : requests_)
        if (request.url->isEqual(url)) *request.isCancelled = true;
}

void EarlyRequests::endIdleThreads() {
    forgetEnded();
    // The first call after a request only resets the flag; a second one without a request between
    // them lets the free lines go.
    if (!std::exchange(isInUse_, false)) freeLines_.clear();
}

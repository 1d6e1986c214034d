#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <vector>

#include "core/text/BaseString.h"
#include "core/values/BaseBuffer.h"

struct TaskContext;

/// What a server has answered.
struct ServerAnswer {
    Retained<BaseBuffer> body;  ///< null without an answer, and for one that tells of an error
    int32_t status = 0;         ///< 0 without an answer
};

/// Asks for a source's next tiles while its thread still waits for the one before, so that the time of a round trip
/// passes for all of them at once. What arrives waits here until its turn comes.
///
/// For the source's thread alone. Each request has a thread of its own, which keeps its connection for the next one.
class EarlyRequests {
public:
    EarlyRequests();
    ~EarlyRequests();

    /// Whether there are as many as the server should serve beside the one for that address.
    bool isFullBeside(BaseString* url);
    /// Has no effect for an address that is asked already. The request ends early once its owner is gone.
    void begin(BaseString* url, const std::weak_ptr<TaskContext>& owner, int32_t longestSilence);
    /// Waits for the answer, as long as it is needed. Nothing if the address wasn't asked for this owner, or in vain:
    /// some servers refuse several requests at a time. No other is under way then, so it can be asked anew, and alone.
    std::optional<ServerAnswer> take(BaseString* url, const std::weak_ptr<TaskContext>& owner,
                                     const std::function<bool()>& isNeeded);
    /// Gives up what is under way, and forgets what has arrived.
    void cancel();
    void cancel(BaseString* url);
    /// Ends the threads if there was no request since the last call.
    void endIdleThreads();

private:
    class Line;
    struct Request {
        Retained<BaseString> url;
        std::weak_ptr<TaskContext> owner;
        std::shared_ptr<std::atomic<bool>> isCancelled;
        std::future<ServerAnswer> answer;
        Retained<Line> line;

        bool isUseless() const { return *isCancelled || owner.expired(); }
    };
    /// Those that are useless count until they have ended: the server is still busy with them.
    void forgetEnded();
    static bool waitFor(const Request& request, const std::function<bool()>& isNeeded);

    std::vector<Request> requests_;
    std::vector<Retained<Line>> freeLines_;
    bool isInUse_ = false;
};

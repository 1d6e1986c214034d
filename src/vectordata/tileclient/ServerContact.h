#pragma once

#include <atomic>
#include <functional>
#include <limits>

#include "vectordata/tileclient/EarlyRequests.h"

struct ServerTask;
class ServerTaskQueue;

/// A source's way to its server: sends its requests, and knows whether that answers and when to ask again.
///
/// A request that fails is repeated after ever longer pauses. While the server is out of reach, all other requests wait
/// as well, but for those that are new, and the first answer ends all pauses. For the source's thread alone.
class ServerContact {
public:
    explicit ServerContact(ServerTaskQueue& tasks) : tasks_(tasks) {}

    // In seconds; may be changed before the first request.
    double firstPause = 5;  ///< each further one is twice as long
    static constexpr double longestPause = 120;
    int32_t longestSilence = 20;  ///< before a request is given up, however slow it is otherwise

    /// Null without an answer. The task learns the status. A request ends early once nobody needs the answer. One that
    /// isn't for a tile goes alone.
    BaseBuffer* ask(BaseString* url, BaseString* body, ServerTask& task, const std::function<bool()>& isNeeded);
    /// For any thread. The silence is in seconds.
    static ServerAnswer send(BaseString* url, BaseString* body, int32_t longestSilence,
                             const std::function<bool()>& isNeeded);
    int64_t receivedBytes() const { return receivedBytes_; }  ///< for any thread

    // Tiles are asked for one at a time until one arrives, and then several at once until one fails.

    /// While the tile at that address is asked for, or about to be.
    bool mayAskMoreBeside(BaseString* url) { return hasLastTile_ && !earlyRequests_.isFullBeside(url); }
    /// Call it now and then: ends the threads for several requests if there was none since the last call.
    void endIdleThreads() { earlyRequests_.endIdleThreads(); }
    /// For a tile whose task comes soon: `ask` then has the answer, or waits for the rest of it.
    void askEarly(BaseString* url, const ServerTask& task);
    /// The tile is no longer needed, or has been had in another way.
    void dropEarlyAnswer(BaseString* url) { earlyRequests_.cancel(url); }
    /// Call after each tile that is as it should be.
    void noteTile() { hasLastTile_ = true; }

    /// Call after each answer that is proven to be the server's. True for the first one after an outage.
    bool noteAnswer();
    void noteAnswerToOthers();
    /// What is deleted while this is false may not be had again.
    bool hasAnsweredLately() const;

    /// The task has failed, which says nothing of others.
    void retryLater(ServerTask& task) const;
    /// The task got no answer, or one from a captive portal.
    void retryWhenInReach(ServerTask& task);
    /// There may be a network again.
    void endPauses();

    /// The server wants a client to load the metadata anew before it asks on. Returns the seconds to wait before that:
    /// none for the first time since a batch has succeeded.
    double noteRefusal();
    void noteBatch() { refusals_ = {}; }
    double secondsUntilBatch() const;  ///< negative when there may be one

private:
    double longerPause(double pause) const;

    ServerTaskQueue& tasks_;
    EarlyRequests earlyRequests_;
    bool hasLastTile_ = false;
    std::atomic<int64_t> receivedBytes_ = 0;
    double lastAnswer_ = -std::numeric_limits<double>::infinity();
    double outagePause_ = 0;  ///< 0 while the server is in reach
    struct {
        uint32_t count = 0;
        double pause = 0, resumeTime = 0;
    } refusals_;
};

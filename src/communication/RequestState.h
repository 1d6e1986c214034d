#pragma once

#include <cstdint>

enum RequestState : int32_t {
    RequestStateIdle = 0,
    RequestStateStarting = 1,  ///< handed to a thread
    RequestStateRunning = 2,
    RequestStatePaused = 3,  ///< marked so; the transfer itself goes on
    RequestStateCancelled = 4,
    RequestStateFinished = 5,
    RequestStateFailed = 6,
    RequestStateWaiting = 7,  ///< of an item in the download queue: for a free request
};

enum RequestError : int32_t {
    RequestErrorNone = 0,
    RequestErrorConnection = 1,  ///< the server was not reached, or somebody else has answered in its place
    RequestErrorAborted = 3,
    RequestErrorRange = 4,     ///< the server won't go on where the file ends
    RequestErrorChecksum = 5,  ///< the file isn't the one that was expected, and is deleted
    RequestErrorNoOutput = 6,  ///< the file can't be opened or takes no more
    RequestErrorTransfer = 7,
    RequestErrorHTTPStatus = 8,  ///< the server answered with something else than 200 to 299
};

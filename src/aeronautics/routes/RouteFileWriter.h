#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "core/text/BaseString.h"
#include "core/values/BaseBuffer.h"

/// Writes saved routes to the disk, and knows which are not written yet.
///
/// The disk writer's thread does the work; only `finish` waits for it. A write that fails, because the disk is full or
/// missing, is repeated until it succeeds: after a second at first, later every 15 s. Any thread may call.
class RouteFileWriter final : public Object<"RouteFileWriter"> {
public:
    static RouteFileWriter* shared();

    /// Replaces what still waits for that file. `written` is called on the writer's thread when the file is on the
    /// disk.
    void write(BaseString* path, BaseBuffer* text, std::function<void()> written);
    void remove(BaseString* path) { write(path, nullptr, {}); }
    /// Removes a file as soon as its successor is there.
    void removeAfter(BaseString* path, BaseString* successor);
    /// Tries all waiting writes now, and returns when that is done.
    void finish();

    /// Whether a text for the file is not on the disk yet.
    bool isWaiting(BaseString* path);
    /// What the file holds, or will hold. Null if there is none.
    BaseBuffer* contents(BaseString* path);
    /// The path itself or, until that file is written, the path of the file that it replaces.
    BaseString* presentPath(BaseString* path);

private:
    struct Change {
        Retained<BaseBuffer> text;  ///< null removes the file
        std::function<void()> written;
        std::string predecessor;  ///< the path of a file that goes when this one is there, or empty
    };

    void makeChangesSoon();
    // On the writer's thread. False when the disk refuses a change
    void makeChanges();
    bool makeChange(const std::string& path);

    std::mutex mutex_;                                    ///< of all below
    std::map<std::string, Change, std::less<>> changes_;  ///< by the path of the file
    double pause_ = 0;                                    ///< seconds until a refused change is tried again
};

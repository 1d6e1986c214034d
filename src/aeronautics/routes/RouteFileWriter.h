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

    /// For a text that may replace no other program's.
    struct Condition {
        /// What the file holds as far as its owner knows; null to replace anything.
        Retained<BaseBuffer> known;
        /// Called on the writer's thread when the file holds something else. The new text then waits until the next
        /// call of `write` for that file decides.
        std::function<void()> refused;
    };

    /// Replaces what still waits for that file. `written` is called on the writer's thread when the file is on the
    /// disk.
    void write(BaseString* path, BaseBuffer* text, std::function<void()> written = {}, Condition condition = {});
    void remove(BaseString* path) { write(path, nullptr); }
    /// Removes a file as soon as its successor is there, and after a last call on the writer's thread.
    void removeAfter(BaseString* path, BaseString* successor, std::function<void()> removing);
    /// Tries all waiting writes now, and returns when that is done.
    void finish();

    /// Whether a text for the file is not on the disk yet.
    bool isWaiting(BaseString* path);
    /// What another program has written, where the text that waits may not replace it; else null.
    BaseBuffer* foreignText(BaseString* path);
    /// What the file holds, or will hold. Null if there is none.
    BaseBuffer* contents(BaseString* path);
    /// The path itself or, until that file is written, the path of the file that it replaces.
    BaseString* presentPath(BaseString* path);

private:
    struct Change {
        Retained<BaseBuffer> text;  ///< null removes the file
        std::function<void()> written;
        Condition condition;
        Retained<BaseBuffer> foreignText;  ///< that the condition protects; null while it hasn't refused this change
        std::string predecessor;           ///< the path of a file that goes when this one is there, or empty
        std::function<void()> removing;    ///< called before this file or its predecessor goes
    };

    void makeChangesSoon();
    // On the writer's thread. False when the disk refuses a change
    void makeChanges();
    bool makeChange(const std::string& path);
    /// Whether the file holds another program's text, which stays.
    bool isRefused(const std::string& path, const Change& change);
    /// To be called under the lock.
    void replaceByRemoval(Change& change, std::function<void()> removing);

    std::mutex mutex_;                                    ///< of all below
    std::map<std::string, Change, std::less<>> changes_;  ///< by the path of the file
    double pause_ = 0;                                    ///< seconds until a refused change is tried again
};

/*
 * Keeps the newest pending change for each path in one map and carries the changes out on the disk
 * writer's thread. `write` and `removeAfter` enter a change and queue a pass; `makeChanges` then
 * hands each path to `makeChange`, which erases an entry once it is done and goes on to the file
 * that it replaces. Entries are erased nowhere else, so one found there is still present after the
 * mutex was released. The mutex guards the map and the pause, and is free during disk work and
 * callbacks.
 */
#include "aeronautics/routes/RouteFileWriter.h"

#include <algorithm>
#include <vector>

#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/io/isMissing.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/Format.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseMutableBuffer.h"
#include "platform/file_lock.h"

namespace {

constexpr double shortestPause = 1, longestPause = 15;  // seconds; a disk may have room for a moment only

// Compares the bytes. Null equals nothing, not even another null, so a missing file counts as
// different.
bool areSame(BaseBuffer* a, BaseBuffer* b) { return a && b && a->view() == b->view(); }

bool replaceFile(BaseString* path, BaseBuffer* text) {
    // Reading costs far less than waiting for the disk, and many a recomputation changes nothing.
    return areSame(BaseFile::contentsAtPath(path), text) || BaseFile::writeBufferToPath(path, text);
}

bool removeFile(BaseString* path) { return isMissing(path) || BaseFile::deleteFile(path); }

/// Held by the program that writes a route, in whatever folder that is.
BaseString* writersLock() { return formatted("%S%P", BaseFile::temporaryDirectory(), "routes.lock"); }

}  // namespace

RouteFileWriter* RouteFileWriter::shared() { return sharedInstance<RouteFileWriter>(); }

// What has to be done

void RouteFileWriter::write(BaseString* path, BaseBuffer* text, std::function<void()> written, Condition condition) {
    {
        const std::lock_guard lock(mutex_);
        for (auto& [_, other] : changes_)
            if (other.predecessor == path->view()) other.predecessor.clear();  // the name has a new owner
        // An entry that exists already keeps its `predecessor` and `removing`, so a renamed route
        // that is edited again before it is written still takes its old file away.
        const auto [found, isNew] = changes_.try_emplace(std::string(path->view()));
        // Example: the disk holds A, B waits with `known` A, and C comes with `known` B. C gets
        // `known` A, because B never reached the disk and a comparison with it would refuse C.
        Change& change = found->second;
        // The file doesn't hold yet what waits: what that may replace, this may replace too.
        if (!isNew && !change.foreignText && condition.known) condition.known = change.condition.known;
        change.text = text;
        change.written = std::move(written);
        change.condition = std::move(condition);
        // Lifts an earlier refusal; `makeChange` passes over a change as long as this is set.
        change.foreignText = nullptr;
        pause_ = shortestPause;
    }
    makeChangesSoon();
}

void RouteFileWriter::removeAfter(BaseString* path, BaseString* successor, std::function<void()> removing) {
    {
        const std::lock_guard lock(mutex_);
        // While the successor waits, the old file has to stay, so its removal is attached to the
        // successor's entry instead of being queued.
        if (const auto change = changes_.find(successor->view()); change != changes_.end()) {
            change->second.predecessor = path->view();
            change->second.removing = std::move(removing);
            return;
        }
        replaceByRemoval(changes_[std::string(path->view())], std::move(removing));
    }
    makeChangesSoon();
}

// Drops the text, the condition and `written`, but keeps the predecessor. If A is renamed to B and
// then to C before anything is written, B's entry becomes a removal that still leads on to A.
void RouteFileWriter::replaceByRemoval(Change& change, std::function<void()> removing) {
    Change removal;
    removal.predecessor = std::move(change.predecessor);
    removal.removing = std::move(removing);
    change = std::move(removal);
}

void RouteFileWriter::makeChangesSoon() {
    DiskWriter::write([this] { makeChanges(); });
}

void RouteFileWriter::finish() {
    makeChangesSoon();
    DiskWriter::finish();
}

// What is known meanwhile

bool RouteFileWriter::isWaiting(BaseString* path) {
    const std::lock_guard lock(mutex_);
    const auto change = changes_.find(orEmpty(path)->view());
    // A waiting removal has an entry without a text and gives false. A refused text still counts
    // as waiting.
    return change != changes_.end() && change->second.text;
}

BaseBuffer* RouteFileWriter::foreignText(BaseString* path) {
    const std::lock_guard lock(mutex_);
    const auto change = changes_.find(orEmpty(path)->view());
    return change != changes_.end() ? retainAutorelease(change->second.foreignText.get()) : nullptr;
}

BaseBuffer* RouteFileWriter::contents(BaseString* path) {
    {
        const std::lock_guard lock(mutex_);
        const auto change = changes_.find(orEmpty(path)->view());
        // For a waiting removal the text is null, and so is the result, even if the disk still
        // holds the file.
        if (change != changes_.end()) return retainAutorelease(change->second.text.get());
    }
    return BaseFile::contentsAtPath(path);
}

BaseString* RouteFileWriter::presentPath(BaseString* path) {
    const std::lock_guard lock(mutex_);
    std::string present(path->view());
    // Follows a chain of renames that wait: with C replacing B and B replacing A, the result for C
    // is A.
    for (auto change = changes_.find(present); change != changes_.end() && !change->second.predecessor.empty();
         change = changes_.find(present))
        present = change->second.predecessor;
    return str(present);
}

// Doing it

void RouteFileWriter::makeChanges() {
    std::vector<std::string> paths;
    {
        const std::lock_guard lock(mutex_);
        // The paths are copied because `makeChange` locks the same mutex, which isn't recursive,
        // and alters the map.
        for (const auto& [path, _] : changes_) paths.push_back(path);
    }
    bool areMade = true;
    // `&=` doesn't short-circuit, so one failure doesn't keep the other files from being tried.
    for (const std::string& path : paths) areMade &= makeChange(path);
    if (areMade) return;
    const std::lock_guard lock(mutex_);
    BaseTimer::startTimer(
        pause_, this, [this] { makeChangesSoon(); }, 0, BaseTimer::OneShot);
    // Gives pauses of 1, 2, 4, 8 and then 15 s, until `write` sets it back to 1.
    pause_ = std::min(2 * pause_, longestPause);
}

bool RouteFileWriter::makeChange(const std::string& path) {
    BaseAutoreleaseInstance pool;
    Change change;
    {
        const std::lock_guard lock(mutex_);
        const auto found = changes_.find(path);
        if (found == changes_.end()) return true;
        change = found->second;
    }
    if (change.foreignText) return true;
    bool isMade = false;
    {
        // Another program's edit would be lost if it came between the look at the file and its replacement.
        const platform::FileLock turn(BaseFile::genericPathToOS(writersLock())->view());
        if (isRefused(path, change)) return true;
        runLoggingExceptions("Saving a route", [&] {
            // This covers files that go. If the change has a text, `removing` belongs to its
            // predecessor and is handed on below.
            if (!change.text && change.removing) change.removing();
            isMade = change.text ? replaceFile(str(path), change.text) : removeFile(str(path));
        });
    }
    if (!isMade) return false;

    std::function<void()> written;
    std::string predecessor;
    {
        const std::lock_guard lock(mutex_);
        const auto found = changes_.find(path);
        Change& present = found->second;
        written = present.written;
        predecessor = std::exchange(present.predecessor, {});
        // Inserting into a `std::map` leaves `present` and `found` valid.
        if (!predecessor.empty()) replaceByRemoval(changes_[predecessor], std::exchange(present.removing, {}));
        // A newer text that came during the disk work stays in the map. The file now holds
        // `change.text`, so that is what the newer one must expect to find; a null `known` stays
        // null and replaces anything.
        if (present.text == change.text)
            changes_.erase(found);
        else if (present.condition.known)  // a newer one has come
            present.condition.known = change.text;
    }
    if (written) written();
    // The predecessor goes in the same pass, and if that fails, the false result starts the timer
    // for it.
    return predecessor.empty() || makeChange(predecessor);
}

bool RouteFileWriter::isRefused(const std::string& path, const Change& change) {
    if (!change.condition.known) return false;
    BaseBuffer* present = BaseFile::contentsAtPath(str(path));
    // A file that is missing, unchanged or already equal to the new text holds nothing that could
    // be lost.
    if (!present || areSame(present, change.condition.known) || areSame(present, change.text)) return false;
    {
        const std::lock_guard lock(mutex_);
        Change& newest = changes_.find(path)->second;
        if (newest.text != change.text) return true;  // it is tried next
        // Set under the same lock as the comparison above, so that the refusal of an old text
        // can't stick to a newer one.
        newest.foreignText = present;
    }
    change.condition.refused();
    return true;
}

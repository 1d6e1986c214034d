#include "aeronautics/routes/RouteFileWriter.h"

#include <algorithm>
#include <vector>

#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/io/isMissing.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr double shortestPause = 1, longestPause = 15;  // seconds; a disk may have room for a moment only

bool replaceFile(BaseString* path, BaseBuffer* text) {
    // Reading costs far less than waiting for the disk, and many a recomputation changes nothing.
    BaseBuffer* old = BaseFile::contentsAtPath(path);
    return (old && old->view() == text->view()) || BaseFile::writeBufferToPath(path, text);
}

bool removeFile(BaseString* path) { return isMissing(path) || BaseFile::deleteFile(path); }

}  // namespace

RouteFileWriter* RouteFileWriter::shared() { return sharedInstance<RouteFileWriter>(); }

// What has to be done

void RouteFileWriter::write(BaseString* path, BaseBuffer* text, std::function<void()> written) {
    {
        const std::lock_guard lock(mutex_);
        for (auto& [_, other] : changes_)
            if (other.predecessor == path->view()) other.predecessor.clear();  // the name has a new owner
        Change& change = changes_[std::string(path->view())];
        change.text = text;
        change.written = std::move(written);
        pause_ = shortestPause;
    }
    makeChangesSoon();
}

void RouteFileWriter::removeAfter(BaseString* path, BaseString* successor) {
    {
        const std::lock_guard lock(mutex_);
        if (const auto change = changes_.find(successor->view()); change != changes_.end()) {
            change->second.predecessor = path->view();
            return;
        }
    }
    remove(path);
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
    return change != changes_.end() && change->second.text;
}

BaseBuffer* RouteFileWriter::contents(BaseString* path) {
    {
        const std::lock_guard lock(mutex_);
        const auto change = changes_.find(orEmpty(path)->view());
        if (change != changes_.end()) return retainAutorelease(change->second.text.get());
    }
    return BaseFile::contentsAtPath(path);
}

BaseString* RouteFileWriter::presentPath(BaseString* path) {
    const std::lock_guard lock(mutex_);
    std::string present(path->view());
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
        for (const auto& [path, _] : changes_) paths.push_back(path);
    }
    bool areMade = true;
    for (const std::string& path : paths) areMade &= makeChange(path);
    if (areMade) return;
    const std::lock_guard lock(mutex_);
    BaseTimer::startTimer(
        pause_, this, [this] { makeChangesSoon(); }, 0, BaseTimer::OneShot);
    pause_ = std::min(2 * pause_, longestPause);
}

bool RouteFileWriter::makeChange(const std::string& path) {
    BaseAutoreleaseInstance pool;
    Retained<BaseBuffer> text;
    {
        const std::lock_guard lock(mutex_);
        const auto change = changes_.find(path);
        if (change == changes_.end()) return true;
        text = change->second.text;
    }
    bool isMade = false;
    runLoggingExceptions("Saving a route",
                         [&] { isMade = text ? replaceFile(str(path), text) : removeFile(str(path)); });
    if (!isMade) return false;

    std::function<void()> written;
    std::string predecessor;
    {
        const std::lock_guard lock(mutex_);
        const auto change = changes_.find(path);
        written = change->second.written;
        predecessor = std::exchange(change->second.predecessor, {});
        if (change->second.text == text) changes_.erase(change);  // else a newer one has come
        if (!predecessor.empty()) {
            Change& removal = changes_[predecessor];
            removal.text = nullptr;
            removal.written = {};
        }
    }
    if (written) written();
    return predecessor.empty() || makeChange(predecessor);
}

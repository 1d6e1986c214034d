#include "core/io/DirectoryStructureEnumerator.h"

#include <algorithm>

#include "core/logging/log.h"

namespace {

bool areSame(BaseString* a, BaseString* b) {
    const auto path = [](BaseString* generic) { return platform::filePath(fileNames::pathOnDisk(generic->view())); };
    std::error_code error;
    return std::filesystem::equivalent(path(a), path(b), error);
}

}  // namespace

DirectoryStructureEnumerator::DirectoryStructureEnumerator(BaseString* root, uint32_t skip, BaseString* pattern)
    : skip_(skip), pattern_(pattern) {
    if (makeRetained<BaseFile>(root)->isDirectory()) {
        enter(root);
        next();
    } else {
        logError("rootpath is not a directory %S", root);
    }
}

void DirectoryStructureEnumerator::enter(BaseString* folder) {
    levels_.push_back({folder, makeRetained<BaseFile>(folder)->contentsOfDirectory(skip_ & SkipHidden)});
}

void DirectoryStructureEnumerator::next() {
    current_ = nullptr;
    while (!levels_.empty() && !current_) {
        Level& level = levels_.back();
        if (level.next == level.names->count()) {
            levels_.pop_back();
            continue;
        }
        BaseAutoreleaseInstance pool;
        BaseString* path = level.folder->stringByAppendingPathComponent(level.names->objectAtIndex(level.next++));
        auto entry = makeRetained<BaseFile>(path);
        if (entry->isDirectory() && !entry->isDotOrDotDot() && !leadsBack(path)) enter(path);
        if (accepts(*entry, path)) current_ = entry;
    }
}

/// Only links make circles.
bool DirectoryStructureEnumerator::leadsBack(BaseString* path) const {
    return platform::isLink(fileNames::pathOnDisk(path->view())) &&
           std::any_of(levels_.begin(), levels_.end(), [&](const Level& level) { return areSame(level.folder, path); });
}

bool DirectoryStructureEnumerator::accepts(BaseFile& entry, BaseString* path) const {
    if (skip_ & SkipDots && entry.isDotOrDotDot()) return false;
    if (skip_ & SkipHidden && entry.isHidden()) return false;
    if (skip_ & SkipFolders && entry.isDirectory()) return false;
    if (skip_ & SkipFiles && entry.isRegularFile()) return false;
    if (skip_ & SkipOthers && !entry.exists()) return false;
    return !pattern_ || BaseString::matchWholeRegex(path, pattern_);
}

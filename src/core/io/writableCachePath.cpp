#include "core/io/writableCachePath.h"

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"

namespace {

bool opens(BaseString* path, BaseFile::OpenMode mode) { return makeRetained<BaseFile>(path, mode)->isValid(); }

/// A database also needs its journal beside it.
bool canBeWritten(BaseString* path) {
    BaseString* probe = formatted("%S-probe", path);
    if (!opens(probe, BaseFile::OpenForAppending)) return false;
    BaseFile::deleteFile(probe);
    return !BaseFile::fileExistsAtPath(path) || opens(path, BaseFile::OpenForAppending);
}

bool copyDatabase(BaseString* source, BaseString* destination) {
    constexpr int64_t quicklyCopied = 32 << 20;  // bytes; the main thread may be waiting
    if (BaseFile::fileSizeAtPath(source) > quicklyCopied) return false;
    BaseString *journal = formatted("%S-journal", source), *copiedJournal = formatted("%S-journal", destination);
    BaseFile::deleteFile(copiedJournal);
    return (!BaseFile::fileExistsAtPath(journal) || BaseFile::copyFile(journal, copiedJournal)) &&
           BaseFile::copyFile(source, destination);
}

BaseString* choosePath(BaseString* path) {
    if (canBeWritten(path)) return path;
    BaseString* folder = formatted("%S%P", StoragePaths::temporaryDirectory(), BaseMD5::md5HexOfString(path));
    BaseString* substitute = folder->stringByAppendingPathComponent(path->lastPathComponent());
    if (!BaseFile::createDirectoryAtPath(folder, true) || !canBeWritten(substitute)) return path;

    const bool holdsMore = opens(path, BaseFile::OpenForReading) &&
                           BaseFile::modificationTimeAtPath(path) > BaseFile::modificationTimeAtPath(substitute);
    if (holdsMore && !copyDatabase(path, substitute)) return path;
    logWarning("%S can't be written; %S takes its place", path, substitute);
    return substitute;
}

}  // namespace

BaseString* writableCachePath(BaseString* path) {
    // Never again for a file that may be open: closing it would take this process's locks off it.
    static BaseDictionary& chosen = *new BaseDictionary();
    return cast<BaseString>(chosen.objectForKeyCreating(path, [path] { return choosePath(path); }));
}

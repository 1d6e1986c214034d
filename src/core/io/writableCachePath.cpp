#include "core/io/writableCachePath.h"

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/sql/SQLWrapper.h"

namespace {

bool opens(BaseString* path, BaseFile::OpenMode mode) { return makeRetained<BaseFile>(path, mode)->isValid(); }

/// A database also needs its journal beside it.
bool canBeWritten(BaseString* path) {
    return makeRetained<BaseFile>(path)->beginAtomicWrite(false) &&
           (isMissing(path) || opens(path, BaseFile::OpenForAppending));
}

bool isNewer(BaseString* path, BaseString* other) {
    return BaseFile::modificationTimeAtPath(path) > BaseFile::modificationTimeAtPath(other);
}

BaseString* journalOf(BaseString* path) { return formatted("%S-journal", path); }

bool copyDatabase(BaseString* source, BaseString* destination) {
    constexpr int64_t quicklyCopied = 32 << 20;  // bytes; the main thread may be waiting
    if (BaseFile::fileSizeAtPath(source) > quicklyCopied) return false;
    BaseFile::deleteFile(journalOf(destination));
    return (!BaseFile::fileExistsAtPath(journalOf(source)) ||
            BaseFile::copyFile(journalOf(source), journalOf(destination))) &&
           BaseFile::copyFile(source, destination);
}

/// What an earlier run gained in the substitute, which began with all that the file held. Until it has arrived as a
/// whole, the substitute stays the newer one.
void bringBack(BaseString* substitute, BaseString* path) {
    // Reading it finishes what that run left half done, so that the file is complete without its journal.
    if (SQLWrapper* database = SQLWrapper::open(substitute, SQLMode::Unshared))
        database->close();
    else
        return;
    BaseFile::deleteFile(journalOf(path));
    if (!BaseFile::copyFile(substitute, path)) return;
    logInfo("%S has come back from %S", path, substitute);
    BaseFile::deleteFile(substitute->stringByDeletingLastPathComponent(), BaseFile::WithContents);
}

}  // namespace

BaseString* chooseCachePath(BaseString* path) {
    const bool isNew = isMissing(path);
    if (!isNew && !opens(path, BaseFile::OpenForReading)) return nullptr;
    const bool isWritable = canBeWritten(path);
    // A substitute that begins with nothing has another place: it must never come back in place of a file. Nor must
    // those of earlier versions, which had one place for both.
    BaseString* folder = formatted("%S%P%s", StoragePaths::temporaryDirectory(), BaseMD5::md5HexOfString(path),
                                   isNew ? "-new" : "-copy");
    BaseString* substitute = folder->stringByAppendingPathComponent(path->lastPathComponent());
    if (isWritable && isNewer(substitute, path)) bringBack(substitute, path);
    if (isWritable || !BaseFile::createDirectoryAtPath(folder, true) || !canBeWritten(substitute)) return path;
    if (isNewer(path, substitute) && !copyDatabase(path, substitute)) return path;
    logWarning("%S can't be written; %S takes its place", path, substitute);
    return substitute;
}

BaseString* writableCachePath(BaseString* path) {
    // Never again for a file that may be open: closing it would take this process's locks off it.
    static BaseDictionary& chosen = *new BaseDictionary();
    auto* place = cast<BaseString>(chosen.objectForKeyCreating(path, [path] { return chooseCachePath(path); }));
    return place ? place : path;
}

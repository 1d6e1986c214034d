/*
 * Reads, writes, replaces, copies and moves files through an object that joins a path, a snapshot
 * of its status and at most one open stream. The status is taken at construction and renewed after
 * operations that change the entry, so checks such as exists don't ask the system again. Reads and
 * writes go through readBytes and writeIO, which keep position_ in step with the stream, and a
 * failed write is remembered until the next stream is opened. For an atomic write,
 * beginAtomicWrite directs the stream to a second file, and commitAtomicWrite closes it and puts
 * it in place if no write failed. The static functions build on these steps with short-lived
 * objects.
 */
#include "core/io/BaseFile.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <ctime>
#include <system_error>

#include "core/containers/BaseDictionary.h"
#include "core/logging/log.h"
#include "core/remote/RemoteClass.h"
#include "core/text/paths.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"

namespace {

// The first capacity of chunk_, and the portion in which appendContentOfFile copies.
constexpr std::size_t chunkSize = 8192;
constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

// Has to be called right after the failure, since later calls may overwrite errno.
std::string lastError() { return std::generic_category().message(errno); }

/// Why a path that is neither file nor folder can't be opened, for the log.
std::string reasonNotToOpen(const std::string& path) {
    // Cleared first, or an error left by some earlier call would be taken for one of the status
    // query.
    errno = 0;
    platform::fileStatus(path);
    return errno == 0 ? "File does not exists" : lastError();
}

std::string systemPath(BaseString* path) {
    return std::string(paths::withoutTrailingSlash(fileNames::pathOnDisk(orEmpty(path)->view())));
}

// The folder part is kept and the name gets a dot in front: "docs/a.txt" with ".temp" becomes
// "docs/.a.txt.temp".
std::string hiddenPathBeside(const std::string& path, std::string_view extension) {
    const std::string_view name = paths::lastComponent(path);
    return path.substr(0, path.size() - name.size()).append(".").append(name).append(extension);
}

/// Whether a program that was killed has left the file: no living one pauses that long between two writes.
bool isLeftOver(const std::string& path) {
    constexpr int64_t longestPause = 3600;  // seconds
    const auto status = platform::fileStatus(path);
    // A file last modified at second 1000 still counts as in use at 4600 and as left over from
    // 4601 on.
    return status.kind == platform::FileKind::Regular && status.modified + longestPause < std::time(nullptr);
}

/// An empty file that no other thread or program writes to. Returns its path, or an empty one.
std::string makeFileBeside(const std::string& path) {
    for (int number = 0; number < 1000; ++number) {
        const std::string extension = number == 0 ? ".temp" : "." + std::to_string(number) + ".temp";
        const std::string made = hiddenPathBeside(path, extension);
        // The "x" makes opening fail with EEXIST when the file is there, so two writers can't both
        // get the same name.
        std::FILE* file = platform::openFile(made, "wbx");
        // Any other error, such as a missing folder, would come back for each number, so there is
        // no point in trying on.
        if (!file && errno != EEXIST) return {};
        // The second attempt is exclusive again. If another program takes the name right after the
        // removal, the loop goes on to the next number.
        if (!file && isLeftOver(made) && platform::removeEntry(made)) file = platform::openFile(made, "wbx");
        if (!file) continue;
        std::fclose(file);
        return made;
    }
    return {};
}

void hideDotName(std::string_view systemPath) {
    if (paths::lastComponent(systemPath).starts_with('.')) platform::hideFile(systemPath);
}

}  // namespace

// path_ is declared before status_ and therefore initialized first, which the status query depends
// on.
BaseFile::BaseFile(BaseString* path, OpenMode mode) : path_(systemPath(path)), status_(platform::fileStatus(path_)) {
    switch (mode) {
        case MustExist:
        case OpenForReading:
            if (!exists()) {
                const bool isOther = status_.kind == platform::FileKind::Other;
                // lastError reads the errno that the status query in the initializer list left
                // behind, so no call that may change it belongs in between.
                logInfo("%S : %s", path, isOther ? reasonNotToOpen(path_) : lastError());
                return;
            }
            // A folder is valid for MustExist but not for OpenForReading, because openExisting
            // accepts regular files alone.
            isValid_ = mode == MustExist || openExisting(true);
            break;
        case CreateIfMissing:
            isValid_ = exists() || createEmptyFile();
            break;
        case CreateEmpty:
            isValid_ = createEmptyFile();
            break;
        case OpenEmpty:
            isValid_ = createEmptyFile() && openExisting(false);
            break;
        case OpenForAppending:
            // The stream is opened for update rather than in append mode, so it starts behind the
            // last byte but can still be moved and written elsewhere.
            isValid_ = (exists() || createEmptyFile()) && openExisting(false) && setOffset(getLength());
            break;
        case AnyPath:
            isValid_ = true;
    }
}

BaseFile::~BaseFile() {
    closeStream();
    // Drops the new content of an atomic write that was never committed. A resumable one stays on
    // disk for the next beginAtomicWrite; after a commit atomicPath_ is empty and nothing is
    // removed here.
    if (!atomicPath_.empty() && !isResumable_) platform::removeEntry(atomicPath_);
    if (deletesOnDestroy_) remove();
}

// path_ is in the form of the system, so it is decoded back into a generic path for callers.
BaseString* BaseFile::getPath() const { return str(fileNames::decoded(path_)); }
BaseString* BaseFile::getName() const { return str(fileNames::decoded(paths::lastComponent(path_))); }

bool BaseFile::isHidden() const { return paths::lastComponent(path_).starts_with('.') || platform::isHidden(path_); }

bool BaseFile::isDotOrDotDot() const {
    const std::string_view name = paths::lastComponent(path_);
    return isDirectory() && (name == "." || name == "..");
}

BaseDate* BaseFile::modificationDate() const { return make<BaseDate>(static_cast<double>(status_.modified)); }

BaseDictionary* BaseFile::attributes() {
    const char* type = isRegularFile() ? "ft_reg" : isDirectory() ? "ft_dir" : "ft_spc";
    // getLength may renew status_ when the known size is 0. The dates below are read after it and
    // so come from the renewed status.
    auto* result = Dict("fa_name"_S, getName(), "fa_type"_S, type, "fa_size"_S, getLength(), "fa_ctx"_S, context);
    const auto setDate = [&](BaseString* key, int64_t seconds) {
        result->setObjectForKey(make<BaseDate>(static_cast<double>(seconds)), key);
    };
    setDate("fa_cdate"_S, status_.created);
    setDate("fa_mdate"_S, status_.modified);
    setDate("fa_adate"_S, status_.accessed);
    if (isRegularFile() && resumeOffset > 0) result->setObjectForKey(resumeOffset, "fa_to"_S);
    if (isRegularFile() && isResumable_) result->setObjectForKey(true, "fa_res"_S);
    return result;
}

void BaseFile::setFileDatesFromAttributes(BaseDictionary* attributes) {
    auto* accessed = orEmpty(attributes)->objectForKey<BaseDate>("fa_adate"_S);
    auto* modified = orEmpty(attributes)->objectForKey<BaseDate>("fa_mdate"_S);
    if (!accessed || !modified) return logInfo("Unable to change file times, at least one date is missing");
    const auto wholeSeconds = [](BaseDate* date) {
        // Dates from outside may lie beyond what a file system knows.
        const double seconds = std::clamp(date->seconds(), -11644473600.0, 64092211200.0);
        // Rounds down also before 1970: 1.9 becomes 1 and -0.5 becomes -1, where a plain cast
        // would give 0.
        return BaseNumberValue::fromDouble(std::floor(seconds)).longLongValue();
    };
    if (!platform::setFileTimes(path_, wholeSeconds(accessed), wholeSeconds(modified)))
        logWarning("Unable to change file times of '%S'", getPath());
}

// Streams

bool BaseFile::openStream(const std::string& path, std::string_view mode) {
    stream_ = platform::openFile(path, mode);
    position_ = 0;
    lastTransfer_ = Transfer::None;
    hasFailed_ = false;
    return stream_ != nullptr;
}

bool BaseFile::closeStream() {
    // The pointer is cleared along with closing, so a second call does no harm. fclose writes out
    // what is still buffered, so its failure counts as a failed write.
    if (stream_ && std::fclose(std::exchange(stream_, nullptr)) != 0) hasFailed_ = true;
    // Without an open stream this still reports how the last one fared, as hasFailed_ is reset in
    // openStream and not here.
    return !hasFailed_;
}

bool BaseFile::createEmptyFile() {
    // Emptied in place, since Windows refuses to create a file over a hidden one.
    std::error_code error;
    if (isRegularFile())
        std::filesystem::resize_file(platform::filePath(path_), 0, error);
    else if (std::FILE* file = platform::openFile(path_, "ab"))
        std::fclose(file);
    else
        error = {errno, std::generic_category()};

    if (error)
        logError("Unable to create file '%S' : %s", getPath(), error.message());
    else
        hideDotName(path_);
    status_ = platform::fileStatus(path_);
    return !error;
}

bool BaseFile::openExisting(bool readOnly) {
    // A stream that is already open is kept with its mode and position, whatever readOnly says.
    // During an atomic write this is the stream of the new file, which lets writeBufferToFile fill
    // it.
    return stream_ || (isRegularFile() && openStream(path_, readOnly ? "rb" : "rb+"));
}

void BaseFile::turnTo(Transfer transfer) {
    // Seeks to where the stream already is by our count, so the position doesn't change. After
    // setOffset the last transfer is None and no second seek is made.
    if (lastTransfer_ != Transfer::None && lastTransfer_ != transfer) platform::seekFile(stream_, position_, SEEK_SET);
    lastTransfer_ = transfer;
}

std::size_t BaseFile::readBytes(void* buffer, std::size_t size) {
    if (!stream_) return 0;
    turnTo(Transfer::Read);
    const std::size_t count = std::fread(buffer, 1, size, stream_);
    position_ += static_cast<int64_t>(count);
    return count;
}

void BaseFile::passByteOrderMark() {
    char start[byteOrderMark.size()];
    // Without a mark the bytes just read belong to the content, so the stream goes back to the
    // start. A file shorter than the mark takes this way too.
    if (std::string_view(start, readBytes(start, sizeof start)) != byteOrderMark) setOffset(0);
}

bool BaseFile::readIO(void* buffer, std::size_t& size) {
    if (position_ == 0) passByteOrderMark();
    size = readBytes(buffer, size);
    return size > 0;
}

bool BaseFile::writeIO(const void* bytes, std::size_t size) {
    if (!stream_) return false;
    turnTo(Transfer::Write);
    const std::size_t count = std::fwrite(bytes, 1, size, stream_);
    position_ += static_cast<int64_t>(count);
    // Overwriting doesn't change the size: 20 bytes written at 10 in a file of 100 leave it at
    // 100. The same write at 90 makes it 110.
    status_.size = std::max(status_.size, position_);
    // Stays set until the next openStream, so a later commitAtomicWrite refuses the file even if
    // the caller ignored this result.
    if (count != size) hasFailed_ = true;
    return count == size;
}

bool BaseFile::flush() {
    if (!stream_) return false;
    if (std::fflush(stream_) != 0) hasFailed_ = true;
    return !hasFailed_;
}

bool BaseFile::skip(int64_t count) { return setOffset(position_ + count); }

bool BaseFile::setOffset(int64_t position) {
    if (!stream_) return false;
    if (!platform::seekFile(stream_, position, SEEK_SET)) {
        logError("setOffset failed %s", lastError());
        return false;
    }
    // Changed after the seek has succeeded; on failure the old position still holds.
    position_ = position;
    lastTransfer_ = Transfer::None;
    return true;
}

int64_t BaseFile::getLength() {
    if (!isRegularFile()) return 0;
    // A size above 0 is taken from status_ without asking again, so growth caused by others isn't
    // noticed then. During an atomic write the size is that of the new file.
    if (status_.size == 0) status_ = platform::fileStatus(openPath());  // somebody else may have filled it
    return status_.size;
}

std::size_t BaseFile::getNextBytes(const uint8_t*& bytes, std::size_t max) {
    bytes = nullptr;
    if (!stream_) return 0;
    if (!chunk_) chunk_ = makeRetained<BaseMutableBuffer>(chunkSize);
    chunk_->setLength(max);
    const std::size_t count = readBytes(chunk_->mutableBytes(), chunk_->length());
    // fread returns 0 both at the end and after an error; ferror tells them apart.
    if (count == 0 && std::ferror(stream_))
        logWarning("File error");
    else if (count == 0)
        logInfo("End of file");
    bytes = chunk_->bytes();
    return count;
}

BaseMutableBuffer* BaseFile::getContents() {
    // The stream is asked for its length, since another file may have come to the path.
    if (!openExisting(true) || !platform::seekFile(stream_, 0, SEEK_END)) return nullptr;
    const auto length = static_cast<std::size_t>(std::max<int64_t>(platform::fileOffset(stream_), 0));
    // The seek to the end went past position_, and setOffset brings both together again.
    if (!setOffset(0)) return nullptr;
    auto* contents = make<BaseMutableBuffer>(length);
    contents->setLength(length);
    const std::size_t count = readBytes(contents->mutableBytes(), contents->length());
    // Has to be asked before commitAtomicWrite, which closes the stream. A count below the length
    // is no error by itself: a file that shrank meanwhile yields what was read.
    const bool isComplete = contents->length() == length && !std::ferror(stream_);
    // Without an atomic write this just closes the stream. With one under way, it also puts the
    // new file in place.
    commitAtomicWrite();
    if (!isComplete) return nullptr;
    contents->setLength(count);
    if (contents->hasPrefix(byteOrderMark)) contents->removeBytesAtOffset(byteOrderMark.size(), 0);
    return contents;
}

bool BaseFile::appendContentOfFile(BaseFile* other) {
    if (!other || !other->exists()) {
        logError("other file do not exists");
        return false;
    }
    if (!other->openExisting(true) || !other->setOffset(0)) return false;
    const uint8_t* chunk = nullptr;
    bool isWritten = true;
    // A failed write turns the count into 0 and ends the loop. The bytes go to the current
    // position of this file, whose stream must be open already and stays open.
    while (const std::size_t count = isWritten ? other->getNextBytes(chunk, chunkSize) : 0)
        isWritten = writeIO(chunk, count);
    const bool isRead = !std::ferror(other->stream_);
    // The commit stands first so that the other file is closed even when reading or writing
    // failed. Its error flag was read above because the stream is gone afterwards.
    return other->commitAtomicWrite() && isRead && isWritten;
}

bool BaseFile::writeBufferToFile(BaseBuffer* buffer) {
    if (!buffer || !openExisting(false)) return false;
    const bool isWritten = writeIO(buffer->bytes(), buffer->length());
    return commitAtomicWrite() && isWritten;
}

bool BaseFile::setLength(int64_t size) {
    if (stream_) {
        logError("unable to set length of an open file.");
        return false;
    }
    std::error_code error;
    std::filesystem::resize_file(platform::filePath(path_), static_cast<uintmax_t>(size), error);
    status_ = platform::fileStatus(path_);
    return !error;
}

bool BaseFile::beginAtomicWrite(bool resumable) {
    closeStream();
    if (isDirectory()) return false;
    isResumable_ = resumable;
    if (resumable) {
        // The name is the same each time, which is how a later write finds what an earlier one
        // left.
        atomicPath_ = hiddenPathBeside(path_, ".partial");
        const bool continues = platform::fileStatus(atomicPath_).kind == platform::FileKind::Regular;
        // "rb+" keeps what is there, but the stream starts at 0. To continue, the caller moves to
        // getLength, which reports the size of the partial file.
        openStream(atomicPath_, continues ? "rb+" : "wb+");
    } else {
        // An empty path means that no file could be made; opening it then fails and is handled
        // below.
        atomicPath_ = makeFileBeside(path_);
        openStream(atomicPath_, "rb+");
    }
    if (!stream_) atomicPath_.clear();
    // From here on the status describes the new file, or the old one again if no stream could be
    // opened.
    status_ = platform::fileStatus(openPath());
    return stream_ != nullptr;
}

bool BaseFile::commitAtomicWrite() {
    // Closed before the replacement, so that buffered bytes reach the new file and a failure to
    // write them can still prevent it.
    const bool isWritten = closeStream();
    if (atomicPath_.empty()) return isWritten;
    // Emptied whatever the outcome, so that openPath leads to path_ again and the destructor has
    // nothing to remove.
    const std::string newFile = std::exchange(atomicPath_, {});
    const bool isReplaced = isWritten && platform::replaceFile(newFile, path_);
    if (isReplaced) {
        hideDotName(path_);
    } else {
        logWarning("Unable to move atomic file to final destination");
        // A partial file is kept even after a failure, so that the next resumable write can go on
        // with it.
        if (!isResumable_) platform::removeEntry(newFile);
    }
    status_ = platform::fileStatus(path_);
    return isReplaced;
}

bool BaseFile::replaceContents(BaseString* path, const void* bytes, std::size_t size) {
    // Links are resolved first, since the replacement would otherwise take the place of the link.
    // The result is decoded because the constructor expects a generic path and encodes it again.
    const auto file = makeRetained<BaseFile>(str(fileNames::decoded(platform::endOfLinks(systemPath(path)))));
    if (!file->beginAtomicWrite(false)) return false;
    // Done while the old file is still there to inherit from, and before any content is written to
    // the new one.
    platform::inheritAccess(file->atomicPath_, file->path_);
    // The result needs no check: a failed write is remembered, and the commit then leaves the old
    // file in place.
    file->writeIO(bytes, size);
    return file->commitAtomicWrite();
}

bool BaseFile::remove(uint32_t flags) {
    closeStream();
    const bool isLink = platform::isLink(path_);
    // A link whose target is missing doesn't exist by its status, but can still be removed.
    if (!exists() && !isLink) return false;
    // For a link to a folder the contents are spared and the link alone is removed.
    if (isDirectory() && !isLink && flags & WithContents) deleteDirectoryContents(getPath());
    const bool isRemoved = platform::removeEntry(path_);
    if (flags & WithEmptyParents) {
        std::string_view parent = paths::parent(path_);
        // Goes upwards until a folder can't be removed, as when it still has other entries, or
        // until a link. After "a/b/c.txt" goes "a/b", and then "a" if that is empty too.
        while (!parent.empty() && !platform::isLink(parent) && platform::removeEntry(parent))
            parent = paths::parent(parent);
    }
    status_ = platform::fileStatus(path_);
    return isRemoved;
}

// By path

BaseFile* BaseFile::fileAtPath(BaseString* path, OpenMode mode) {
    if (!path) return nullptr;
    auto* file = make<BaseFile>(path, mode);
    return file->isValid() ? file : nullptr;
}

bool BaseFile::fileExistsAtPath(BaseString* path) { return path && makeRetained<BaseFile>(path)->exists(); }

BaseMutableBuffer* BaseFile::contentsAtPath(BaseString* path) {
    if (!path) return nullptr;
    // Validity needs no check, because getContents returns null for anything but a regular file.
    // MustExist is there for the log entry about a missing path.
    return makeRetained<BaseFile>(path, MustExist)->getContents();
}

bool BaseFile::writeStringToFile(BaseString* path, BaseString* string) {
    // A null string writes an empty file, whereas writeBufferToPath refuses a null buffer.
    return path && replaceContents(path, orEmpty(string)->utf8(), orEmpty(string)->length());
}

bool BaseFile::writeBufferToPath(BaseString* path, BaseBuffer* buffer) {
    return path && buffer && replaceContents(path, buffer->bytes(), buffer->length());
}

bool BaseFile::deleteFile(BaseString* path, uint32_t flags) {
    return path && makeRetained<BaseFile>(path)->remove(flags);
}

void BaseFile::hideIfDotName(BaseString* path) { hideDotName(systemPath(path)); }

bool BaseFile::copyFile(BaseString* source, BaseString* destination) {
    if (!source || !destination) return false;
    if (makeRetained<BaseFile>(source)->isDirectory()) return copyDirectoryContents(source, destination);
    const auto from = makeRetained<BaseFile>(source, MustExist), to = makeRetained<BaseFile>(destination);
    std::error_code error;
    // Catches one file reached by two paths, for example through a link. When the destination is
    // missing the call reports an error and returns false, and copying goes on.
    if (std::filesystem::equivalent(platform::filePath(from->path_), platform::filePath(to->path_), error))
        return false;
    // The source is opened first, so an unreadable one leaves no new file behind. If a later step
    // fails, the destructor of the destination object removes its temporary file and the old
    // destination remains.
    return from->openExisting(true) && to->beginAtomicWrite(false) && to->appendContentOfFile(from) &&
           to->commitAtomicWrite();
}

bool BaseFile::movePath(BaseString* source, BaseString* destination) {
    if (!source || !destination) return false;
    const std::string from = systemPath(source), to = systemPath(destination);
    std::error_code error;
    std::filesystem::rename(platform::filePath(from), platform::filePath(to), error);
    // Renaming can fail between volumes, where copying still works. copyFile handles folders as
    // well.
    if (error && !copyFile(source, destination)) {
        logError("%S -> %S: %s", source, destination, error.message());
        return false;
    }
    // error still holds the failed rename, which means that the content was copied and the source
    // is left to delete. After a successful rename there is nothing to delete.
    if (error) deleteFile(source, WithContents);
    hideDotName(to);
    return true;
}

std::FILE* fopenUTF8(const char* path, const char* mode) {
    return platform::openFile(fileNames::pathOnDisk(path), mode);
}

// Function pointers carry no default arguments, so the signatures state them in their text, such
// as flags=0 for deleteFile.
static const RemoteClass<BaseFile> remote{
    {"static bool createDirectoryAtPath(BaseString* aPath, bool recursive=false)", &BaseFile::createDirectoryAtPath},
    {"static bool deleteDirectoryContents(BaseString *folder)", &BaseFile::deleteDirectoryContents},
    {"static bool copyDirectoryContents(BaseString *sourceFolder, BaseString *destinationFolder)",
     &BaseFile::copyDirectoryContents},
    {"static bool moveDirectoryContents(BaseString *sourceFolder, BaseString *destinationFolder)",
     &BaseFile::moveDirectoryContents},
    {"static bool movePath(BaseString*source, BaseString*destination)", &BaseFile::movePath},
    {"static bool copyFile(BaseString* srcFilePath, BaseString* destinationFilePath)", &BaseFile::copyFile},
    {"static bool deleteFile(BaseString* filepath, int flags=0)", &BaseFile::deleteFile},
    {"static BaseStringArray* findFilesWithPattern(BaseString* pattern)", &BaseFile::findFilesWithPattern},
};

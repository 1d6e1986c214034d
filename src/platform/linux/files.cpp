/*
 * Maps the file functions to POSIX calls, mostly by copying the path into a null-terminated string
 * and handing it to one system call, whose `errno` is left for the caller. Replacing a file takes
 * more: its content is flushed, then renamed, then the folder is flushed. The private temporary
 * folder is accepted only after its type, owner and permissions are checked.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace platform {

namespace {

// `fsync` works on the file and not on the descriptor, so a fresh one, opened for reading, also
// flushes what was written through another that is closed by now.
bool syncToDisk(const std::string& path, int flags) {
    const int file = open(path.c_str(), flags | O_RDONLY | O_CLOEXEC);
    if (file < 0) return false;
    const bool synced = fsync(file) == 0;
    // `close` may overwrite `errno`, where the caller of `replaceFile` looks for the reason.
    const int reason = errno;
    close(file);
    errno = reason;
    return synced;
}

// Other errors, such as EACCES, leave open whether the entry exists; `fileStatus` reports those as
// `Other`.
bool saysNothingIsThere(int error) { return error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG; }

FileKind kindOf(mode_t mode) {
    if (S_ISREG(mode)) return FileKind::Regular;
    return S_ISDIR(mode) ? FileKind::Folder : FileKind::Other;
}

}  // namespace

std::filesystem::path filePath(std::string_view utf8) { return utf8; }
std::string utf8Path(const std::filesystem::path& path) { return path.string(); }

std::FILE* openFile(std::string_view path, std::string_view mode) {
    // The "e" makes glibc open the file with O_CLOEXEC, which keeps it from programs that a child
    // process starts.
    return std::fopen(std::string(path).c_str(), (std::string(mode) + "e").c_str());
}

bool seekFile(std::FILE* file, int64_t offset, int origin) { return fseeko(file, offset, origin) == 0; }
int64_t fileOffset(std::FILE* file) { return ftello(file); }

bool replaceFile(std::string_view from, std::string_view to) {
    const std::string source(from), target(to);
    // The order matters: if the rename reached the disk before the content, a power cut could
    // leave the target empty or cut short.
    if (!syncToDisk(source, 0) || std::rename(source.c_str(), target.c_str()) != 0) return false;
    // The new name is safe once the folder is written as well, which not every file system can do. It counts already.
    const std::string folder = filePath(target).parent_path().string();
    // A bare file name has no parent path, so the current folder is flushed. The result is ignored
    // because the rename has already happened.
    syncToDisk(folder.empty() ? "." : folder, O_DIRECTORY);
    return true;
}

void inheritAccess(std::string_view newFile, std::string_view replaced) {
    const std::string path(newFile);
    struct stat status {};
    if (stat(std::string(replaced).c_str(), &status) != 0) return;
    // For `chown` an id of -1 means no change, so the second attempt still gives the owner when
    // the group is refused.
    constexpr gid_t anyGroup = -1;
    // Permissions for the owner alone must not lock out another one.
    const bool hasOwner =
        chown(path.c_str(), status.st_uid, status.st_gid) == 0 || chown(path.c_str(), status.st_uid, anyGroup) == 0;
    // Only the nine permission bits pass: a mode of 0100640 gives 0640.
    if (hasOwner) chmod(path.c_str(), status.st_mode & (S_IRWXU | S_IRWXG | S_IRWXO));
}

FileStatus fileStatus(std::string_view path) {
    struct statx found {};
    if (statx(AT_FDCWD, std::string(path).c_str(), AT_STATX_SYNC_AS_STAT, STATX_BASIC_STATS | STATX_BTIME, &found) != 0)
        return {.kind = saysNothingIsThere(errno) ? FileKind::Missing : FileKind::Other};
    // Not every file system records a creation time; the time of the last status change then takes
    // its place.
    const bool knowsCreation = found.stx_mask & STATX_BTIME;
    // `edition` mixes the modification time in nanoseconds with the size: 2 s and 5 ns with 10
    // bytes give 2000000005 * 31 + 10 = 62000000165. Present dates exceed 64 bits and wrap, which
    // unsigned arithmetic permits, so compare editions only for equality.
    return {
        .kind = kindOf(found.stx_mode),
        .size = static_cast<int64_t>(found.stx_size),
        .identity = found.stx_ino,
        .accessed = found.stx_atime.tv_sec,
        .modified = found.stx_mtime.tv_sec,
        .created = knowsCreation ? found.stx_btime.tv_sec : found.stx_ctime.tv_sec,
        .edition = (static_cast<uint64_t>(found.stx_mtime.tv_sec) * 1'000'000'000 + found.stx_mtime.tv_nsec) * 31 +
                   found.stx_size,
    };
}

bool takesAnyName() { return true; }

bool setFileTimes(std::string_view path, int64_t accessed, int64_t modified) {
    const timespec times[] = {{accessed, 0}, {modified, 0}};
    return utimensat(AT_FDCWD, std::string(path).c_str(), times, 0) == 0;
}

bool isLink(std::string_view path) {
    struct stat status {};
    return lstat(std::string(path).c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

std::string endOfLinks(std::string_view path) {
    constexpr int longestChain = 40;
    std::filesystem::path end = filePath(path);
    std::error_code error;
    // A relative target counts from the link's own folder, so "/a/link" to "../b/f" becomes
    // "/a/../b/f"; an absolute one replaces the whole path. The limit ends circular chains.
    for (int i = 0; i < longestChain && !error && isLink(end.native()); ++i)
        end = end.parent_path() / std::filesystem::read_symlink(end, error);
    return error ? std::string(path) : utf8Path(end);
}

bool removeEntry(std::string_view path) { return std::remove(std::string(path).c_str()) == 0; }

bool isHidden(std::string_view path) { return filePath(path).filename().native().starts_with('.'); }
bool hideFile(std::string_view path) { return isHidden(path); }

std::string privateTemporaryFolder() {
    std::error_code error;  // where the system names a folder that is missing
    const std::filesystem::path shared = std::filesystem::temp_directory_path(error);
    const std::string usual = (error ? "/tmp" : shared) / ("vendramix-" + std::to_string(geteuid()));
    // Failure is ignored, as the folder usually exists from an earlier run; the checks below
    // decide.
    mkdir(usual.c_str(), S_IRWXU);
    struct stat status {};
    // `lstat` looks at the entry itself, so a link to a folder doesn't pass as one.
    const bool isOurs = lstat(usual.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
    if (isOurs && !(status.st_mode & (S_IWGRP | S_IWOTH))) return usual;

    // Somebody else has taken the name.
    std::string unforeseeable = usual + "-XXXXXX";
    // `mkdtemp` replaces the six X in place and makes the folder for this user alone. If it fails,
    // the path returned is no folder, so nothing can be created below it.
    return mkdtemp(unforeseeable.data()) ? unforeseeable : "/dev/null";
}

}  // namespace platform

/*
 * Gives file access with UTF-8 paths and the habits of the C library: names are widened for the
 * system, and failed() puts its error codes into errno. Operations that another program may block
 * for a moment go through succeedsInTime, which repeats them. Status and time changes work on an
 * Entry, which closes its handle itself. Handles are opened with all sharing allowed, so that
 * files can be replaced or deleted while in use; replaceFile builds on this with a flush, a move
 * and a last resort for targets that stay open.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <io.h>
#include <windows.h>

#include <algorithm>
#include <cerrno>
#include <initializer_list>

#include "platform/windows/text.h"

namespace platform {

namespace {

// A FILETIME counts steps of 100 ns from the start of 1601.
constexpr int64_t ticksPerSecond = 10'000'000;
// 134'774 days of 86'400 seconds.
constexpr int64_t secondsFrom1601To1970 = 11'644'473'600;

int64_t secondsFrom(FILETIME time) {
    const auto ticks = static_cast<int64_t>(uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime);
    // Dividing before subtracting rounds times before 1970 down as well: half a second before it
    // gives -1, not 0.
    return ticks / ticksPerSecond - secondsFrom1601To1970;
}

FILETIME timeFrom(int64_t seconds) {
    const auto ticks = static_cast<uint64_t>((seconds + secondsFrom1601To1970) * ticksPerSecond);
    // The first cast keeps the lower 32 bits, the shift brings down the upper ones.
    return {static_cast<DWORD>(ticks), static_cast<DWORD>(ticks >> 32)};
}

/// Hands on the reason as all other functions of the C library do.
bool failed() {
    switch (GetLastError()) {
        case ERROR_FILE_NOT_FOUND:
        case ERROR_PATH_NOT_FOUND:
        case ERROR_INVALID_NAME:
            errno = ENOENT;
            break;
        case ERROR_ACCESS_DENIED:
        case ERROR_SHARING_VIOLATION:
        case ERROR_LOCK_VIOLATION:
            errno = EACCES;
            break;
        case ERROR_FILE_EXISTS:
        case ERROR_ALREADY_EXISTS:
            errno = EEXIST;
            break;
        case ERROR_DISK_FULL:
            errno = ENOSPC;
            break;
        case ERROR_NOT_SAME_DEVICE:
            errno = EXDEV;
            break;
        default:
            errno = EIO;
    }
    return false;
}

/// Virus scanners, backups and indexers hold a file for moments only. Tries until that is over, for a second at most.
template <class Attempt>
bool succeedsInTime(Attempt attempt, std::initializer_list<DWORD> reasonsToWait) {
    // The attempt must be repeatable and leave its reason in GetLastError. The hundredth failure
    // is final, after 99 pauses of nominally 10 ms; a reason that isn't listed ends it at once.
    // Either way errno is set.
    for (int tries = 1;; ++tries) {
        if (attempt()) return true;
        const DWORD reason = GetLastError();
        if (tries == 100 || std::ranges::find(reasonsToWait, reason) == reasonsToWait.end()) return failed();
        Sleep(10);
    }
}

/// An open entry, file or folder, that others may go on using meanwhile.
class Entry {
public:
    // Without the backup flag the system wouldn't open folders. Nothing is created: a missing
    // entry leaves the handle invalid.
    Entry(const std::wstring& path, DWORD access)
        : handle(CreateFileW(path.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                             OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, nullptr)) {}
    ~Entry() {
        if (isOpen()) CloseHandle(handle);
    }
    // A copy would close the same handle twice.
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

    bool isOpen() const { return handle != INVALID_HANDLE_VALUE; }

    const HANDLE handle;
};

}  // namespace

std::filesystem::path filePath(std::string_view utf8) { return widened(utf8); }
std::string utf8Path(const std::filesystem::path& path) { return generic(path.native()); }

std::FILE* openFile(std::string_view path, std::string_view mode) {
    // The mode must not be empty, as its first letter is used below. "r+" opens an existing file
    // for both directions, "a" opens or creates one for writing only, and "wx" fails with EEXIST
    // if the file is there.
    const bool reads = mode.starts_with('r'), appends = mode.starts_with('a'), updates = mode.find('+') != mode.npos;
    const bool mustBeNew = mode.find('x') != mode.npos;
    const DWORD access = (reads || updates ? GENERIC_READ : 0) | (!reads || updates ? GENERIC_WRITE : 0);
    const std::wstring name = widened(path);
    HANDLE handle = INVALID_HANDLE_VALUE;
    const auto open = [&] {
        // As elsewhere, an open file can be deleted and replaced.
        handle = CreateFileW(name.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr,
                             reads       ? OPEN_EXISTING
                             : mustBeNew ? CREATE_NEW
                                         : OPEN_ALWAYS,
                             FILE_ATTRIBUTE_NORMAL, nullptr);
        return handle != INVALID_HANDLE_VALUE;
    };
    if (!succeedsInTime(open, {ERROR_SHARING_VIOLATION})) return nullptr;
    if (mode.starts_with('w')) SetEndOfFile(handle);  // opening for truncation would refuse hidden files

    // The system handle knows nothing of appending, so the descriptor has to send each write to
    // the end.
    const int descriptor = _open_osfhandle(reinterpret_cast<intptr_t>(handle), appends ? _O_APPEND : 0);
    // Without '+' the third character is a terminator, so "r" becomes "rb". The 'b' keeps line
    // ends and other bytes as they are.
    const std::string streamMode{mode.front(), 'b', updates ? '+' : '\0'};
    std::FILE* file = descriptor < 0 ? nullptr : _fdopen(descriptor, streamMode.c_str());
    // The descriptor owns the handle once it exists, and the stream owns the descriptor. So only
    // the outermost owner is closed, or the handle would be closed twice.
    if (descriptor < 0)
        CloseHandle(handle);
    else if (!file)
        _close(descriptor);
    return file;
}

bool seekFile(std::FILE* file, int64_t offset, int origin) { return _fseeki64(file, offset, origin) == 0; }
int64_t fileOffset(std::FILE* file) { return _ftelli64(file); }

bool replaceFile(std::string_view from, std::string_view to) {
    const std::wstring source = widened(from), target = widened(to);
    // The content has to be on the disk before the name changes, or a power cut could leave the
    // target's name on an incomplete file. Flushing needs write access.
    const auto writeToDisk = [&] {
        const Entry content(source, GENERIC_WRITE);
        return content.isOpen() && FlushFileBuffers(content.handle);
    };
    const auto move = [&] {
        return MoveFileExW(source.c_str(), target.c_str(), MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH) != FALSE;
    };
    // Takes also a file out of the way that stays open, but for a moment there is none. When it fails half-way, the
    // next try ends its work.
    const auto replaceOpenFile = [&] {
        constexpr DWORD whateverItsAttributes = REPLACEFILE_IGNORE_MERGE_ERRORS | REPLACEFILE_IGNORE_ACL_ERRORS;
        // The plain move comes first because ReplaceFileW needs an existing target, and a try that
        // failed half-way may have left none.
        return move() ||
               ReplaceFileW(target.c_str(), source.c_str(), nullptr, whateverItsAttributes, nullptr, nullptr) != FALSE;
    };
    if (!succeedsInTime(writeToDisk, {ERROR_SHARING_VIOLATION})) return false;
    if (succeedsInTime(move, {ERROR_ACCESS_DENIED, ERROR_SHARING_VIOLATION})) return true;
    // Only a refusal leads to the last resort. Other failures, such as EXDEV for a source on
    // another volume, are final, and errno still tells them.
    return errno == EACCES &&
           succeedsInTime(replaceOpenFile,
                          {ERROR_ACCESS_DENIED, ERROR_SHARING_VIOLATION, ERROR_UNABLE_TO_REMOVE_REPLACED,
                           ERROR_UNABLE_TO_MOVE_REPLACEMENT, ERROR_UNABLE_TO_MOVE_REPLACEMENT_2});
}

void inheritAccess(std::string_view, std::string_view) {}

FileStatus fileStatus(std::string_view path) {
    // Reading attributes is allowed even while another program has the file open without sharing.
    // Links are followed, so this describes their target.
    const Entry entry(widened(path), FILE_READ_ATTRIBUTES);
    BY_HANDLE_FILE_INFORMATION found;
    if (!entry.isOpen() || !GetFileInformationByHandle(entry.handle, &found)) {
        failed();
        // Only a name that isn't there or can't exist counts as missing; an entry that refuses
        // access is Other.
        return {.kind = errno == ENOENT ? FileKind::Missing : FileKind::Other};
    }
    const uint64_t size = uint64_t{found.nFileSizeHigh} << 32 | found.nFileSizeLow;
    const FILETIME& written = found.ftLastWriteTime;
    // The edition combines the write time in full ticks with the size, so it notices changes
    // within one second, which `modified` can't show. At an equal time, 10 and 11 bytes still give
    // different editions.
    return {
        .kind = found.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY ? FileKind::Folder : FileKind::Regular,
        .size = static_cast<int64_t>(size),
        .identity = uint64_t{found.nFileIndexHigh} << 32 | found.nFileIndexLow,
        .accessed = secondsFrom(found.ftLastAccessTime),
        .modified = secondsFrom(written),
        .created = secondsFrom(found.ftCreationTime),
        .edition = (uint64_t{written.dwHighDateTime} << 32 | written.dwLowDateTime) * 31 + size,
    };
}

bool takesAnyName() { return false; }

bool setFileTimes(std::string_view path, int64_t accessed, int64_t modified) {
    const Entry entry(widened(path), FILE_WRITE_ATTRIBUTES);
    const FILETIME access = timeFrom(accessed), change = timeFrom(modified);
    // The null pointer leaves the creation time as it is.
    return (entry.isOpen() && SetFileTime(entry.handle, nullptr, &access, &change)) || failed();
}

bool isLink(std::string_view path) {
    WIN32_FIND_DATAW found;
    // A search describes the entry itself, where opening the path would follow the link.
    const HANDLE search = FindFirstFileW(widened(path).c_str(), &found);
    if (search == INVALID_HANDLE_VALUE) return false;
    FindClose(search);
    // Files that a cloud service brings when they are read are reparse points too, but no links.
    return found.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT &&
           (found.dwReserved0 == IO_REPARSE_TAG_SYMLINK || found.dwReserved0 == IO_REPARSE_TAG_MOUNT_POINT);
}

std::string endOfLinks(std::string_view path) {
    // Only the last part of the path is tested; a path that merely leads through a linked folder
    // comes back unchanged.
    if (!isLink(path)) return std::string(path);
    const Entry target(widened(path), 0);
    std::wstring name(32'768, L'\0');
    // A link whose target can't be opened gives an empty name, and so the original path in the
    // end.
    name.resize(target.isOpen() ? GetFinalPathNameByHandleW(target.handle, name.data(), 32'768, 0) : 0);
    constexpr std::wstring_view local = LR"(\\?\)", shared = LR"(\\?\UNC\)";
    // Has to be tested first, since the shorter prefix fits these names too.
    // \\?\UNC\server\share\a becomes \\server\share\a, and \\?\C:\a becomes C:\a.
    if (name.starts_with(shared)) return generic(LR"(\\)" + name.substr(shared.size()));
    return name.starts_with(local) ? generic(name.substr(local.size())) : std::string(path);
}

bool removeEntry(std::string_view path) {
    const std::wstring name = widened(path);
    // The first call refuses files, which the second then deletes. A folder that isn't empty fails
    // in both, and the second one's reason, access denied, becomes EACCES.
    const auto remove = [&] { return RemoveDirectoryW(name.c_str()) || DeleteFileW(name.c_str()); };
    return succeedsInTime(remove, {ERROR_SHARING_VIOLATION});
}

bool isHidden(std::string_view path) {
    const DWORD attributes = GetFileAttributesW(widened(path).c_str());
    // The invalid value has all bits set, so without the first test a missing file would pass for
    // hidden.
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_HIDDEN;
}

bool hideFile(std::string_view path) {
    const std::wstring name = widened(path);
    const DWORD attributes = GetFileAttributesW(name.c_str());
    // The call replaces the whole set of attributes, so the present ones are passed along.
    return (attributes != INVALID_FILE_ATTRIBUTES &&
            SetFileAttributesW(name.c_str(), attributes | FILE_ATTRIBUTE_HIDDEN)) ||
           failed();
}

std::string privateTemporaryFolder() {
    std::error_code error;                                         // where the system names a folder that is missing
    return utf8Path(std::filesystem::temp_directory_path(error));  // each user has one
}

}  // namespace platform

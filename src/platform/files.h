#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

/// Files by UTF-8 path. What std::filesystem does well stays with it: reach it through `filePath`.
/// Functions that fail leave the reason in `errno`.
namespace platform {

/// A path for std::filesystem, and back, with "/" between folders.
std::filesystem::path filePath(std::string_view utf8);
std::string utf8Path(const std::filesystem::path& path);

/// As `fopen`, in binary whatever the mode says; "x" in the mode refuses a file that exists. The file isn't inherited
/// by child processes. Where another program holds it for itself, this waits up to a second.
std::FILE* openFile(std::string_view path, std::string_view mode);

/// As `fseek` and `ftell`, for files of any size. The offset is -1 on failure.
bool seekFile(std::FILE* file, int64_t offset, int origin);
int64_t fileOffset(std::FILE* file);

/// Puts one file in the place of another, in one step: whoever opens `to` finds the old content or all of the new.
/// True when the new content is on disk and will be there after a power cut. `from` must be closed and near `to`.
bool replaceFile(std::string_view from, std::string_view to);

/// Gives a new file the owner and the permissions of the one that it will replace. On Windows it keeps those of its
/// folder.
void inheritAccess(std::string_view newFile, std::string_view replaced);

/// `Missing` is certain. `Other` is also what the system can't tell now: a server is away, or a folder is closed to us.
enum class FileKind { Missing, Regular, Folder, Other };

/// What the system tells of an entry; links are followed. Times are whole seconds since 1970.
struct FileStatus {
    FileKind kind = FileKind::Missing;
    int64_t size = 0;
    uint64_t identity = 0;  ///< the same for all names of one file
    int64_t accessed = 0, modified = 0, created = 0;
    uint64_t edition = 0;  ///< another one after each save, also after two within a second
};
FileStatus fileStatus(std::string_view path);
bool setFileTimes(std::string_view path, int64_t accessed, int64_t modified);

/// Whether a name may hold anything but "/". Windows refuses some characters and names, and drops others.
bool takesAnyName();

/// Whether the entry itself only points to another one, which may be missing.
bool isLink(std::string_view path);
/// Where a chain of links leads; the path itself if it is none, or can't be followed.
std::string endOfLinks(std::string_view path);
/// Deletes a file, an empty folder, or a link without what it points to.
bool removeEntry(std::string_view path);

/// A folder for temporary files in which no other user can put or change anything.
std::string privateTemporaryFolder();

/// Whether listings leave the entry out: the name decides on Linux, an attribute on Windows.
bool isHidden(std::string_view path);
/// Gives the attribute to an entry whose name begins with a dot; on Linux the name is enough.
bool hideFile(std::string_view path);

}  // namespace platform

#pragma once

#include <cstdio>
#include <string>

#include "core/containers/BaseArray.h"
#include "core/io/IOAbstract.h"
#include "core/io/fileNames.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "platform/files.h"

class BaseDate;
class BaseDictionary;
class BaseMutableBuffer;

/// One path of the file system: what stood there when the object was made, and the stream that reads or writes it.
///
/// Paths are generic ones, see `fileNames`. A file belongs to one thread at a time. Static functions that replace a
/// file leave the old one or all of the new, whatever happens meanwhile.
class BaseFile final : public Object<"BaseFile">, public IOAbstract {
public:
    /// What the constructor does with the path. Only the last three open a stream.
    enum OpenMode : uint8_t {
        MustExist = 0,
        CreateIfMissing = 1,
        CreateEmpty = 2,  ///< empties a file that exists
        AnyPath = 3,      ///< accepts what is there, even nothing
        OpenForReading = 4,
        OpenEmpty = 5,        ///< empties a file that exists; for writing and reading
        OpenForAppending = 6  ///< creates a missing file; for writing and reading, from the end on
    };
    /// Flags for `remove`.
    enum RemoveFlag : uint32_t { WithContents = 1, WithEmptyParents = 2 };

    explicit BaseFile(BaseString* path, OpenMode mode = AnyPath);
    ~BaseFile() override;

    /// Whether the open mode did its work; `fileAtPath` returns only valid files.
    bool isValid() const { return isValid_; }
    BaseString* getPath() const;
    BaseString* getName() const;

    // What the object knows of the entry. A device or a socket doesn't exist here

    bool exists() const { return isDirectory() || isRegularFile(); }
    bool isDirectory() const { return status_.kind == platform::FileKind::Folder; }
    bool isRegularFile() const { return status_.kind == platform::FileKind::Regular; }
    bool isHidden() const;
    bool isDotOrDotDot() const;
    BaseDate* modificationDate() const;
    /// "fa_name", "fa_type" ("ft_reg", "ft_dir" or "ft_spc"), "fa_size", and the dates "fa_cdate" (creation),
    /// "fa_mdate" (modification) and "fa_adate" (access).
    BaseDictionary* attributes();
    /// Takes the dates of access and modification from such a dictionary.
    void setFileDatesFromAttributes(BaseDictionary* attributes);

    // Reading and writing

    /// True also when a stream is open already. Never creates a file.
    bool openExisting(bool readOnly);
    /// Skips a UTF-8 byte-order mark at the start of the file; `getNextBytes` delivers it.
    bool readIO(void* buffer, std::size_t& size) override;
    bool writeIO(const void* bytes, std::size_t size) override;
    bool flush() override;
    /// A position behind the end is fine.
    bool skip(int64_t count) override;
    int64_t getOffset() override { return stream_ ? position_ : -1; }
    bool setOffset(int64_t position) override;
    int64_t getLength() override;

    /// The next bytes of the stream, valid until the next call. Returns their number, 0 at the end and after an error.
    std::size_t getNextBytes(const uint8_t*& bytes, std::size_t max);
    /// All of the file without a byte-order mark, or null.
    BaseMutableBuffer* getContents();
    bool appendContentOfFile(BaseFile* other);
    /// Writes from the current position, the start of a file that wasn't open, and closes. What stands behind remains.
    bool writeBufferToFile(BaseBuffer* buffer);
    /// Cuts the file or extends it with zeros. Only while no stream is open.
    bool setLength(int64_t size);

    /// Opens a new file beside this one, which stays as it is until `commitAtomicWrite` puts the new one in its place.
    /// What a resumable write left behind is found again by the next one.
    bool beginAtomicWrite(bool resumable);
    /// Closes the stream, after an atomic write with the new content in place and safely on disk. False when anything
    /// went wrong since the file was opened; then the old content is still there.
    bool commitAtomicWrite();

    /// Closes and deletes. False for a folder with contents, unless the flags say to delete them.
    bool remove(uint32_t flags = 0);
    void setDeleteOnDestroy(bool deletes) { deletesOnDestroy_ = deletes; }

    // Folders

    /// Names in alphabetical order, "." and ".." included unless hidden ones are skipped.
    BaseTypedArray<BaseString>* contentsOfDirectory(bool skipHidden);
    BaseTypedArray<BaseDictionary>* attributesOfDirectoryContents(bool skipHidden);

    // By path

    static BaseFile* fileAtPath(BaseString* path, OpenMode mode);
    static bool fileExistsAtPath(BaseString* path);
    static BaseMutableBuffer* contentsAtPath(BaseString* path);
    /// What a link leads to is replaced, and the link stays. So do the permissions.
    static bool writeStringToFile(BaseString* path, BaseString* string);
    static bool writeBufferToPath(BaseString* path, BaseBuffer* buffer);
    /// True when the folder is there afterwards.
    static bool createDirectoryAtPath(BaseString* path, bool recursive);
    static bool deleteFile(BaseString* path, uint32_t flags = 0);
    /// Also for folders, and between volumes. The source stays where it is unless all of it arrived.
    static bool movePath(BaseString* source, BaseString* destination);
    static bool copyFile(BaseString* source, BaseString* destination);
    /// Hides the entry when its name begins with a dot.
    static void hideIfDotName(BaseString* path);

    // Folder trees. Links are followed, but to delete one never touches what it points to

    /// Refuses a destination inside the source.
    static bool copyDirectoryContents(BaseString* source, BaseString* destination);
    static bool moveDirectoryContents(BaseString* source, BaseString* destination);
    static bool deleteDirectoryContents(BaseString* folder);

    // Temporary files and queries

    static BaseString* temporaryDirectory();
    /// A random path; nothing stands there yet.
    static BaseString* temporaryFilePath(BaseString* suffix);
    /// An empty file that is deleted with the object.
    static BaseFile* createTemporaryFile(BaseString* suffix);
    /// "name.extension" in the folder, or the first of "name 1.extension", "name 2.extension" ... that is free.
    static BaseString* uniquePath(BaseString* folder, BaseString* name, BaseString* extension);
    /// The names in a folder that match the last component of the pattern, where "*" and "?" stand for any characters.
    static BaseTypedArray<BaseString>* findFilesWithPattern(BaseString* pattern);
    static int64_t fileSizeAtPath(BaseString* path);         ///< -1 when missing
    static double modificationTimeAtPath(BaseString* path);  ///< seconds since 1970; 0 when missing
    static uint64_t editionAtPath(BaseString* path);         ///< another one after each save; 0 when missing
    /// In bytes, for this user, where the path lies or will lie. All bits set for unknown.
    static uint64_t availableDiskCapacity(BaseString* path);
    /// The key under which connections to one file are shared.
    static BaseString* fileIdentifier(BaseString* path) { return path; }
    static BaseString* fullPath(BaseString* path);

    static BaseString* genericFileNameToOS(BaseString* name);
    static BaseString* genericPathToOS(BaseString* path);

    Retained<BaseObject> context;  ///< travels with the attributes as "fa_ctx"
    int64_t resumeOffset = 0;      ///< likewise as "fa_to", if positive

private:
    enum class Transfer : uint8_t { None, Read, Write };

    const std::string& openPath() const { return atomicPath_.empty() ? path_ : atomicPath_; }
    bool openStream(const std::string& path, std::string_view mode);
    bool closeStream();
    bool createEmptyFile();
    void passByteOrderMark();
    std::size_t readBytes(void* buffer, std::size_t size);
    /// The C library wants a seek between reading and writing.
    void turnTo(Transfer transfer);
    static bool replaceContents(BaseString* path, const void* bytes, std::size_t size);

    const std::string path_;  ///< as the system knows it
    std::string atomicPath_;  ///< where an atomic write collects the new content
    platform::FileStatus status_;
    std::FILE* stream_ = nullptr;
    int64_t position_ = 0;
    Transfer lastTransfer_ = Transfer::None;
    bool hasFailed_ = false;  ///< a write since the stream was opened
    bool isResumable_ = false;
    bool isValid_ = false;
    bool deletesOnDestroy_ = false;
    Retained<BaseMutableBuffer> chunk_;
};

inline BaseFile* castToBaseFile(BaseObject* object) { return cast<BaseFile>(object); }

/// As `fopen`, for a generic path.
std::FILE* fopenUTF8(const char* path, const char* mode);

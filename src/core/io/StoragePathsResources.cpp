// Resources: files that travel with the program or inside the library.

#include <minizip/unzip.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/text/paths.h"
#include "core/values/BaseMutableBuffer.h"
#include "platform/module_resources.h"
#include "platform/process.h"

namespace {

/// The ZIP archive that a host may append to its program. Stays open as long as the process lives.
class ZipWrapper {
public:
    static ZipWrapper& shared() {
        static ZipWrapper& instance = *new ZipWrapper(platform::executablePath());
        return instance;
    }

    /// Null when there is no such entry, or when it is damaged.
    BaseBuffer* contentOf(const char* name) {
        const std::lock_guard lock(mutex_);  // an archive has one current entry
        if (!archive_ || unzLocateFile(archive_, name, caseSensitive) != UNZ_OK) return nullptr;
        unz_file_info64 info;
        if (unzGetCurrentFileInfo64(archive_, &info, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK) return nullptr;
        if (unzOpenCurrentFile(archive_) != UNZ_OK) return nullptr;
        auto* content = make<BaseMutableBuffer>();
        const bool isRead = readCurrentFile(content, info.uncompressed_size);
        return unzCloseCurrentFile(archive_) == UNZ_OK && isRead ? content : nullptr;
    }

private:
    static constexpr int caseSensitive = 1;

    explicit ZipWrapper(const std::string& path) {
        zlib_filefunc64_def functions;
        fill_fopen64_filefunc(&functions);
        functions.zopen64_file = [](void*, const void* name, int) -> void* {
            return platform::openFile(static_cast<const char*>(name), "rb");
        };
        archive_ = unzOpen2_64(path.c_str(), &functions);
    }

    /// Grows with what arrives: the size in the archive may be wrong.
    bool readCurrentFile(BaseMutableBuffer* content, uint64_t size) {
        char chunk[65536];
        int count;
        while ((count = unzReadCurrentFile(archive_, chunk, sizeof chunk)) > 0)
            if (!content->appendBytes(chunk, static_cast<std::size_t>(count))) return false;
        return count == 0 && content->length() == size;
    }

    std::mutex mutex_;
    unzFile archive_ = nullptr;
};

/// The copies of embedded resources in the temporary folder. Their names carry a digest of the content, so a new
/// version of a resource gets a new file and an old file is used again, if it holds what its name says.
class ResourceCopies {
public:
    static ResourceCopies& shared() {
        static ResourceCopies& instance = *new ResourceCopies();
        return instance;
    }

    /// The copy that this process found before, if it is still there: no digest is needed then.
    BaseString* knownCopyOf(BaseString* name) {
        const std::lock_guard lock(mutex_);
        const auto known = copies_.find(name->view());
        if (known == copies_.end() || !known->second.isThere()) return nullptr;
        return BaseObject::retainAutorelease(known->second.path.get());
    }

    /// The copy of an earlier start, if the temporary folder has it. It is known by its content: to compare that takes
    /// a tenth of the time of a digest.
    BaseString* earlierCopyOf(BaseString* name, std::span<const uint8_t> bytes) {
        BaseString* folder = StoragePaths::temporaryDirectory();
        BaseString* beginning = formatted("%S_", name->stringByDeletingPathExtension());
        BaseString* end = formatted(".%S", name->pathExtension());
        constexpr std::size_t digestLength = 32;
        for (BaseString* file : *makeRetained<BaseFile>(folder)->contentsOfDirectory(false)) {
            const bool isCopy = file->length() == beginning->length() + digestLength + end->length() &&
                                file->hasPrefix(beginning) && file->hasSuffix(end);
            BaseString* path = isCopy ? formatted("%S%P", folder, file) : nullptr;
            if (path && holds(bytes, path)) return remember(path, name, bytes);
        }
        return nullptr;
    }

    /// The path, in the folder of caches if the temporary one can't take it. Null when neither can.
    BaseString* copyAs(BaseString* fileName, BaseString* name, std::span<const uint8_t> bytes) {
        BaseString* path = copyTo(formatted("%S%P", StoragePaths::temporaryDirectory(), fileName), name, bytes);
        if (path || StoragePaths::cacheDirectory()->isEmpty()) return path;
        return copyTo(formatted("%S%P", StoragePaths::cacheDirectory(), fileName), name, bytes);
    }

private:
    BaseString* copyTo(BaseString* path, BaseString* name, std::span<const uint8_t> bytes) {
        if (!holds(bytes, path) && !write(bytes, path)) {
            logError("Cannot copy infile resource '%S' to temporary file '%S'", name, path);
            return nullptr;
        }
        return remember(path, name, bytes);
    }

    BaseString* remember(BaseString* path, BaseString* name, std::span<const uint8_t> bytes) {
        logDebug("Resource '%S' returned as temporary file '%S'", name, path);
        const std::lock_guard lock(mutex_);
        copies_.insert_or_assign(std::string(name->view()), Copy{path, static_cast<int64_t>(bytes.size())});
        return path;
    }

    struct Copy {
        Retained<BaseString> path;
        int64_t length;
        bool isThere() const { return BaseFile::fileSizeAtPath(path) == length; }
    };

    static bool holds(std::span<const uint8_t> bytes, BaseString* path) {
        if (BaseFile::fileSizeAtPath(path) != static_cast<int64_t>(bytes.size())) return false;
        BaseAutoreleaseInstance pool;
        BaseBuffer* content = BaseFile::contentsAtPath(path);
        return content && std::ranges::equal(bytes, std::span(content->bytes(), content->length()));
    }

    /// Others may want the same copy at this moment: it appears at once and whole.
    static bool write(std::span<const uint8_t> bytes, BaseString* path) {
        BaseAutoreleaseInstance pool;
        BaseString* ownName = BaseFile::temporaryFilePath(path->pathExtension())->lastPathComponent();
        BaseString* ownPath = path->stringByReplacingLastPathComponent(ownName);
        const auto file = makeRetained<BaseFile>(ownPath, BaseFile::OpenEmpty);
        if (file->writeIO(bytes.data(), bytes.size()) && file->commitAtomicWrite() && BaseFile::movePath(ownPath, path))
            return true;
        file->remove();  // a part of it would take the last room on a full disk
        return false;
    }

    std::mutex mutex_;
    std::map<std::string, Copy, std::less<>> copies_;  ///< by resource
};

/// A resource as a file in the folder of resources, or null.
BaseString* fileInResourcesFolder(BaseString* name) {
    BaseString* folder = StoragePaths::existingPathForKey("sp_path_key_resources_folder"_S);
    BaseString* path = folder ? folder->stringByAppendingPathComponent(name) : nullptr;
    if (!BaseFile::fileExistsAtPath(path)) return nullptr;
    logDebug("Found file resource '%S' at '%S'", name, path);
    return path;
}

}  // namespace

BaseString* StoragePaths::filePathFromResources(BaseString* name) {
    if (BaseString::getLength(name) == 0) {
        logWarning("Empty resource name.");
        return nullptr;
    }
    ResourceCopies& copies = ResourceCopies::shared();
    if (BaseString* path = copies.knownCopyOf(name)) return path;

    BaseString* extension = name->pathExtension();
    if (auto* entry = findResourceInsideExeZipFile(name)) {
        BaseString* copy = formatted("Res_%S.%S", BaseMD5::md5HexOfBuffer(entry), extension);
        return copies.copyAs(copy, name, {entry->bytes(), entry->length()});
    }
    if (const auto bytes = findResourceInsideFile(name); bytes.data()) {
        if (BaseString* path = copies.earlierCopyOf(name, bytes)) return path;
        BaseString* digest = BaseMD5::md5HexOfBytes(bytes.data(), bytes.size());
        BaseString* copy = formatted("%S_%S.%S", name->stringByDeletingPathExtension(), digest, extension);
        return copies.copyAs(copy, name, bytes);
    }
    if (BaseString* path = fileInResourcesFolder(name)) return path;
    logError("Cannot find resource %S", name);
    return nullptr;
}

BaseBuffer* StoragePaths::bufferFromResources(BaseString* name) {
    if (auto* entry = findResourceInsideExeZipFile(name)) return entry;
    if (const auto bytes = findResourceInsideFile(name); bytes.data())
        return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
    return BaseFile::contentsAtPath(filePathFromResources(name));
}

BaseBuffer* StoragePaths::findResourceInsideExeZipFile(BaseString* name) {
    return name ? ZipWrapper::shared().contentOf(name->utf8()) : nullptr;
}

std::span<const uint8_t> StoragePaths::findResourceInsideFile(BaseString* name) {
    const auto bytes = platform::moduleResource(orEmpty(name)->stringByReplacingByte(' ', '_')->view());
    if (bytes.data()) logDebug("Loaded DLL resource '%S' of length %u", name, bytes.size());
    return bytes;
}

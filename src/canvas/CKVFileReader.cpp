/*
 * Reads a regular file through one owned handle, which `open` replaces and which measuring and
 * reading share.
 */
#include "canvas/CKVFileReader.h"

#include "core/text/BaseString.h"
#include "platform/files.h"

bool CKVFileReader::open(const char16_t* path) {
    // The old file is closed first, so a failed call leaves none open.
    close();
    if (!path) return false;
    BaseAutoreleaseInstance pool;
    const std::string_view name = BaseString::stringWithUTF16(path)->view();
    if (platform::fileStatus(name).kind != platform::FileKind::Regular) return false;
    file_.reset(platform::openFile(name, "r"));
    return file_ != nullptr;
}

uint32_t CKVFileReader::size() const {
    if (!file_) return 0;
    const int64_t position = platform::fileOffset(file_.get());
    // The end's offset is the size. Going back afterwards lets the next `read` continue where the
    // last one stopped.
    platform::seekFile(file_.get(), 0, SEEK_END);
    const int64_t size = platform::fileOffset(file_.get());
    platform::seekFile(file_.get(), position, SEEK_SET);
    return size < 0 ? 0 : static_cast<uint32_t>(size);
}

uint32_t CKVFileReader::read(void* buffer, uint32_t count) {
    return file_ ? static_cast<uint32_t>(std::fread(buffer, 1, count, file_.get())) : 0;
}

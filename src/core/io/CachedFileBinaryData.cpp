#include "core/io/CachedFileBinaryData.h"

#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

BaseBuffer* CachedFileBinaryData::getFileBinaryData(BaseString* path) {
    static std::mutex mutex;  // held while a file is read, so that it is read once
    static BaseDictionary& contents = *new BaseDictionary();
    static std::size_t footprint = 0;

    if (!path) return nullptr;
    const std::lock_guard lock(mutex);
    if (auto* known = contents.objectForKey<BaseBuffer>(path)) return known;
    BaseBuffer* read = BaseFile::contentsAtPath(path);
    if (!read) return nullptr;
    contents.setObjectForKey(read, path);
    footprint += read->length();
    logInfo("Cached binary data of file: %s (mem footprint: %d bytes)", path, footprint);
    return read;
}

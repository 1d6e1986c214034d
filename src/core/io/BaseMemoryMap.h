#pragma once

#include "core/io/fileNames.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"
#include "platform/memory_map.h"

/// A whole file as memory, while the object lives.
class BaseMemoryMap final : public Object<"BaseMemoryMap"> {
public:
    BaseMemoryMap(BaseString* path, bool readOnly)
        : map_(fileNames::pathOnDisk(orEmpty(path)->view()),
               readOnly ? platform::MemoryMap::ReadOnly : platform::MemoryMap::ReadWrite) {}

    /// Null when the file can't be mapped: it is missing, empty or in use. Read-only maps must not be written to.
    uint8_t* bytes() const { return map_.bytes; }
    uint64_t length() const { return map_.length; }

private:
    const platform::MemoryMap map_;
};

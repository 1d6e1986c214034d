#pragma once

#include <mutex>

#include "core/formats/BasePackageIndex.h"
#include "core/values/BaseBuffer.h"

class BaseFile;

/// A package with a binary index, which stays in memory: many files in one, read by their paths. Any thread may read.
class BaseReadOnlyPackage final : public Object<"BaseReadOnlyPackage"> {
public:
    /// Null for a file that is no such package.
    static BaseReadOnlyPackage* packageAtPath(BaseString* path);

    /// The bytes of an entry, or null when there is none, or when they can't be read.
    BaseBuffer* findRecord(BaseString* entryPath);
    /// In the order of the index.
    BaseTypedArray<BaseString>* entryNames();
    /// Null unless all the bytes are there. Counted from the start of the file.
    BaseBuffer* dataAtOffset(uint64_t offset, uint64_t size);

    BaseDictionary* metadata() { return metadata_; }
    /// Tells editions of a package apart: a hash of its entries' names, places and sizes.
    uint64_t fingerprint() const;

private:
    bool open(BaseFile* file);
    packageIndex::Record recordAt(uint64_t i) const;

    std::mutex reading_;  ///< the file has one position
    Retained<BaseFile> file_;
    Retained<BaseDictionary> metadata_;
    Retained<BaseBuffer> index_;  ///< the records
    uint64_t count_ = 0;
    uint64_t payloadStart_ = 0;  ///< the offsets of entries count from here
};

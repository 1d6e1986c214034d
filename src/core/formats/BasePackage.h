#pragma once

#include "core/formats/BasePackageIndex.h"
#include "core/formats/BaseSerializer.h"

class BaseMutableBuffer;
class SQLWrapper;

/// One file that carries many, such as map tiles, which are read by their paths.
///
/// The package brings an index of its entries along, or gets one when it is opened: a table in a database, a binary
/// index, or both. It belongs to one thread; where several read, there is `BaseReadOnlyPackage`.
class BasePackage final : public Object<"BasePackage">, private BaseSerializerDelegate {
public:
    /// What is built for a package without an index.
    enum IndexKind : uint8_t { Database = 0, Binary = 1, DatabaseAndBinary = 2 };

    /// A package that can't be opened logs why and has no metadata. `ignoreStoredIndexSize` passes over a binary index
    /// in the file; `verifyPayload` reads all entries once.
    BasePackage(BaseString* path, bool ignoreStoredIndexSize, bool verifyPayload, IndexKind indexKind,
                bool inMemoryIndex);
    ~BasePackage() override;

    BaseDictionary* metadata() { return metadata_; }
    /// Null for an entry that the index doesn't know, or whose bytes can't all be read.
    BaseMutableBuffer* contentsOfFile(BaseString* entryPath, bool useBinaryIndex);
    /// Nothing can be read from then on.
    bool close();

    /// The MD5 of an index that the package brought along; null for others.
    BaseString* indexDigest() { return indexDigest_; }

private:
    bool readMetadata();
    bool hasReadablePayload();
    bool openIndex(bool ignoreStoredIndexSize, bool inMemory);
    bool openStoredIndex();
    bool openEmbeddedDatabase();
    bool openDatabase(BaseString* path);
    bool createIndexDB(bool inMemory);
    bool indexPackage(bool inMemory);
    bool writeBinaryIndex();
    BaseArray* readPayload(BaseSerializerDelegate* delegate);
    std::optional<packageIndex::Place> placeOf(BaseString* entryPath, bool useBinaryIndex);
    BaseString* temporaryFolder();

    BaseString* getPathForIncommingFile(BaseDictionary* attributes) override;
    void serializationProgress(uint64_t, uint64_t) override {}

    const Retained<BaseString> path_;
    const IndexKind indexKind_;
    Retained<BaseFile> file_;  ///< null when the package is unusable
    Retained<BaseDictionary> metadata_;
    int64_t payloadStart_ = 0;  ///< the offsets of entries count from here
    Retained<SQLWrapper> indexDatabase_;
    Retained<BasePackageIndex> binaryIndex_;
    Retained<BaseString> indexDigest_;
    Retained<BaseString> temporaryFolder_;  ///< of files that live as long as the package is open
};

/*
 * Opens a package that holds serialized metadata followed by a serialized payload, and reads
 * single entries out of it by path. Opening reads the metadata first, because it says where an
 * index may be and because the payload begins where it ends. If no index that came along can be
 * used, the payload is walked once, and a callback for each entry fills a database, a binary index
 * or both. A read then looks up offset and size in one of them and fetches the bytes from the
 * package file.
 */
#include "core/formats/BasePackage.h"

#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

/// Where the metadata says that the index is.
enum IndexMode { NotStored = 0, InPackage = 1, BesidePackage = 2 };

}  // namespace

// The steps depend on each other from left to right: the payload check and the index both need
// payloadStart_ and the metadata. After a failure, close drops file_, by which contentsOfFile
// recognises an unusable package.
BasePackage::BasePackage(BaseString* path, bool ignoreStoredIndexSize, bool verifyPayload, IndexKind indexKind,
                         bool inMemoryIndex)
    : path_(path), indexKind_(indexKind) {
    BaseAutoreleaseInstance pool;
    file_ = make<BaseFile>(path);
    const bool isUsable =
        readMetadata() && (!verifyPayload || hasReadablePayload()) && openIndex(ignoreStoredIndexSize, inMemoryIndex);
    if (!isUsable) close();
}

BasePackage::~BasePackage() { close(); }

// The indexes are let go before their folder is deleted, because index.db, index.bin or an
// extracted database may lie in it. A second call, such as the one from the destructor, finds
// nothing left to do.
bool BasePackage::close() {
    indexDatabase_ = nullptr;
    binaryIndex_ = nullptr;
    file_ = nullptr;
    if (temporaryFolder_) BaseFile::deleteFile(temporaryFolder_, BaseFile::WithContents);
    temporaryFolder_ = nullptr;
    return true;
}

// Created on first use, so a package whose index is read in place leaves no folder behind.
BaseString* BasePackage::temporaryFolder() {
    if (!temporaryFolder_) {
        temporaryFolder_ = BaseFile::temporaryFilePath("package"_S);
        BaseFile::createDirectoryAtPath(temporaryFolder_, false);
    }
    return temporaryFolder_;
}

bool BasePackage::readMetadata() {
    if (!file_->exists()) {
        logError("unable to open package, package file '%S' does not exist", path_.get());
        return false;
    }
    if (!file_->openExisting(true)) {
        logError("unable to open package file '%S', an unknown error occured", path_.get());
        return false;
    }
    const auto serializer = makeRetained<BaseSerializer>(file_.get());
    serializer->setMode(BaseSerializer::IndexFiles);
    metadata_ = castToBaseDictionary(serializer->unserializeObjectFromIO());
    // The payload follows the metadata directly, so the position after reading the one is the
    // start of the other.
    payloadStart_ = file_->getOffset();
    if (!metadata_) logError("unable to open package, metadata not found");
    return metadata_.get();
}

/// The entries without their bytes; the delegate hears of each.
BaseArray* BasePackage::readPayload(BaseSerializerDelegate* delegate) {
    file_->setOffset(payloadStart_);
    const auto serializer = makeRetained<BaseSerializer>(file_.get(), delegate);
    serializer->setMode(BaseSerializer::IndexFiles);
    return castToBaseArray(serializer->unserializeObjectFromIO());
}

bool BasePackage::hasReadablePayload() {
    BaseArray* payload = readPayload(nullptr);
    if (payload)
        logInfo("%u files in package", payload->count());
    else
        logError("unable to open package, payload not found");
    return payload;
}

// Finding an index

bool BasePackage::openIndex(bool ignoreStoredIndexSize, bool inMemory) {
    // An index that came along is preferred, and each failed attempt falls through to the next,
    // down to building one. ignoreStoredIndexSize skips only the binary index; an embedded
    // database is still tried.
    const int32_t mode = metadata_->intForKey("package_index_mode"_S);
    if (mode == BesidePackage) {
        BaseString* path = formatted("%S.pidx", path_.get());
        if (BaseFile::fileExistsAtPath(path) && openDatabase(path)) return true;
    }
    if (mode == InPackage && !ignoreStoredIndexSize && openStoredIndex()) return true;
    if (mode == InPackage && openEmbeddedDatabase()) return true;
    if (indexPackage(inMemory)) return true;
    logError("unable to create package index");
    return false;
}

bool BasePackage::openStoredIndex() {
    const int64_t size = metadata_->longLongForKey("package_bin_index_size"_S);
    // The binary index occupies the last bytes of the file: with a length of 10000 and a size of
    // 1200 it begins at 8800. A size that is not positive, or that leaves no room for anything
    // else, is refused.
    if (size <= 0 || size >= file_->getLength() || !file_->setOffset(file_->getLength() - size)) return false;
    binaryIndex_ = BasePackageIndex::indexInFile(file_);
    indexDigest_ = binaryIndex_ ? binaryIndex_->digest() : nullptr;
    return binaryIndex_.get();
}

/// A database that travels inside the metadata.
bool BasePackage::openEmbeddedDatabase() {
    // Reads the metadata again from the beginning, this time without the IndexFiles mode and with
    // a destination folder, so that the database becomes a file of its own that can be opened by
    // path.
    if (!metadata_->containsKey("package_index_file"_S) || !file_->setOffset(0)) return false;
    const auto serializer = makeRetained<BaseSerializer>(file_.get());
    serializer->setDestinationFolder(temporaryFolder());
    // An empty dictionary in place of null lets the lookup below fail in the ordinary way.
    BaseDictionary* extracted = orEmpty(castToBaseDictionary(serializer->unserializeObjectFromIO()));
    auto* database = extracted->objectForKey<BaseFile>("package_index_file"_S);
    if (!database || !openDatabase(database->getPath())) return false;
    indexDigest_ = BaseMD5::md5HexOfFile(database->getPath());
    return true;
}

bool BasePackage::openDatabase(BaseString* path) {
    indexDatabase_ = SQLWrapper::open(path, SQLMode::ReadOnly);
    if (indexDatabase_) logInfo("Index found at %S", path);
    return indexDatabase_.get();
}

// Building an index

bool BasePackage::createIndexDB(bool inMemory) {
    // indexKind_ matters only here, when an index has to be built. Binary returns before a
    // database is made, and inMemory affects the database alone: a binary index is written to the
    // temporary folder in any case.
    binaryIndex_ = indexKind_ == Database ? nullptr : make<BasePackageIndex>();
    if (indexKind_ == Binary) return true;
    BaseString* path = inMemory ? ":memory:"_S : formatted("%S/index.db", temporaryFolder());
    // The transaction stays open: nobody but this connection needs the table.
    indexDatabase_ = SQLWrapper::openWithCreationQuery(
        path, SQLMode::ReadWrite,
        "BEGIN; CREATE TABLE files (fileid INTEGER PRIMARY KEY, filepath TEXT, fo_pk INTEGER, fa_size INTEGER);"_S);
    if (indexDatabase_)
        logInfo("Index created in %S", inMemory ? "memory"_S : path);
    else
        logError("Failed to create index DB");
    return indexDatabase_.get();
}

bool BasePackage::indexPackage(bool inMemory) {
    if (!createIndexDB(inMemory)) return false;
    // Passing this as the delegate makes the serializer call getPathForIncommingFile, which fills
    // the indexes while the payload is read.
    BaseArray* payload = readPayload(this);
    // The index on filepath is created after the rows are in, which costs less than updating it
    // with every insert. Without a database there is nothing to do, and that counts as success.
    const bool isIndexed =
        !indexDatabase_ || indexDatabase_->executeQuery("CREATE INDEX IF NOT EXISTS files_path ON files(filepath)"_S);
    if (!payload || !isIndexed) {
        logError("unable to index package, invalid package (files array is missing)");
        return false;
    }
    if (binaryIndex_ && !writeBinaryIndex()) return false;
    logInfo("Package indexed successfully : found %u files", payload->count());
    return true;
}

bool BasePackage::writeBinaryIndex() {
    BaseString* path = formatted("%S/index.bin", temporaryFolder());
    BaseFile* file = BaseFile::fileAtPath(path, BaseFile::OpenEmpty);
    if (!file) return false;
    // A failed write becomes an ordinary false, so the constructor closes the package.
    try {
        binaryIndex_->writeToStream(file, false);
    } catch (const IOException& exception) {
        logError("%s", exception.getDescription());
        return false;
    }
    // From here on the index is tied to the file it was written to, which lasts until close
    // deletes the folder.
    binaryIndex_->setFile(file);
    logInfo("Created index at %S", path);
    return file->flush();
}

/// Records an entry while the package is indexed.
BaseString* BasePackage::getPathForIncommingFile(BaseDictionary* attributes) {
    BaseString* entryPath =
        formatted("%P%P", attributes->stringForKey("fa_ctx"_S, ""_S), attributes->stringForKey("fa_name"_S, ""_S));
    // The path is put together from fa_ctx and fa_name, and both indexes receive the same path,
    // offset and size, so a lookup gives the same place in either.
    const int64_t offset = attributes->longLongForKey("fo_pk"_S), size = attributes->longLongForKey("fa_size"_S);
    if (binaryIndex_) binaryIndex_->addRecord(entryPath, static_cast<uint64_t>(offset), static_cast<uint64_t>(size));
    if (indexDatabase_)
        indexDatabase_->executeQuery("INSERT INTO files (filepath,fo_pk,fa_size) VALUES (?,?,?);"_S, entryPath, offset,
                                     size);
    return ""_S;
}

// Reading

std::optional<packageIndex::Place> BasePackage::placeOf(BaseString* entryPath, bool useBinaryIndex) {
    // The binary index answers when it is asked for or when there is no database. A request for it
    // where none exists goes to the database instead.
    if (binaryIndex_ && (useBinaryIndex || !indexDatabase_)) {
        BaseIndexRecord* record = binaryIndex_->findRecord(entryPath);
        return record ? std::optional<packageIndex::Place>({record->offset, record->size}) : std::nullopt;
    }
    // The values start at -1 so that a column left unset is refused like a negative one, which
    // would turn into a huge number when made unsigned.
    int64_t offset = -1, size = -1;
    const bool isFound =
        indexDatabase_ && indexDatabase_->executeQuery("SELECT fo_pk,fa_size FROM files WHERE filepath=? LIMIT 1;"_S,
                                                       entryPath, &offset, &size);
    if (!isFound || offset < 0 || size < 0) return {};
    return packageIndex::Place{static_cast<uint64_t>(offset), static_cast<uint64_t>(size)};
}

BaseMutableBuffer* BasePackage::contentsOfFile(BaseString* entryPath, bool useBinaryIndex) {
    if (!file_ || !entryPath) return nullptr;
    BaseAutoreleaseInstance pool;
    const auto place = placeOf(entryPath, useBinaryIndex);
    const auto payloadSize = static_cast<uint64_t>(file_->getLength() - payloadStart_);
    // Compares by subtraction because offset plus size could overflow. With 1000 bytes available,
    // offset 900 and size 200 are refused, since only 100 remain; the first comparison keeps the
    // subtraction from going below zero. The limit is the end of the file, so it includes a binary
    // index stored there.
    if (!place || place->offset > payloadSize || place->size > payloadSize - place->offset) return nullptr;
    auto* contents = make<BaseMutableBuffer>(place->size);
    contents->setLength(place->size);
    // The length is confirmed before reading, because readFully puts place->size bytes into the
    // buffer. The offset is set anew for each read, since file_ is also used for the metadata, the
    // payload walk and a stored index.
    const bool isRead = contents->length() == place->size &&
                        file_->setOffset(payloadStart_ + static_cast<int64_t>(place->offset)) &&
                        file_->readFully(contents->mutableBytes(), place->size);
    return isRead ? pool.keep(contents) : nullptr;
}

#include "core/formats/BaseReadOnlyPackage.h"

#include <algorithm>

#include "core/formats/BaseCRC64.h"
#include "core/formats/BaseSerializer.h"
#include "core/formats/byteOrder.h"
#include "core/io/BaseFile.h"

using packageIndex::countSize, packageIndex::recordSize;

BaseReadOnlyPackage* BaseReadOnlyPackage::packageAtPath(BaseString* path) {
    BaseAutoreleaseInstance pool;
    BaseFile* file = BaseFile::fileAtPath(path, BaseFile::OpenForReading);
    auto* package = make<BaseReadOnlyPackage>();
    return file && package->open(file) ? pool.keep(package) : nullptr;
}

bool BaseReadOnlyPackage::open(BaseFile* file) {
    file_ = file;
    const auto serializer = makeRetained<BaseSerializer>(file);
    serializer->setMode(BaseSerializer::IndexFiles);
    metadata_ = castToBaseDictionary(serializer->unserializeObjectFromIO());
    if (!metadata_ || metadata_->intForKey("package_index_mode"_S) != 1) return false;
    payloadStart_ = static_cast<uint64_t>(file->getOffset());

    const auto length = static_cast<uint64_t>(file->getLength());
    const auto indexSize = static_cast<uint64_t>(metadata_->longLongForKey("package_bin_index_size"_S));
    if (indexSize < countSize || indexSize > length) return false;
    BaseBuffer* count = dataAtOffset(length - indexSize, countSize);
    if (!count) return false;
    count_ = byteOrder::littleEndian<uint64_t>(count->bytes());
    if ((indexSize - countSize) % recordSize != 0 || (indexSize - countSize) / recordSize != count_) return false;
    index_ = dataAtOffset(length - indexSize + countSize, indexSize - countSize);
    return index_.get();
}

packageIndex::Record BaseReadOnlyPackage::recordAt(uint64_t i) const {
    packageIndex::Record record;
    std::copy_n(index_->bytes() + i * recordSize, recordSize, record.begin());
    return record;
}

BaseBuffer* BaseReadOnlyPackage::findRecord(BaseString* entryPath) {
    if (!entryPath) return nullptr;
    const auto place =
        packageIndex::find(entryPath->view(), count_, [this](uint64_t i) { return std::optional(recordAt(i)); });
    if (!place || place->offset > UINT64_MAX - payloadStart_) return nullptr;
    return dataAtOffset(payloadStart_ + place->offset, place->size);
}

BaseTypedArray<BaseString>* BaseReadOnlyPackage::entryNames() {
    auto* names = make<BaseTypedArray<BaseString>>();
    for (uint64_t i = 0; i < count_; ++i) {
        const packageIndex::Record record = recordAt(i);
        const std::string_view name = packageIndex::nameOf(record);
        names->addObject(str(name.substr(0, name.find_last_not_of(std::string_view("\0 ", 2)) + 1)));
    }
    return names;
}

uint64_t BaseReadOnlyPackage::fingerprint() const {
    uint64_t hash = 0;
    crc64UpdateWithValues(hash, index_);
    return hash;
}

BaseBuffer* BaseReadOnlyPackage::dataAtOffset(uint64_t offset, uint64_t size) {
    std::lock_guard lock(reading_);
    const auto length = static_cast<uint64_t>(file_->getLength());
    if (offset > length || size > length - offset || !file_->setOffset(static_cast<int64_t>(offset))) return nullptr;
    return BaseBuffer::bufferWithFiller(size, [&](uint8_t* bytes) { return file_->readFully(bytes, size); });
}

#include "core/formats/BasePackageIndex.h"

#include <algorithm>

#include "core/formats/BaseMD5.h"
#include "core/formats/byteOrder.h"
#include "core/io/BaseFile.h"
#include "core/logging/BaseException.h"

namespace packageIndex {

Record record(std::string_view path, const Place& place) {
    Record result{};
    std::copy_n(path.begin(), std::min(path.size(), nameSize), result.begin());
    byteOrder::writeLittleEndian(place.offset, &result[nameSize]);
    byteOrder::writeLittleEndian(place.size, &result[nameSize + 8]);
    return result;
}

std::string_view nameOf(const Record& record) { return {reinterpret_cast<const char*>(record.data()), nameSize}; }

Place placeOf(const Record& record) {
    return {byteOrder::littleEndian<uint64_t>(&record[nameSize]),
            byteOrder::littleEndian<uint64_t>(&record[nameSize + 8])};
}

}  // namespace packageIndex

using packageIndex::recordSize;

bool BaseIndexRecord::isEqualTyped(BaseObject* other) {
    return objectsAreEqual(key, static_cast<BaseIndexRecord*>(other)->key);
}

int BaseIndexRecord::compare(BaseObject* other) {
    auto* record = cast<BaseIndexRecord>(other);
    return record ? compareObjects(key, record->key) : BaseObject::compare(other);
}

BasePackageIndex* BasePackageIndex::indexInFile(BaseFile* file) {
    uint64_t count = 0;
    if (!file || !file->readStructure("U64", count)) return nullptr;
    const int64_t start = file->getOffset();
    if (count > static_cast<uint64_t>(file->getLength() - start) / recordSize) return nullptr;
    auto* index = make<BasePackageIndex>();
    index->file_ = file;
    index->dataStart_ = start;
    index->count_ = count;
    return file->skip(static_cast<int64_t>(count * recordSize)) ? index : nullptr;
}

uint64_t BasePackageIndex::addRecord(BaseString* key, uint64_t offset, uint64_t size) {
    records_.push_back(packageIndex::record(key->view(), {offset, size}));
    return count_ = records_.size();
}

BaseIndexRecord* BasePackageIndex::findRecord(BaseString* key) {
    if (!file_ || !key) return nullptr;
    const auto place = packageIndex::find(key->view(), count_, [this](uint64_t i) {
        std::optional<packageIndex::Record> record(std::in_place);
        const bool isRead = file_->setOffset(dataStart_ + static_cast<int64_t>(i * recordSize)) &&
                            file_->readFully(record->data(), recordSize);
        return isRead ? record : std::nullopt;
    });
    return place ? make<BaseIndexRecord>(key, place->offset, place->size) : nullptr;
}

void BasePackageIndex::writeToStream(IOAbstract* stream, bool keepRecords) {
    std::stable_sort(records_.begin(), records_.end(),
                     [](const auto& a, const auto& b) { return packageIndex::nameOf(a) < packageIndex::nameOf(b); });
    bool isWritten = stream->writeStructure("U64", static_cast<uint64_t>(records_.size()));
    for (const auto& record : records_) isWritten = isWritten && stream->writeIO(record.data(), record.size());
    if (!isWritten) throwException<IOException>("The package index could not be written"_S);
    if (!keepRecords) records_.clear();
}

void BasePackageIndex::setFile(BaseFile* file) {
    file_ = file;
    dataStart_ = packageIndex::countSize;
}

BaseString* BasePackageIndex::digest() {
    if (!file_ || !file_->setOffset(dataStart_ - static_cast<int64_t>(packageIndex::countSize))) return nullptr;
    BaseMD5 md5;
    uint8_t bytes[64 * recordSize];
    for (uint64_t left = packageIndex::countSize + count_ * recordSize; left > 0;) {
        const auto size = static_cast<std::size_t>(std::min<uint64_t>(left, sizeof bytes));
        if (!file_->readFully(bytes, size)) return nullptr;
        md5.appendBytes(bytes, size);
        left -= size;
    }
    return md5.hexDigest();
}

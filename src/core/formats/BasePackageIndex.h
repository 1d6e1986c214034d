#pragma once

#include <array>
#include <optional>
#include <vector>

#include "core/containers/BaseDictionary.h"

class BaseFile;
class IOAbstract;

/// The binary index of a package: the number of records, then the records in ascending order of their names. A name is
/// the path of an entry, cut or filled with zeros to 40 bytes; the place and the size of its bytes follow.
namespace packageIndex {

constexpr std::size_t nameSize = 40, recordSize = 56, countSize = 8;
using Record = std::array<uint8_t, recordSize>;

/// Where the bytes of an entry lie, counted from the first byte behind the package's metadata.
struct Place {
    uint64_t offset = 0, size = 0;
};

Record record(std::string_view path, const Place& place);
std::string_view nameOf(const Record& record);  ///< with its zeros
Place placeOf(const Record& record);

/// Finds the path by binary search. `read` gives the record of a number, or nothing where it can't be read.
template <class Read>
std::optional<Place> find(std::string_view path, uint64_t count, Read read) {
    const Record wanted = record(path, {});
    uint64_t low = 0, high = count;
    while (low < high) {
        const uint64_t middle = low + (high - low) / 2;
        const std::optional<Record> found = read(middle);
        if (!found) return {};
        const int order = nameOf(*found).compare(nameOf(wanted));
        if (order == 0) return placeOf(*found);
        if (order < 0)
            low = middle + 1;
        else
            high = middle;
    }
    return {};
}

}  // namespace packageIndex

/// An entry of a package index.
class BaseIndexRecord final : public Object<"BaseIndexRecord"> {
public:
    BaseIndexRecord(BaseString* key, uint64_t offset, uint64_t size) : key(key), offset(offset), size(size) {}

    const Retained<BaseString> key;  ///< the path of the entry
    const uint64_t offset, size;

    bool isEqualTyped(BaseObject* other) override;
    int compare(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return make<BaseIndexRecord>(key, offset, size); }
    BaseObject* forwardingTarget() override { return Dict("key"_S, key.get(), "offset"_S, offset, "size"_S, size); }
};

/// A binary index: one that is being built, or one that is searched in its file. Belongs to one thread.
class BasePackageIndex final : public Object<"BasePackageIndex"> {
public:
    BasePackageIndex() = default;
    /// The index that begins at the file's position, which then moves behind the index. Null where there is none.
    static BasePackageIndex* indexInFile(BaseFile* file);

    uint64_t count() const { return count_; }
    /// Returns the new number of records.
    uint64_t addRecord(BaseString* key, uint64_t offset, uint64_t size);
    /// Null when the file has no such entry, or can't be read.
    BaseIndexRecord* findRecord(BaseString* key);
    /// Writes the added records in order; they are then forgotten unless they are to be kept. Throws an `IOException`
    /// when the stream fails.
    void writeToStream(IOAbstract* stream, bool keepRecords);
    /// Searches this file from now on, which must begin with the index.
    void setFile(BaseFile* file);
    /// The MD5 of the index in its file; null without one.
    BaseString* digest();

private:
    Retained<BaseFile> file_;
    int64_t dataStart_ = 0;  ///< of the first record in the file
    uint64_t count_ = 0;
    std::vector<packageIndex::Record> records_;  ///< added, not yet written
};

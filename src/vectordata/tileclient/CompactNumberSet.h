#pragma once

#include <span>
#include <vector>

#include "core/containers/BaseArray.h"

/// Numbers of 32 bits in ascending order, each once: the identifiers of tiles down to level 12.
///
/// One thread fills it; after that any number may read it. It prints as an array.
class CompactNumberSet final : public Object<"CompactNumberSet"> {
public:
    CompactNumberSet() = default;
    /// In any order, and with repetitions.
    explicit CompactNumberSet(std::vector<uint32_t> numbers) : numbers_(std::move(numbers)) { normalize(); }
    /// A set itself, or the one that was printed as that array; empty for anything else.
    static CompactNumberSet* fromObject(BaseObject* object);

    const std::vector<uint32_t>& numbers() const { return numbers_; }
    std::size_t count() const { return numbers_.size(); }
    bool isEmpty() const { return numbers_.empty(); }
    bool contains(uint32_t number) const;

    // These tell whether the set changed.
    bool insert(uint32_t number);
    bool remove(uint32_t number);
    bool unite(const CompactNumberSet& other);

    void intersect(const CompactNumberSet& other);
    void subtract(const CompactNumberSet& other);
    /// Keeps the smallest numbers, and returns the others; null when there are none.
    CompactNumberSet* splitTileSet(std::size_t keptCount);

    BaseArray* toNumberArray() const;
    CompactNumberSet* copy(CopyMode = CopyValues) override;
    BaseObject* forwardingTarget() override { return toNumberArray(); }

private:
    void normalize();

    std::vector<uint32_t> numbers_;
};

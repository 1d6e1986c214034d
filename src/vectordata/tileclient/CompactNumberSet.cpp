/*
 * Keeps the numbers in a sorted vector without repetitions, which makes look-ups binary searches
 * and a union a single merge. Input in any order is normalized once, and each later change keeps
 * the order, so nothing has to be sorted again.
 */
#include "vectordata/tileclient/CompactNumberSet.h"

#include <algorithm>

#include "core/values/BaseNumber.h"

CompactNumberSet* CompactNumberSet::fromObject(BaseObject* object) {
    if (auto* set = cast<CompactNumberSet>(object)) return set;
    std::vector<uint32_t> numbers;
    for (auto* number : ItemsOf<BaseNumber>(cast<BaseArray>(object)))
        numbers.push_back(static_cast<uint32_t>(number->longLongValue()));
    return make<CompactNumberSet>(std::move(numbers));
}

void CompactNumberSet::normalize() {
    // `std::unique` drops only neighbours that are equal, so the order must come first. The check
    // spares sorted input the sort.
    if (!std::is_sorted(numbers_.begin(), numbers_.end())) std::sort(numbers_.begin(), numbers_.end());
    numbers_.erase(std::unique(numbers_.begin(), numbers_.end()), numbers_.end());
}

bool CompactNumberSet::contains(uint32_t number) const {
    return std::binary_search(numbers_.begin(), numbers_.end(), number);
}

bool CompactNumberSet::insert(uint32_t number) {
    // The first number that isn't smaller: either the number itself or the place where it keeps
    // the order.
    const auto place = std::lower_bound(numbers_.begin(), numbers_.end(), number);
    if (place != numbers_.end() && *place == number) return false;
    numbers_.insert(place, number);
    return true;
}

bool CompactNumberSet::remove(uint32_t number) {
    const auto place = std::lower_bound(numbers_.begin(), numbers_.end(), number);
    if (place == numbers_.end() || *place != number) return false;
    numbers_.erase(place);
    return true;
}

bool CompactNumberSet::unite(const CompactNumberSet& other) {
    std::vector<uint32_t> all;
    all.reserve(count() + other.count());
    std::set_union(numbers_.begin(), numbers_.end(), other.numbers_.begin(), other.numbers_.end(),
                   std::back_inserter(all));
    numbers_.swap(all);
    // After the swap `all` holds the former numbers. A union never shrinks, so a different count
    // is a change: {1, 3} with {3, 5} becomes {1, 3, 5}, and 3 differs from 2.
    return count() != all.size();
}

// The other set is mostly all that a cache holds, and far larger: it is searched, not walked.

void CompactNumberSet::intersect(const CompactNumberSet& other) {
    std::erase_if(numbers_, [&](uint32_t number) { return !other.contains(number); });
}

void CompactNumberSet::subtract(const CompactNumberSet& other) {
    std::erase_if(numbers_, [&](uint32_t number) { return other.contains(number); });
}

CompactNumberSet* CompactNumberSet::splitTileSet(std::size_t keptCount) {
    if (count() <= keptCount) return nullptr;
    auto* rest = make<CompactNumberSet>();
    // The tail must be copied before the resize drops it. With two kept, {2, 5, 9} becomes {2, 5}
    // and {9} is returned.
    rest->numbers_.assign(numbers_.begin() + static_cast<std::ptrdiff_t>(keptCount), numbers_.end());
    numbers_.resize(keptCount);
    return rest;
}

BaseArray* CompactNumberSet::toNumberArray() const {
    auto* array = make<BaseArray>(static_cast<uint32_t>(count()));
    for (const uint32_t number : numbers_) {
        // Emptied in each round, so that the temporary objects of a large set don't pile up.
        BaseAutoreleaseInstance pool;
        array->addObject(BaseNumber::numberWithInteger(number));
    }
    return array;
}

CompactNumberSet* CompactNumberSet::copy(CopyMode) {
    auto* result = make<CompactNumberSet>();
    result->numbers_ = numbers_;
    return result;
}

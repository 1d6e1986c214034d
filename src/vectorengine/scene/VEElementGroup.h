#pragma once

#include <algorithm>
#include <vector>

#include "vectorengine/scene/VEElement.h"

/// The sprites or the texts of a render group: one batch for each look in each layer, drawn by ascending layer.
template <class Batch>
class VEElementGroup {
public:
    struct Entry {
        int32_t layer;
        Retained<Batch> batch;
    };
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    bool isEmpty() const { return entries_.empty(); }

    /// Made when it is missing.
    Batch& batchFor(int32_t layer, const typename Batch::Look& look) {
        auto entry = std::ranges::lower_bound(entries_, layer, {}, &Entry::layer);
        for (; entry != entries_.end() && entry->layer == layer; ++entry)
            if (entry->batch->look == look) return *entry->batch;
        return *entries_.insert(entry, {layer, makeRetained<Batch>(look)})->batch;
    }

    /// Marks the element with that id as still wanted, and returns it; null when there is none.
    VEElement* touch(UniqueObjectID id) {
        for (const Entry& entry : entries_) {
            if (VEElement* element = entry.batch->elementWithId(id)) {
                element->touched = true;
                return element;
            }
        }
        return nullptr;
    }

    void sweep() { reload(&Batch::sweep); }
    void dropUntouched() { reload(&Batch::dropUntouched); }
    void removeAll() { entries_.clear(); }

private:
    /// A batch that is left empty is deleted, which releases its texture.
    template <class Step>
    void reload(Step step) {
        for (const Entry& entry : entries_) std::invoke(step, *entry.batch);
        std::erase_if(entries_, [](const Entry& entry) { return entry.batch->elements().empty(); });
    }

    std::vector<Entry> entries_;
};

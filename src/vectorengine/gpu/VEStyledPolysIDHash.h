#pragma once

#include <array>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/data/VEStructList.h"

/// A set of feature ids of styled polygons. Refilling it allocates nothing. Belongs to the thread that draws.
class VEStyledPolysIDHash final : public Object<"VEStyledPolysIDHash"> {
public:
    /// The ids in the data that the scene was given last.
    static VEStyledPolysIDHash* newDataSet();
    /// The ids of the new data that an object which is fading out has, too: the new object draws these polygons at
    /// once, and the old one stops drawing them.
    static VEStyledPolysIDHash* handOverSet();

    void add(uint64_t identifier) { buckets_[identifier % bucketCount].append(identifier); }
    bool contains(uint64_t identifier) const { return buckets_[identifier % bucketCount].contains(identifier); }
    void clear() {
        for (VEU64List& bucket : buckets_) bucket.clear();
    }

private:
    static constexpr std::size_t bucketCount = 2048;

    std::array<VEU64List, bucketCount> buckets_;
};

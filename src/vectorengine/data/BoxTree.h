#pragma once

#include <cstdint>
#include <vector>

#include "core/geometry/CartesianBoundingBox.h"

/// Numbered boxes around the globe, which come one by one and in any order. Finding those that overlap another box
/// takes logarithmic time. Belongs to one thread at a time.
class BoxTree {
public:
    using Box = CartesianBoundingBoxT<float>;

    void insert(const Box& box, uint32_t number);

    /// Whether the test holds for the number of any box that overlaps this one; boxes that only touch don't overlap.
    template <class Test>
    bool anyOverlapping(const Box& box, const Test& test) const {
        return anyBelow(nodes_.front(), box, test);
    }

private:
    struct Entry {
        Box box;
        uint32_t number = 0;
    };

    /// Holds entries until there are too many; then it hands them to two children by the side that their middle is on.
    struct Node {
        Box box;  ///< around all entries below
        std::vector<Entry> entries;
        uint32_t firstChild = 0;  ///< 0 for a leaf; the second child follows it
    };

    static bool overlap(const Box& a, const Box& b) {
        return a.min.x < b.max.x && b.min.x < a.max.x && a.min.y < b.max.y && b.min.y < a.max.y && a.min.z < b.max.z &&
               b.min.z < a.max.z;
    }

    template <class Test>
    bool anyBelow(const Node& node, const Box& box, const Test& test) const {
        if (!overlap(node.box, box)) return false;
        if (node.firstChild)
            return anyBelow(nodes_[node.firstChild], box, test) || anyBelow(nodes_[node.firstChild + 1], box, test);
        return std::ranges::any_of(node.entries,
                                   [&](const Entry& entry) { return overlap(entry.box, box) && test(entry.number); });
    }

    void split(uint32_t leaf, int axis, float border);

    std::vector<Node> nodes_ = std::vector<Node>(1);
};

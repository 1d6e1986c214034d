#include "vectorengine/data/BoxTree.h"

#include <array>
#include <utility>

namespace {

constexpr std::size_t leafCapacity = 8;
constexpr int deepestLevel = 66;  // where cells are as small as floats can tell

float middleOf(const BoxTree::Box& box, int axis) {
    const auto sum = box.min + box.max;
    return std::array{sum.x, sum.y, sum.z}[axis] / 2;
}

void extend(BoxTree::Box& box, const BoxTree::Box& other) {
    box.extendWithPoint(other.min);
    box.extendWithPoint(other.max);
}

}  // namespace

// Borders halve the cube around the globe along x, y and z in turn, whatever is in it: so the order in which boxes
// come, tile after tile, can't make the tree lopsided.
void BoxTree::insert(const Box& box, uint32_t number) {
    std::array<float, 3> low{-1, -1, -1}, high{1, 1, 1};
    uint32_t index = 0;
    for (int level = 0;; ++level) {
        const int axis = level % 3;
        const float border = (low[axis] + high[axis]) / 2;
        extend(nodes_[index].box, box);
        if (!nodes_[index].firstChild) {
            if (nodes_[index].entries.size() < leafCapacity || level == deepestLevel) break;
            split(index, axis, border);
        }
        const bool isAbove = middleOf(box, axis) > border;
        (isAbove ? low : high)[axis] = border;
        index = nodes_[index].firstChild + isAbove;
    }
    nodes_[index].entries.push_back({box, number});
}

void BoxTree::split(uint32_t leaf, int axis, float border) {
    const auto firstChild = static_cast<uint32_t>(nodes_.size());
    nodes_.resize(firstChild + 2);
    nodes_[leaf].firstChild = firstChild;
    for (const Entry& entry : std::exchange(nodes_[leaf].entries, {})) {
        Node& child = nodes_[firstChild + (middleOf(entry.box, axis) > border)];
        extend(child.box, entry.box);
        child.entries.push_back(entry);
    }
}

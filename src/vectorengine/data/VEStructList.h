/*
 * Wraps std::vector with a growth rule of its own. Each append first asks growBy for room and then
 * inserts, and the derived lists only assemble a vertex from loose values and hand it to append,
 * so they grow the same way. Pointers, references and spans into a list hold until it next grows
 * or is cleared.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "vectorengine/data/VEVertices.h"

/// Plain values in a row, for building meshes; it passes as a `std::span`. Storage doubles and is never given back, so
/// that a list which is refilled every frame soon stops allocating. Belongs to one thread at a time.
template <class T>
class VEStructList {
public:
    VEStructList() = default;
    explicit VEStructList(std::size_t capacity) { reserve(capacity); }

    // The item comes by value, so an element of this same list can be appended even when growing
    // moves the storage.
    T& append(T item = {}) {
        growBy(1);
        return items_.emplace_back(item);
    }
    /// Makes room for n more.
    void growBy(std::size_t n) {
        // Doubling keeps many single appends cheap, where reserving just size + n might copy
        // everything each time. A full list of 8 goes to 16 for one more item, but to 108 for a
        // hundred more.
        if (capacity() - size() < n) reserve(std::max({size() + n, 2 * capacity(), smallestCapacity}));
    }
    void reserve(std::size_t capacity) { items_.reserve(capacity); }
    void clear() { items_.clear(); }

    std::size_t size() const { return items_.size(); }
    std::size_t capacity() const { return items_.capacity(); }
    bool empty() const { return items_.empty(); }
    T& operator[](std::size_t index) { return items_[index]; }
    const T& operator[](std::size_t index) const { return items_[index]; }
    // Needs a list that isn't empty.
    const T& back() const { return items_.back(); }
    T* begin() { return items_.data(); }
    T* end() { return begin() + size(); }
    const T* begin() const { return items_.data(); }
    const T* end() const { return begin() + size(); }

private:
    static constexpr std::size_t smallestCapacity = 8;

    // T can't be bool, since std::vector<bool> has no data() for begin() to return.
    std::vector<T> items_;
};

struct VEVertexList2D : VEStructList<VEVector2> {
    using VEStructList::VEStructList;
    void addVertex(const VEVector2& point) { append(point); }
    void addVertex(float x, float y) { append({x, y}); }
};

struct VEVertexList3D : VEStructList<VEVector3> {
    using VEStructList::VEStructList;
    void addVertex(float x, float y, float z) { append({x, y, z}); }
};

struct VEVertexList9F : VEStructList<VEStyledPolyVertex> {
    using VEStructList::VEStructList;
    void addVertex(const VEVector3& position, const VEVector3& expansion, float u, float segment) {
        // The run length isn't a parameter and starts at 0; whoever needs it writes it into the
        // element later.
        append({position, expansion, u, segment, 0});
    }
};

struct VEVertexList12F : VEStructList<VEColoredLineVertex> {
    using VEStructList::VEStructList;
    void addVertex(const VEVector3& position, const VEVector3& expansion, const VEVector2& texCoords,
                   const ColorRGBA& color) {
        append({position, expansion, texCoords, color});
    }
};

struct VEU64List : VEStructList<uint64_t> {
    using VEStructList::VEStructList;
    // A linear search, so meant for short lists.
    bool contains(uint64_t identifier) const { return std::find(begin(), end(), identifier) != end(); }
};

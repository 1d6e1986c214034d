#pragma once

#include <cstdint>
#include <vector>

/// A linked list that is searched, changed in the middle and walked in either direction without ever growing slow.
///
/// Places are numbers that stay with their item. The first place, `head`, stands before all others and is never erased.
template <class Item>
class SearchList {
public:
    static constexpr int32_t head = 0;
    static constexpr int32_t none = -1;

    SearchList() : nodes(1) {}

    Item& operator[](int32_t place) { return nodes[place].item; }
    int32_t next(int32_t place) const { return nodes[place].next; }
    int32_t previous(int32_t place) const { return nodes[place].previous; }

    int32_t insertAfter(int32_t place) {
        const int32_t added = newNode();
        const int32_t follower = nodes[place].next;
        nodes[added].previous = place;
        nodes[added].next = follower;
        nodes[place].next = added;
        if (follower != none) nodes[follower].previous = added;

        // Of two neighbours one has no child between them, and there the new node belongs.
        if (place != head && nodes[place].child[1] == none)
            attach(added, place, 1);
        else
            attach(added, follower == none ? head : follower, 0);
        while (nodes[added].parent != head && nodes[added].priority > nodes[nodes[added].parent].priority) lift(added);
        return added;
    }

    void erase(int32_t place) {
        Node& node = nodes[place];
        while (node.child[0] != none && node.child[1] != none)
            lift(nodes[node.child[0]].priority > nodes[node.child[1]].priority ? node.child[0] : node.child[1]);
        const int32_t child = node.child[0] != none ? node.child[0] : node.child[1];
        attach(child, node.parent, sideOf(place));

        nodes[node.previous].next = node.next;
        if (node.next != none) nodes[node.next].previous = node.previous;
        freeNodes.push_back(place);
    }

    /// The last place whose item is `before` what is looked for, given that all in front of it are; `head` if none is.
    template <class Test>
    int32_t lastPlace(Test before) const {
        int32_t found = head;
        for (int32_t place = nodes[head].child[0]; place != none;) {
            const bool isBefore = before(nodes[place].item);
            if (isBefore) found = place;
            place = nodes[place].child[isBefore];
        }
        return found;
    }

private:
    /// The list's nodes also form a search tree that random priorities keep flat; its root hangs below `head`.
    struct Node {
        int32_t next = none, previous = none;
        int32_t parent = none, child[2] = {none, none};
        uint32_t priority = 0;
        Item item;
    };

    int32_t newNode() {
        random = random * 1664525 + 1013904223;
        int32_t place;
        if (freeNodes.empty()) {
            place = static_cast<int32_t>(nodes.size());
            nodes.emplace_back();
        } else {
            place = freeNodes.back();
            freeNodes.pop_back();
            nodes[place] = Node();
        }
        nodes[place].priority = random;
        return place;
    }

    int sideOf(int32_t place) const { return nodes[nodes[place].parent].child[1] == place; }

    void attach(int32_t place, int32_t parent, int side) {
        nodes[parent].child[side] = place;
        if (place != none) nodes[place].parent = parent;
    }

    /// Exchanges a node with its parent; the order stays.
    void lift(int32_t place) {
        const int32_t parent = nodes[place].parent, grandparent = nodes[parent].parent;
        const int side = sideOf(place), parentSide = sideOf(parent);
        attach(nodes[place].child[1 - side], parent, side);
        attach(parent, place, 1 - side);
        attach(place, grandparent, parentSide);
    }

    std::vector<Node> nodes;
    std::vector<int32_t> freeNodes;
    uint32_t random = 1;
};

#pragma once

#include <unordered_map>
#include <vector>

#include "vectorengine/data/VEFadeMode.h"
#include "vectorengine/gpu/VERenderObject.h"

/// Render objects that are drawn the same way, in the order of their drawing, and by their content ids.
///
/// Part of a render group, and so of the thread that draws.
class VERenderObjectList {
public:
    enum class Order { AsAdded, ByDrawOrder, ByDrawOrderAndTexture };

    explicit VERenderObjectList(Order order) : order_(order) {}

    std::span<const Retained<VERenderObject>> objects() const { return objects_; }
    bool isEmpty() const { return objects_.empty(); }

    /// Where the id is taken already, nothing is added and the object that has it is returned. An object without id
    /// doesn't fade in, and goes at the next reload.
    VERenderObject* add(VERenderObject* object, VEFadeMode fadeMode);
    /// Marks the object with that id as still wanted; false when there is none.
    bool touch(UniqueObjectID id);
    /// The first one with an equal payload, or null.
    VERenderObject* find(BaseObject* pickPayload) const;
    bool remove(BaseObject* pickPayload);
    void removeAll();

    void sortIfChanged();
    /// Removes what has faded out.
    void advanceFades(float seconds);
    /// What wasn't touched since the last reload begins to fade out, the rest stays or comes back.
    void sweep(VEFadeMode fadeMode);
    /// As `sweep`, but at once.
    void dropUntouched();

private:
    template <class Test>
    void removeObjects(Test goes);

    const Order order_;
    std::vector<Retained<VERenderObject>> objects_;
    std::unordered_map<UniqueObjectID, VERenderObject*> objectsById_;
    bool hasChanged_ = false;
};

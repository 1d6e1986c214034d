#pragma once

#include <unordered_map>
#include <vector>

#include "vectorengine/data/VEVertices.h"
#include "vectorengine/gpu/VEDynamicVB.h"
#include "vectorengine/scene/VEElement.h"

/// Elements that share a texture, and with it one vertex buffer and one draw call.
///
/// Belongs to an element layer of a render group, and so to the thread that draws.
class VEElementBatch : public Object<"VEElementBatch", VEDynamicVB> {
public:
    using Object::Object;

    /// Where the id is taken already, nothing is added and the element that has it is returned.
    VEElement* addElement(VEElement* element, bool fadesIn);
    VEElement* elementWithId(UniqueObjectID id) const;
    /// In the order in which they were added.
    const std::vector<Retained<VEElement>>& elements() const { return elements_; }

    /// Once in each frame in which the batch is seen: advances animations and fades, and removes what has faded out.
    void update();
    /// What wasn't touched since the last reload begins to fade out, the rest stays or comes back.
    void sweep();
    /// As `sweep`, but at once.
    void dropUntouched();

protected:
    virtual void elementAdded(VEElement&) {}
    virtual void elementRemoved(VEElement&) {}

    /// Returns their number. None cost no call of OpenGL.
    template <class Vertex>
    int32_t upload(const std::vector<Vertex>& vertices) {
        if (!vertices.empty()) setVertices(std::as_bytes(std::span(vertices)));
        return static_cast<int32_t>(vertices.size());
    }

private:
    template <class Test>
    void removeElements(Test goes);

    std::vector<Retained<VEElement>> elements_;
    std::unordered_map<UniqueObjectID, VEElement*> elementsById_;
    bool wasUpdatedSinceSweep_ = false;
};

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

    /// What wasn't touched since the last reload begins to fade out, the rest stays or comes back.
    void sweep();
    /// As `sweep`, but at once.
    void dropUntouched();

protected:
    /// Once in each frame in which the batch is seen: advances animations and fades, and removes what has faded out.
    /// Each element that stays is handed to `visit` right away: a second walk would fetch it from memory again.
    template <class Element, class Visit>
    void update(Visit visit);

    virtual void elementAdded(VEElement&) {}
    virtual void elementRemoved(VEElement&) {}

    /// Returns their number. None cost no call of OpenGL.
    template <class Vertex>
    int32_t upload(const std::vector<Vertex>& vertices) {
        if (!vertices.empty()) setVertices(std::as_bytes(std::span(vertices)));
        return static_cast<int32_t>(vertices.size());
    }

private:
    void removeFadedOut();
    template <class Test>
    void removeElements(Test goes);

    std::vector<Retained<VEElement>> elements_;
    std::unordered_map<UniqueObjectID, VEElement*> elementsById_;
    bool wasUpdatedSinceSweep_ = false;
};

template <class Element, class Visit>
void VEElementBatch::update(Visit visit) {
    const float step = VEElement::fadeStep();
    bool anyHasFadedOut = false;
    for (VEElement* each : elements_) {
        auto& element = static_cast<Element&>(*each);
        element.update();
        if (element.frameCallback) element.frameCallback(element);
        element.advanceFade(step);
        if (element.hasFadedOut())
            anyHasFadedOut = true;
        else
            visit(element);
    }
    if (anyHasFadedOut) removeFadedOut();
    wasUpdatedSinceSweep_ = true;
}

/*
 * Decides whether a listener is offered a gesture, by going through the hits until one matches by
 * id and layer or by name.
 */
#include "vectormovingmap/VMMInputListener.h"

#include "vectorengine/data/VEDataKind.h"
#include "vectorengine/scene/VERaycastResult.h"

bool VMMInputListener::acceptsHits(Hits* hits) {
    if (orEmpty(hits)->count() == 0) return acceptsEventsWithoutHits();
    if (!filtersByHits()) return false;
    for (auto* hit : *hits) {
        const bool isOnLayer = hitLayerFilter() == anyLayer || hitLayerFilter() == static_cast<uint8_t>(hit->category);
        if (matchesHitsWithId() && hit->identifier != noIdentifier && isOnLayer) return true;
        const std::string_view name = orEmpty(castToBaseString(hit->payload))->view();
        // The layer filter doesn't count here: a name matches on other layers too.
        if (matchesHitsByName() && !name.empty() && name.find(orEmpty(hitNameFilter())->view()) != name.npos)
            return true;
    }
    return false;
}

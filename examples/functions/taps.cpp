/*
 * Tells the host about taps: each hit is looked up by category and identifier, and the payloads go
 * out together as one JSON text.
 */
#include "core/containers/describeItems.h"
#include "functions.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectorengine/scene/VERaycastResult.h"
#include "vectormovingmap/VMMAPI.h"

namespace {

struct TapListener final : Object<"TapListener">, VMMInputListener {
    bool tapAt(Position position, Hits* hits) override {
        auto* things = make<BaseArray>();
        for (VERaycastResult* hit : *hits)
            things->addObject(VDPayloadGetter::findPayload(static_cast<uint8_t>(hit->category),
                                                           static_cast<uint64_t>(hit->identifier)));
        // The text may be gone once the call returns, so a host that keeps it must copy it.
        tapped(position.latitude, position.longitude, describe::textOf(things, describe::JSON).c_str());
        return false;  // the tap is free for others too
    }
    void (*tapped)(double latitude, double longitude, const char* things) = nullptr;
};

}  // namespace

void hearTaps(void (*tapped)(double latitude, double longitude, const char* things)) {
    // One listener serves all maps, so a later call replaces the function for the earlier ones
    // too.
    static auto* const listener = new TapListener();
    listener->tapped = tapped;
    VMMAPI::instance()->addInputListener(listener);
}

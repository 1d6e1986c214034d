#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>

class BaseArray;

/// The render layer that each drawing order belongs to.
///
/// One thread at a time sets it. Any may ask meanwhile, without a lock: that happens for every feature.
class LayerOrders {
public:
    /// Each entry is an array that begins with a layer and its lowest order.
    void setLayers(BaseArray* entries);
    /// Layer 1 for an order below all layers.
    uint8_t layerForOrder(int32_t order) const;

private:
    using Table = std::map<int32_t, uint8_t>;

    std::list<Table> tables_{1};  ///< the current one and all before it, since a reader may still use them
    std::atomic<const Table*> current_ = &tables_.front();
};

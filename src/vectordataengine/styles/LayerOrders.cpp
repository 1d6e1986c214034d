/*
 * Builds a complete table before publishing it through an atomic pointer, so a reader sees the old
 * layers or the new ones, never a mixture.
 */
#include "vectordataengine/styles/LayerOrders.h"

#include <algorithm>

#include "core/containers/BaseArray.h"

void LayerOrders::setLayers(BaseArray* entries) {
    Table table;
    for (auto* entry : ItemsOf<BaseArray>(entries))
        table[entry->intAtIndex(1)] = static_cast<uint8_t>(entry->intAtIndex(0));
    // Going back to earlier layers reuses their table, which keeps the list from growing.
    const auto known = std::ranges::find(tables_, table);
    current_ = known != tables_.end() ? &*known : &tables_.emplace_back(std::move(table));
}

uint8_t LayerOrders::layerForOrder(int32_t order) const {
    const Table& table = *current_.load(std::memory_order_acquire);
    // With layers from 0 and 100, order 99 finds 100 and steps back to the layer at 0.
    const auto next = table.upper_bound(order);
    return order < 0 || next == table.begin() ? 1 : std::prev(next)->second;
}

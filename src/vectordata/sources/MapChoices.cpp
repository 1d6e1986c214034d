/*
 * Reads and writes two lists of map names in the settings, the order and the enabled ones. A
 * caller takes the lock, reads both with `stored`, revises the copy and calls `store`, all under
 * that one lock.
 */
#include "vectordata/sources/MapChoices.h"

#include <algorithm>

#include "core/settings/ConfigurationManager.h"

namespace {

std::vector<std::string> storedEntries(BaseString* key) {
    std::vector<std::string> entries;
    for (auto* entry : ItemsOf<BaseString>(castToBaseArray(ConfigurationManager::sharedInstance()->getValue(key))))
        entries.emplace_back(entry->view());
    return entries;
}

void storeEntries(BaseString* key, const std::vector<std::string>& entries) {
    // An unchanged list is not written again.
    if (entries == storedEntries(key)) return;
    BaseArray* array = Array();
    for (const std::string& entry : entries) array->addObject(str(entry));
    ConfigurationManager::sharedInstance()->setValue(key, array);
}

void appendOnce(std::vector<std::string>& entries, std::string_view name) {
    if (std::find(entries.begin(), entries.end(), name) == entries.end()) entries.emplace_back(name);
}

}  // namespace

std::unique_lock<std::recursive_mutex> MapChoices::lock() {
    // Recursive, because `stored` and `store` lock again while their caller holds it. It is never
    // destroyed, so threads that outlast static destruction can still use it.
    static auto& mutex = *new std::recursive_mutex();
    return std::unique_lock(mutex);
}

MapChoices MapChoices::stored() {
    const auto held = lock();
    return {storedEntries(orderKey), storedEntries(enabledKey)};
}

void MapChoices::store() const {
    const auto held = lock();
    storeEntries(enabledKey, enabled);
    storeEntries(orderKey, order);
}

std::set<std::string, std::less<>>& MapChoices::filesTakenOff() {
    static auto& files = *new std::set<std::string, std::less<>>();
    return files;
}

void MapChoices::append(std::string_view name, bool isEnabled) {
    // A name that is already listed keeps its place, and a false `isEnabled` does not disable it.
    appendOnce(order, name);
    if (isEnabled) appendOnce(enabled, name);
}

void MapChoices::keepUnknown(const MapChoices& before, const std::function<bool(const std::string&)>& isKnown) {
    for (auto list : {&MapChoices::order, &MapChoices::enabled}) {
        const std::vector<std::string>& from = before.*list;
        std::vector<std::string>& to = this->*list;
        // Going forward, earlier insertions already count in later indexes. With A, X, B before,
        // B, A now and X unknown, X returns to index 1: B, X, A. An index beyond the shorter list
        // is cut to its end.
        for (auto entry = from.begin(); entry != from.end(); ++entry)
            if (!isKnown(*entry)) to.insert(to.begin() + std::min(entry - from.begin(), std::ssize(to)), *entry);
    }
}

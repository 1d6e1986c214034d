/*
 * Holds the areas in a map behind one mutex, which each access takes for its whole duration.
 * Setters compare the old and new status under that lock, so a change is reported to just one
 * caller. Queries return copies or newly built collections, which can be used after the lock is
 * gone. The mutex isn't recursive, so code that holds it must not call another locking method.
 */
#include "vectordata/tileclient/RegisteredAreas.h"

#include <algorithm>

bool RegisteredAreas::set(BaseString* name, Area area) {
    std::lock_guard lock(mutex_);
    Area& known = areas_[std::string(name->view())];
    // After the swap the parameter holds the former entry. A new name starts as unknown, so a
    // first call with kVDDownloading returns true, and the same call again false, though digest
    // and tile sets are replaced each time.
    std::swap(known, area);
    return known.status != area.status;
}

bool RegisteredAreas::setStatus(BaseString* name, VDDownloadedStatus status) {
    std::lock_guard lock(mutex_);
    const auto known = areas_.find(name->view());
    // An unregistered name is not added: the exchange runs only for a known entry.
    return known != areas_.end() && std::exchange(known->second.status, status) != status;
}

bool RegisteredAreas::remove(BaseString* name) {
    std::lock_guard lock(mutex_);
    const auto known = areas_.find(name->view());
    if (known == areas_.end()) return false;
    areas_.erase(known);
    return true;
}

RegisteredAreas::Area RegisteredAreas::area(BaseString* name) const {
    std::lock_guard lock(mutex_);
    const auto known = areas_.find(name->view());
    return known != areas_.end() ? known->second : Area();
}

bool RegisteredAreas::isAnyDownloading() const {
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(areas_, [](const auto& entry) { return entry.second.status == kVDDownloading; });
}

// Also true when no area is registered at all.
bool RegisteredAreas::areAllDownloaded() const {
    std::lock_guard lock(mutex_);
    return std::ranges::all_of(areas_, [](const auto& entry) { return entry.second.status == kVDDownloaded; });
}

bool RegisteredAreas::isOnDisk(BaseString* name, BaseString* digest) const {
    // Status and digest come from one copy, so they belong together even if the source's thread
    // changes the area meanwhile. An unregistered name fails on its status.
    const Area known = area(name);
    return known.status == kVDDownloaded && objectsAreEqual(known.digest.get(), digest);
}

BaseTypedArray<BaseString>* RegisteredAreas::names() const {
    auto* names = make<BaseTypedArray<BaseString>>();
    std::lock_guard lock(mutex_);
    for (const auto& [name, area] : areas_) names->addObject(str(name));
    return names;
}

BaseTypedArray<BaseString>* RegisteredAreas::namesWithTile(uint32_t id) const {
    auto* names = make<BaseTypedArray<BaseString>>();
    std::lock_guard lock(mutex_);
    for (const auto& [name, area] : areas_)
        if (area.retained->contains(id)) names->addObject(str(name));
    return names;
}

CompactNumberSet* RegisteredAreas::tiles() const {
    auto* tiles = make<CompactNumberSet>();
    std::lock_guard lock(mutex_);
    for (const auto& [name, area] : areas_) tiles->unite(*area.retained);
    return tiles;
}

BaseDictionary* RegisteredAreas::statuses() const {
    auto* statuses = make<BaseDictionary>();
    std::lock_guard lock(mutex_);
    for (const auto& [name, area] : areas_) statuses->setObjectForKey(area.status, str(name));
    return statuses;
}

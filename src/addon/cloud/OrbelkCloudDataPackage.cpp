/*
 * Sorts the description of a group into one list of items per kind, once, while the package is
 * built; later lookups only index the array. Entries that would land in the same place on disk are
 * reduced to a single item on the way.
 */
#include "addon/cloud/OrbelkCloudDataPackage.h"

#include <functional>
#include <map>
#include <string>
#include <vector>

using enum CloudItemKind;

OrbelkCloudDataPackage::OrbelkCloudDataPackage(BaseDictionary* description, BaseString* group, bool production,
                                               BaseString* account)
    : description_(description), group_(group), production_(production), account_(account) {
    BaseAutoreleaseInstance pool;
    // The cast relies on the kinds counting up from 0 to Aircrafts, which also sizes the array.
    for (std::size_t kind = 0; kind < std::size(items_); ++kind)
        items_[kind] = readItems(static_cast<CloudItemKind>(kind));
}

OrbelkCloudDataPackage::Items* OrbelkCloudDataPackage::readItems(CloudItemKind kind) const {
    BaseObject* member = orEmpty(getDescription())->objectForKey(nameOfKind(kind));
    const bool isSingle = kind == Waypoints || kind == Airspaces || kind == Obstacles;
    std::vector<OrbelkCloudDataItem*> found;
    std::map<std::string, std::size_t, std::less<>> indexByPlace;
    for (auto* entry : ItemsOf<BaseDictionary>(isSingle ? Array(member) : castToBaseArray(member))) {
        OrbelkCloudDataItem* item = kind == Documents ? make<OrbelkCloudDocumentItem>(entry, getGroup())
                                                      : make<OrbelkCloudDataItem>(entry, kind, getGroup());
        BaseString* place = item->placeOnDisk();
        const auto known = place ? indexByPlace.find(place->view()) : indexByPlace.end();
        // An equal or newer timestamp takes over the earlier item's slot: with 5, 9 and 7 for one
        // place, the 9 remains, at the position of the 5. Items without a place are all kept.
        if (known == indexByPlace.end()) {
            if (place) indexByPlace.emplace(place->view(), found.size());
            found.push_back(item);
        } else if (item->timestamp >= found[known->second]->timestamp) {
            found[known->second] = item;
        }
    }
    auto* items = make<Items>();
    for (OrbelkCloudDataItem* item : found) items->addObject(item);
    return items;
}

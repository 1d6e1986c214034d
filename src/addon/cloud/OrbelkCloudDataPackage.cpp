#include "addon/cloud/OrbelkCloudDataPackage.h"

using enum CloudItemKind;

OrbelkCloudDataPackage::OrbelkCloudDataPackage(BaseDictionary* description, BaseString* group, bool production,
                                               BaseString* account)
    : description_(description), group_(group), production_(production), account_(account) {
    BaseAutoreleaseInstance pool;
    for (std::size_t kind = 0; kind < std::size(items_); ++kind)
        items_[kind] = readItems(static_cast<CloudItemKind>(kind));
}

OrbelkCloudDataPackage::Items* OrbelkCloudDataPackage::readItems(CloudItemKind kind) const {
    BaseObject* member = orEmpty(getDescription())->objectForKey(nameOfKind(kind));
    const bool isSingle = kind == Waypoints || kind == Airspaces || kind == Obstacles;
    auto* items = make<Items>();
    for (auto* entry : ItemsOf<BaseDictionary>(isSingle ? Array(member) : castToBaseArray(member)))
        items->addObject(kind == Documents ? make<OrbelkCloudDocumentItem>(entry, getGroup())
                                           : make<OrbelkCloudDataItem>(entry, kind, getGroup()));
    return items;
}

/*
 * Keeps the list of raster maps in step with the maps folder and with the stored choices of order
 * and activity, which others may change too. `reload` builds the list from the files and arranges
 * it by the choices. A change to a listed map takes the lock of the choices, takes in what others
 * have stored, makes its own change, saves, and posts the notification once the lock is released.
 * `choices_` remembers the last state read or saved, and comparing it with the stored one shows
 * whether others have been at work. Remote clients reach the same methods on the main thread.
 */
#include "movingmap/MapSettings.h"

#include <algorithm>

#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/onMainThread.h"
#include "core/settings/ConfigurationManager.h"
#include "movingmap/MapSourceAbstract.h"
#include "movingmap/OGLWorldManager.h"
#include "vectordata/sources/MapChoices.h"
#include "vectordata/sources/mapPackages.h"

namespace {

using MapList = BaseTypedArray<MapSourceAbstract>;

bool refersTo(const std::string& entry, MapSourceAbstract* map) {
    return MapChoices::refersTo(entry, map->name(), map->path());
}

/// -1 where no entry refers to the map.
std::ptrdiff_t placeAmong(const std::vector<std::string>& entries, BaseObject* item) {
    auto* map = static_cast<MapSourceAbstract*>(item);
    const auto found = std::ranges::find_if(entries, [=](const std::string& entry) { return refersTo(entry, map); });
    return found == entries.end() ? -1 : found - entries.begin();
}

void postListChanged(BaseObject* sender) {
    NotificationCenter::notifyOnMainThread(notification::mapListChanged, nullptr, sender);
}

}  // namespace

MapSettings* MapSettings::sharedSettings() { return sharedInstance<MapSettings>(); }

MapSettings::MapSettings() {
    NotificationCenter::subscribe(this, notification::mapInstalled, &MapSettings::newMapAvailable, NotifyMainThread);
    NotificationCenter::subscribe(
        this, notification::mapReloadRequested, [this](NotificationMessage&) { reload(true); }, NotifyMainThread);

    const bool rotatesManually = ConfigurationManager::sharedInstance()->getBoolValue("manual_rotation"_S);
    OGLWorldManager::sharedManager();
    ConfigurationManager::setDefaultValue("manual_rotation"_S, boxed(rotatesManually));
}

MapSettings::~MapSettings() = default;

MapList* MapSettings::maps() {
    if (!maps_) reload(false);  // saves, so that the map shows what the list does
    return maps_;
}

MapList* MapSettings::sourcesInMapsFolder() {
    auto* sources = make<MapList>();
    // Found out anew with each reading of the folder; `save` goes by it.
    hasUnreadMap_ = false;
    for (BaseString* path : mapPackages::filesByAge()) {
        MapSourceAbstract* source = MapSourceAbstract::sourceFromPath(path);
        hasUnreadMap_ |= !source && mapPackages::isPackage(path);
        if (!source) continue;
        // Sources are equal when their names are. Files A, B and a newer A thus give the newer A,
        // then B. Nameless ones are left out of this, as each would push out the one before.
        if (!source->name()->isEmpty()) sources->removeObject(source);  // an older edition of that name
        sources->insertObjectAtIndex(source, 0);
    }
    return sources;
}

void MapSettings::arrangeAsStored() {
    choices_ = MapChoices::stored();
    // Maps without an entry have place -1 and so come first: with the order A, B, the maps C, B, A
    // become C, A, B.
    maps_->sortUsingComparator(
        [this](BaseObject* a, BaseObject* b) { return placeAmong(choices_.order, a) < placeAmong(choices_.order, b); });
    for (auto* map : *maps_) {
        const bool isNew = placeAmong(choices_.order, map) < 0;
        const std::ptrdiff_t place = placeAmong(choices_.enabled, map);
        // A known map is active only if it is among the first `mostEnabled` entries; one at
        // exactly that place is not.
        map->setActive(isNew || (place >= 0 && place < MapChoices::mostEnabled));
    }
}

void MapSettings::followOthersChoices() {
    const MapChoices stored = MapChoices::stored();
    if (stored == choices_) return;
    // A map that is in the folder but in nobody's order is not added here; it waits for `reload`
    // or its own notification.
    for (auto* map : *sourcesInMapsFolder())
        if (indexOfMap(map->path()) < 0 && placeAmong(stored.order, map) >= 0) maps_->addObject(map);
    arrangeAsStored();
}

int32_t MapSettings::indexOfMap(BaseString* path) {
    int32_t index = 0;
    for (auto* map : *maps()) {
        if (objectsAreEqual(map->path(), path)) return index;
        ++index;
    }
    return -1;
}

void MapSettings::setMapActive(uint32_t index, bool isActive, const AfterChange& after) {
    // Looked up before others' choices are taken in, because that may sort the list anew and the
    // index would then mean another map.
    MapSourceAbstract* map = maps()->objectAtIndex(index);
    {
        const auto lock = MapChoices::lock();
        followOthersChoices();
        // Must follow `followOthersChoices`, which may set the activity of each map from the
        // stored choices and would undo this.
        if (map) map->setActive(isActive);
        if (after.saves) save();
    }
    if (after.notifies) postListChanged(this);
}

bool MapSettings::removeMapAtIndex(uint32_t index) {
    MapSourceAbstract* map = maps()->objectAtIndex(index);
    if (!map) return false;
    {
        const auto lock = MapChoices::lock();
        MapChoices::filesTakenOff().emplace(map->path()->view());
        followOthersChoices();
        // Compares the object itself, not the name, so that only the chosen map goes.
        maps_->removeObjectsPassingTest([=](BaseObject* listed) { return listed == map; });
        // With an unread map in the folder, `save` carries over old entries that match no listed
        // map. The removed map's entries would be among them and have to go first.
        for (auto* entries : {&choices_.order, &choices_.enabled})
            std::erase_if(*entries, [=](const std::string& entry) { return refersTo(entry, map); });
        save();
    }
    postListChanged(this);
    return true;
}

void MapSettings::save() {
    MapChoices choices;
    for (auto* map : *maps()) {
        // A map without a name is stored by its path; `refersTo` is given both.
        BaseString* entry = map->name()->isEmpty() ? map->path() : map->name();
        choices.append(entry->view(), map->isActive());
    }
    // An unread package can't be matched to its entry, so entries that match no listed map are
    // kept in case one is its own. Otherwise they are dropped.
    if (hasUnreadMap_)
        choices.keepUnknown(choices_, [this](const std::string& entry) {
            for (auto* map : *maps_)
                if (refersTo(entry, map)) return true;
            return false;
        });
    choices.store();
    choices_ = std::move(choices);
}

void MapSettings::reload(bool notifies) {
    // The files are read before the lock is taken, so others needn't wait for that.
    MapList* sources = sourcesInMapsFolder();
    {
        const auto lock = MapChoices::lock();
        MapChoices::filesTakenOff().clear();
        // Set before `save`, which asks `maps()`: a null list there would start another reload
        // inside this one.
        maps_ = sources;
        arrangeAsStored();
        save();
    }
    // Sent without a sender, unlike the change of a single map.
    if (notifies) postListChanged(nullptr);
}

void MapSettings::newMapAvailable(NotificationMessage& message) {
    MapSourceAbstract* map = MapSourceAbstract::sourceFromPath(message.data->stringForKey("path"_S));
    if (!map) return;
    {
        const auto lock = MapChoices::lock();
        MapChoices::filesTakenOff().erase(std::string(map->path()->view()));
    }
    // An earlier edition, in the same file or beside it, gives its place to the new one.
    uint32_t place = std::min(maps()->indexOfObject(map), static_cast<uint32_t>(indexOfMap(map->path())));
    if (place == BaseArray::notFound) place = 0;
    maps_->removeObjectsPassingTest([=](BaseObject* listed) {
        return listed->isEqual(map) || static_cast<MapSourceAbstract*>(listed)->path()->isEqual(map->path());
    });
    maps_->insertObjectAtIndex(map, place);
    setMapActive(place, true, {.notifies = true, .saves = true});
}

// For remote clients

namespace {

bool unloadMap(MapSettings* settings, BaseString* path) {
    // The index is tested while it is signed; -1 must not reach the cast.
    const int32_t index = settings->indexOfMap(path);
    return index >= 0 && settings->removeMapAtIndex(static_cast<uint32_t>(index));
}

void setMapActive(MapSettings* settings, BaseNumber* index, BaseNumber* isActive) {
    // The arguments come as objects, so a missing one is null and the call changes nothing.
    if (index && isActive)
        settings->setMapActive(static_cast<uint32_t>(index->intValue()), isActive->boolValue(),
                               {.notifies = true, .saves = true});
}

using rpc::onMainThread;

const RemoteClass<MapSettings> remote{
    {"static MapSettings* sharedSettings()", onMainThread(&MapSettings::sharedSettings), describe::ByReference},
    {"bool unloadMap(BaseString* aPackageName)", onMainThread(unloadMap)},
    {"S32 getMapIndex(BaseString* aPackageName)", onMainThread(&MapSettings::indexOfMap)},
    {"void setMapActive(U32 anIndex, bool active)", onMainThread(setMapActive)},
};

}  // namespace

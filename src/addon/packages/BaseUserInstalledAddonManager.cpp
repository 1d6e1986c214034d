#include "addon/packages/BaseUserInstalledAddonManager.h"

#include <algorithm>

#include "addon/packages/BaseInstalledAddon.h"
#include "addon/packages/sortByName.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/remote/RemoteClass.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/values/BaseMutableBuffer.h"

using Manager = BaseUserInstalledAddonManager;

namespace {

const RemoteClass<Manager> remote{
    {"BaseUserInstalledAddonManager()", [] { return make<Manager>(); }, describe::ByReference},
    {"BaseArray* getAddonsGroups()", &Manager::getAddonsGroups},
    {"BaseDictionary* getAddonsByGroups()", &Manager::getAddonsByGroups},
    {"virtual void reloadInstalledAddons()", &Manager::reloadInstalledAddons},
    {"void loadAddons()", &Manager::loadAddons},
    {"void setLocalAddons_copy(BaseArray*someAddons)", &Manager::setLocalAddons_copy},
};

struct GroupRule {
    enum Test { BeginsWith, Equals, Contains } test;
    std::string_view text;
    BaseString* group;
    bool isProperName = false;  ///< and so the same in all languages

    bool holdsFor(std::string_view key) const {
        return test == BeginsWith ? key.starts_with(text) : test == Equals ? key == text : key.find(text) != key.npos;
    }
};
using enum GroupRule::Test;

constexpr BaseString* aeronauticalData = "Aeronautical data (waypoints, airspaces, obstacles)"_S;
constexpr BaseString* subscriptions = "Subscription packages"_S;

/// The first that holds counts.
constexpr GroupRule groupRules[] = {
    {BeginsWith, "ch.orbelk.dem_free.", "Elevation data"_S},
    {BeginsWith, "ch.tessaline.dem.", "Elevation data"_S},
    {BeginsWith, "ch.orbelk.3d.", "3D data for EFIS"_S},
    {BeginsWith, "ch.orbelk.airac.database.", aeronauticalData},
    {Equals, "ch.orbelk.free_database.worldwide.obstacles", aeronauticalData},
    {BeginsWith, "ch.orbelk.free_database.", "kDatabases"_S},
    {BeginsWith, "ch.orbelk.database.", "kDatabases"_S},
    {BeginsWith, "ch.orbelk.appcharts.", "Approach charts"_S},
    {BeginsWith, "ch.tessaline.topo.trovik.", "Trovik"_S, true},
    {BeginsWith, "ch.tessaline.photo.sundrel.", "Sundrel"_S, true},
    {BeginsWith, "ch.tessaline.trailsdb.", "Official and recommanded trails"_S},
    {BeginsWith, "com.brevik.corvane.toolchain.", "Custom maps"_S},
    {BeginsWith, "com.brevik.corvane", "Free application and moving map"_S},
    {BeginsWith, "ch.orbelk.group.", subscriptions},
    {Contains, "briefing", "Service subscriptions"_S},
    {Equals, "ch.orbelk.consum.flightplan.standard", "Service subscriptions"_S},
    {Contains, ".osmidx", "Geocoded search subscriptions"_S},
};

}  // namespace

BaseString* Manager::groupNameForKey(BaseString* key) {
    if (!key) return localizedText("Unknown"_S);
    for (const GroupRule& rule : groupRules)
        if (rule.holdsFor(key->view())) return rule.isProperName ? rule.group : localizedText(rule.group);
    return localizedText("kMapsAndMore"_S);
}

BaseArray* Manager::getAddonsGroups() {
    BaseArray* names = getAddonsByGroups()->allKeysAsStrings();
    names->sortUsingComparator(
        [](BaseObject* a, BaseObject* b) { return castToBaseString(a)->compareCaseInsensitive(b) < 0; });
    names->moveObject(names->indexOfObject(localizedText(::subscriptions)), 0);
    return names;
}

BaseDictionary* Manager::getAddonsByGroups() {
    const Lock lock = scopedLock();
    return retainAutorelease(addonsByGroup_.get());
}

void Manager::loadAddons() {
    BaseAutoreleaseInstance pool;
    const Lock lock = scopedLock();
    setLocalAddons_copy(findInstalledAddons());
}

BaseArray* Manager::findInstalledAddons() {
    auto* addons = make<BaseArray>();
    for (BaseString* path : ItemsOf<BaseString>(StoragePaths::listFilesWithExtension(
             BaseInstalledAddon::documentsFolder(), "bir"_S, {.fullPaths = true}))) {
        BaseAutoreleaseInstance pool;
        auto* document = orEmpty(castToBaseDictionary(JSONParser::parseJSON(BaseFile::contentsAtPath(path), false)));
        if (document->count() == document->containsKey("metadata"_S)) continue;
        BaseString* key = decodeFileName(path->lastPathComponent(false));
        addons->addObject(Dict("key"_S, key, "name"_S,
                               document->dictionaryForKey("metadata"_S)->stringForKey("wholePackageName"_S, key)));
    }
    return addons;
}

void Manager::setLocalAddons_copy(BaseArray* addons) {
    BaseAutoreleaseInstance pool;
    auto* addonsByKey = make<BaseDictionary>();
    for (BaseObject* item : *orEmpty(addons)) {
        BaseString* key = orEmpty(castToBaseDictionary(item))->stringForKey("key"_S);
        if (key)
            addonsByKey->setObjectForKey(item, key);
        else
            logWarning("Corrupted item found");
    }
    sortAddonsByGroup(addonsByKey);
}

void Manager::sortAddonsByGroup(BaseDictionary* addonsByKey) {
    auto* groups = make<BaseDictionary>();
    for (const auto& [key, entry] : *addonsByKey)
        groups->arrayForKeyCreating(groupNameForKey(castToBaseString(key)))->addObject(entry);
    for (const auto& [name, entries] : *groups) sortByName(castToBaseArray(entries), true);
    const Lock lock = scopedLock();
    addonsByGroup_ = groups;
}

#include "core/settings/ConfigurationManager.h"

#include <algorithm>
#include <cmath>

#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/WindowsRegistry.h"
#include "core/settings/defaultSettings.h"
#include "core/text/Format.h"
#include "core/text/paths.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseNumber.h"
#include "platform/clock.h"
#include "platform/data_root.h"
#include "platform/process.h"

namespace {

constexpr const char* levelNames[] = {"system", "admin", "user"};

struct KeyPath {
    BaseString* group;
    BaseString* key;
};

/// One dot parts group and key. Other paths are keys of the group "default", where the last part counts.
KeyPath split(BaseString* keyPath) {
    if (!keyPath) return {"default"_S, ""_S};
    const std::string_view text = keyPath->view();
    const std::size_t dot = text.rfind('.');
    if (dot == std::string_view::npos) return {"default"_S, keyPath};
    BaseString* key = str(text.substr(dot + 1));
    const std::string_view group = text.substr(0, dot);
    return {group.find('.') == std::string_view::npos ? str(group) : "default"_S, key};
}

/// Below the private folder or, before anybody has named a root for that, where the user's data are by default.
BaseString* defaultFolder() {
    BaseString* folder = StoragePaths::privateDirectory();
    return formatted("%S%P", folder->isEmpty() ? str(platform::dataRoot()) : folder, "config");
}

LockedObjectSlot<BaseString> sharedFolder;  ///< for the factory of the shared instance

SharedInstanceHolder& sharedHolder() {
    static SharedInstanceHolder& holder =
        *new SharedInstanceHolder([]() -> BaseObject* { return new ConfigurationManager(sharedFolder.get()); });
    return holder;
}

}  // namespace

ConfigurationManager* ConfigurationManager::sharedInstance(BaseString* folder) {
    if (folder && !existingInstance()) sharedFolder.set(folder);
    return static_cast<ConfigurationManager*>(sharedHolder().instance());
}

ConfigurationManager* ConfigurationManager::existingInstance() {
    return static_cast<ConfigurationManager*>(sharedHolder().existingInstance());
}

ConfigurationManager::ConfigurationManager(BaseString* folder)
    : BaseThread(false), folder_(folder ? folder : defaultFolder()) {
    BaseAutoreleaseInstance pool;
    const bool isKnown = !group("default"_S, User)->isOutOfReach();
    if (isKnown && !getBoolValue("useConfigMgr"_S)) importPreviousSettings();
    startThread();
}

ConfigurationManager::~ConfigurationManager() {
    stopThread();
    saveChanges();
}

SettingsGroup* ConfigurationManager::group(BaseString* name, Level level) {
    if (SettingsGroup* known = groups_[level].objectForKey(name)) return known;
    return static_cast<SettingsGroup*>(groups_[level].objectForKeyCreating(name, [&] {
        return make<SettingsGroup>(formatted("%S/%S/%S.json", folder_.get(), levelNames[level], name),
                                   [this] { updateAndNotify([this] { hasChanges_ = true; }); });
    }));
}

// Reading

BaseObject* ConfigurationManager::getValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    const auto [groupName, key] = split(keyPath);
    for (const Level level : {User, Admin, System})
        if (BaseObject* value = group(groupName, level)->getValue(key)) return pool.keep(value);
    return pool.keep(defaultSettings()->objectForKey(keyPath));
}

bool ConfigurationManager::hasValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    const auto [groupName, key] = split(keyPath);
    return group(groupName, User)->hasValue(key);
}

bool ConfigurationManager::getBoolValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    BaseNumber* number = castToBaseNumber(getValue(keyPath));
    return number && number->boolValue();
}

int32_t ConfigurationManager::getIntValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    BaseNumber* number = castToBaseNumber(getValue(keyPath));
    return number ? number->intValue() : 0;
}

int64_t ConfigurationManager::getIntegerValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    BaseNumber* number = castToBaseNumber(getValue(keyPath));
    return number ? number->longLongValue() : 0;
}

double ConfigurationManager::getDoubleValue(BaseString* keyPath, double fallback) {
    BaseAutoreleaseInstance pool;
    BaseNumber* number = castToBaseNumber(getValue(keyPath));
    return number ? number->doubleValue() : fallback;
}

BaseString* ConfigurationManager::getStringValue(BaseString* keyPath) { return castToBaseString(getValue(keyPath)); }

// Changing

bool ConfigurationManager::storeValue(BaseString* keyPath, BaseObject* value) {
    if (value && !(value = asReadersExpect(keyPath, value))) return false;
    const auto [groupName, key] = split(keyPath);
    for (const Level level : {System, Admin})
        if (!group(groupName, level)->allowOverride(key)) return false;
    group(groupName, User)->setValue(value, key, true);
    return true;
}

bool ConfigurationManager::setDoubleValue(BaseString* keyPath, double value) {
    return !std::isnan(value) && setValue(keyPath, value);
}

void ConfigurationManager::removeValue(BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    const auto [groupName, key] = split(keyPath);
    group(groupName, User)->removeValue(key);
}

void ConfigurationManager::setDefaultValue(BaseString* keyPath, BaseObject* value) {
    defaultSettings()->setObjectForKey(value, keyPath);
}

void ConfigurationManager::importPreviousSettings() {
    const std::string program = platform::executablePath();
    const std::string_view name = paths::withoutExtension(paths::lastComponent(program));
    auto* registry = make<WindowsRegistry>(formatted("user/Software/Orbelk/%S/Settings", name));
    BaseObject* previous = registry->hasKey() ? registry->readTree() : nullptr;
    for (const auto& [keyPath, value] : *orEmpty(castToBaseDictionary(previous))) {
        const bool isSetting =
            castToBaseString(value) || castToBaseNumber(value) || castToBaseArray(value) || castToBaseDictionary(value);
        if (isSetting) setValue(castToBaseString(keyPath), value);
    }
    setValue("useConfigMgr"_S, true);
}

// Observers

void ConfigurationManager::observe(BaseObject* observer, BaseString* keyPath, SettingsGroup::Observer function,
                                   NotificationThread mode) {
    BaseAutoreleaseInstance pool;
    const auto [groupName, key] = split(keyPath);
    group(groupName, User)->addObserver(observer, key, std::move(function), mode);
}

void ConfigurationManager::removeObserver(BaseObject* observer, BaseString* keyPath) {
    BaseAutoreleaseInstance pool;
    const auto [groupName, key] = split(keyPath);
    group(groupName, User)->removeObserver(observer, key);
}

// Saving

void ConfigurationManager::threadMethod() {
    constexpr double burst = 0.01, pause = 0.5;  // seconds
    for (; isRunning(); sleep(pause)) {
        waitUntil([this] { return hasChanges_; });
        sleep(burst);
        updateAndNotify([this] { hasChanges_ = false; });
        if (!saveGroups(&SettingsGroup::saveWhenDue)) updateAndNotify([this] { hasChanges_ = true; });
    }
}

bool ConfigurationManager::saveGroups(bool (SettingsGroup::*save)(double longestWait)) {
    constexpr double patience = 5;  // seconds
    const double end = platform::monotonicSeconds() + patience;
    BaseAutoreleaseInstance pool;
    std::lock_guard lock(saving_);
    bool isSaved = true;
    for (auto& level : groups_) {
        for (const auto& [name, group] : level) {
            bool isGroupSaved = false;
            runLoggingExceptions("Saving the settings", [&, group = static_cast<SettingsGroup*>(group)] {
                isGroupSaved = (group->*save)(end - platform::monotonicSeconds());
            });
            isSaved &= isGroupSaved;
        }
    }
    return isSaved;
}

// For remote clients

BaseDictionary* ConfigurationManager::getAllSettings() {
    auto* settings = make<BaseDictionary>();
    for (const auto& [name, group] : groups_[User])
        settings->addEntriesFromDictionary(static_cast<SettingsGroup*>(group)->records());
    return settings;
}

BaseArray* ConfigurationManager::getAllKeyPaths() {
    BaseArray* keys = getAllSettings()->allKeys();
    keys->sortAscending();
    return keys;
}

static const RemoteClass<ConfigurationManager> remote{
    {"static ConfigurationManager* sharedInstance()", [] { return ConfigurationManager::sharedInstance(); },
     describe::ByReference},
    {"BaseObject* getValue(KeyRef aKeyPath)", &ConfigurationManager::getValue},
    {"bool setValue(KeyRef aKeyPath, BaseObject* aValue)", &ConfigurationManager::setValue<BaseObject*>},
    {"void removeValue(KeyRef aKeyPath)", &ConfigurationManager::removeValue},
    {"BaseArray* getAllKeyPaths()", &ConfigurationManager::getAllKeyPaths},
    {"BaseDictionary* getAllSettings()", &ConfigurationManager::getAllSettings},
};

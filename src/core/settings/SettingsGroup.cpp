#include "core/settings/SettingsGroup.h"

#include <algorithm>
#include <random>

#include "core/formats/BaseTEA.h"
#include "core/io/BaseFile.h"
#include "core/notifications/NotificationCenter.h"
#include "core/notifications/tellAll.h"
#include "core/settings/BaseDeviceIdentifier.h"
#include "core/text/Format.h"
#include "core/text/characters.h"
#include "core/values/Base64.h"
#include "platform/clock.h"
#include "platform/file_lock.h"

namespace {

BaseString* const checksumKey = "checksum"_S;

/// Tells the files apart that were begun anew, since the last one was gone or damaged. No setting has a dot in its key.
BaseString* const originKey = ".origin"_S;

BaseString* newOrigin() {
    std::random_device random;
    return formatted("%08X%08X", random(), random());
}

/// The one group that users may edit by hand.
BaseDocument::HashMode hashModeOf(BaseString* filePath) {
    return filePath->view().ends_with("/xplane.json") ? BaseDocument::HashIgnored : BaseDocument::HashRequired;
}

// Passwords

bool isPasswordKey(BaseString* key) {
    constexpr std::string_view word = "password";
    const std::string_view text = key->view();
    return std::search(text.begin(), text.end(), word.begin(), word.end(),
                       [](char a, char b) { return characters::lower(a) == b; }) != text.end();
}

/// Null while the application is unknown.
BaseTEA* passwordCipher() {
    BaseString* identity = BaseDeviceIdentifier::sharedInstance()->getAppUniqueId();
    return identity->isEqual("Unknown"_S) ? nullptr : make<BaseTEA>(identity);
}

BaseString* enciphered(BaseString* password) {
    BaseTEA* cipher = passwordCipher();
    return cipher ? base64EncodeBuffer(cipher->encipherString(password)) : nullptr;
}

/// Empty for what another application stored.
BaseString* deciphered(BaseString* stored) {
    BaseTEA* cipher = passwordCipher();
    BaseString* password = cipher ? cipher->decipherString(base64DecodeString(stored)) : nullptr;
    return password && password->isValidUTF8() ? password : ""_S;
}

}  // namespace

SettingsGroup::SettingsGroup(BaseString* filePath, std::function<void()> changed)
    : BaseDocument(hashModeOf(filePath), Unlocked, checksumKey), changed_(std::move(changed)) {
    BaseFile::createDirectoryAtPath(filePath->stringByDeletingLastPathComponent(), true);
    setFilePath(filePath);
    load();
    setModified(false);  // a missing file needs no empty one
    if (isOutOfReach()) changed_();
}

BaseObject* SettingsGroup::getValue(BaseString* key) {
    BaseDictionary* record = content->dictionaryForKey(key);
    BaseObject* value = record->objectForKey("value"_S);
    const bool isString = castToBaseString(value) || !value;  // a password that could not be enciphered is missing
    return isString && record->count() > 0 && isPasswordKey(key) ? deciphered(castToBaseString(value)) : value;
}

bool SettingsGroup::allowOverride(BaseString* key) {
    return content->dictionaryForKey(key)->intForKey("allowOverride"_S, 1) != 0;
}

BaseDictionary* SettingsGroup::records() {
    auto* records = static_cast<BaseDictionary*>(content->copy(ShareValues));
    records->removeObjectForKey(originKey);
    return records;
}

void SettingsGroup::setValue(BaseObject* value, BaseString* key, bool allowOverride) {
    if (key->isEmpty() || key->isEqual(checksumKey)) return;
    BaseString* string = castToBaseString(value);
    BaseObject* stored = string && isPasswordKey(key) ? enciphered(string) : value;
    const KeyValueSetResult change = store(Dict("value"_S, stored, "allowOverride"_S, allowOverride), key);
    if (change == KeyValueSetResult::Unchanged) return;
    noteChange();
    tellObservers(key, value, change);
}

void SettingsGroup::removeValue(BaseString* key) {
    if (store(nullptr, key) != KeyValueSetResult::Removed) return;
    noteChange();
    tellObservers(key, nullptr, KeyValueSetResult::Removed);
}

/// Null removes the record.
KeyValueSetResult SettingsGroup::store(BaseDictionary* record, BaseString* key) {
    std::lock_guard lock(changing_);
    const KeyValueSetResult change = content->setObjectForKey(record, key);
    if (change != KeyValueSetResult::Unchanged) unsaved_.emplace(key->view());
    return change;
}

void SettingsGroup::noteChange() {
    setModified(true);
    changed_();
}

// The file

bool SettingsGroup::saveWhenDue(double longestWait) {
    constexpr double shortestPause = 0.5, longestPause = 60;  // seconds
    if (platform::monotonicSeconds() < nextTry_) return false;
    const bool isSaved = saveIfModified(longestWait);
    pause_ = isSaved ? 0 : std::clamp(2 * pause_, shortestPause, longestPause);
    nextTry_ = platform::monotonicSeconds() + pause_;
    return isSaved;
}

bool SettingsGroup::saveIfModified(double longestWait) {
    if (!isModified() && !isOutOfReach()) return true;
    BaseString* folder = filePath()->stringByDeletingLastPathComponent();
    BaseFile::createDirectoryAtPath(folder, true);  // it may have been out of reach
    const platform::FileLock turn(BaseFile::genericPathToOS(formatted("%S%P", folder, ".lock"))->view(), longestWait);
    if (!catchUp()) return false;
    if (!isModified()) return true;
    if (beginsAnew()) content->setObjectForKey(newOrigin(), originKey);
    {
        std::lock_guard lock(changing_);
        beingSaved_.merge(unsaved_);
        unsaved_.clear();
    }
    if (!save()) return false;
    std::lock_guard lock(changing_);
    saved_.merge(beingSaved_);
    beingSaved_.clear();
    return true;
}

void SettingsGroup::takeIn(BaseDictionary* stored) {
    std::vector<std::pair<BaseString*, KeyValueSetResult>> changes;
    {
        std::lock_guard lock(changing_);
        // Who began the file anew may have known less than we do, and old values of what we had changed. Without an
        // origin it comes from a person or an earlier version.
        BaseObject* origin = stored->objectForKey(originKey);
        const bool continuesOurs = !origin || objectsAreEqual(origin, content->objectForKey(originKey));
        const auto take = [&](BaseString* key) {
            const std::string name(key->view());
            const bool isOurs = unsaved_.contains(name) || beingSaved_.contains(name) || key->isEqual(originKey);
            if (isOurs || (!continuesOurs && saved_.contains(name))) return;
            const KeyValueSetResult change = content->setObjectForKey(stored->objectForKey(key), key);
            if (change == KeyValueSetResult::Unchanged) return;
            changes.emplace_back(key, change);
            saved_.erase(name);
        };
        if (continuesOurs)
            for (BaseString* key : *content->allKeysAsStrings())
                if (!stored->containsKey(key)) take(key);
        for (BaseString* key : *stored->allKeysAsStrings()) take(key);
        // Last: where memory was refused before, the next call must see the same.
        content->setObjectForKey(origin, originKey);
    }
    // On another thread: whoever saves holds locks that an observer may need.
    for (const auto& [key, change] : changes)
        NotificationCenter::sharedInstance()->runOnThread(
            [self = Retained(this), key = Retained(key), change = change] {
                self->tellObservers(key, self->getValue(key), change);
            });
}

// Observers

/// Ends the observations that pass the test. They are to be dropped after the lock: their functions may own objects
/// that turn to the settings when they die.
template <class Test>
std::vector<SettingsGroup::Observation> SettingsGroup::takeObservations(Test test) {
    const auto taken = std::stable_partition(observations_.begin(), observations_.end(), std::not_fn(test));
    std::vector<Observation> result(taken, observations_.end());
    observations_.erase(taken, observations_.end());
    return result;
}

void SettingsGroup::tellObservers(BaseString* key, BaseObject* value, KeyValueSetResult change) {
    std::vector<Observation> told, ended;
    {
        std::lock_guard lock(observationsMutex_);
        ended = takeObservations([](const Observation& one) { return !one.subscription->subscriber->getObject(); });
        std::copy_if(observations_.begin(), observations_.end(), std::back_inserter(told),
                     [key](const Observation& one) { return one.key->isEqual(key); });
    }
    if (told.empty()) return;
    BaseDictionary* data = Dict("message"_S, make<ConfigurationMessage>(key, value, change));
    tellAll(told, [&](const Observation& one) {
        NotificationCenter::deliver(one.subscription->mode,
                                    make<NotificationMessage>(key, data, nullptr, one.subscription, NotifySync));
    });
}

void SettingsGroup::addObserver(BaseObject* observer, BaseString* key, Observer function, NotificationThread mode) {
    if (!observer) return;
    BaseAutoreleaseInstance pool;
    if (!function)
        function = [observer](ConfigurationMessage& change) {
            observer->configurationChanged(change.keyPath, change.value, static_cast<int>(change.changeType));
        };
    const auto handler = [function = std::move(function)](NotificationMessage& message) {
        function(*message.data->objectForKey<ConfigurationMessage>("message"_S));
    };
    // For a setting both ways to the main thread are one: at once if the change is made there.
    if (mode == NotifyMainThreadNextFrame) mode = NotifyMainThread;
    std::lock_guard lock(observationsMutex_);
    observations_.push_back({key, make<NotificationSubscription>(observer, handler, mode)});
}

void SettingsGroup::removeObserver(BaseObject* observer, BaseString* key) {
    BaseAutoreleaseInstance pool;
    WeakRefObject* reference = BaseObject::weakReference(observer);
    std::vector<Observation> ended;
    std::lock_guard lock(observationsMutex_);
    ended = takeObservations([&](const Observation& one) {
        return one.subscription->subscriber.get() == reference && one.key->isEqual(key);
    });
    for (const Observation& one : ended) one.subscription->end();
}

#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "core/formats/BaseDocument.h"
#include "core/notifications/NotificationMessage.h"
#include "core/settings/ConfigurationMessage.h"

/// The settings that share the first part of their key paths, at one level. Each is stored with a mark that tells
/// whether higher levels may override it.
///
/// Strings whose key mentions a password are stored enciphered, and not at all while nobody has told who the
/// application is. Any thread may read, change and observe settings; the file is written by whoever calls
/// `saveIfModified`, one at a time. Programs may share it: each writes the settings that it has changed.
class SettingsGroup final : public BaseDocument {
public:
    using Observer = std::function<void(ConfigurationMessage&)>;

    /// Loads the file, whose folder is made if it is missing. `changed` is called after each effective change, on the
    /// thread that made it.
    SettingsGroup(BaseString* filePath, std::function<void()> changed);

    BaseObject* getValue(BaseString* key);
    /// True for keys that aren't stored.
    bool allowOverride(BaseString* key);
    bool hasValue(BaseString* key) { return content->containsKey(key); }
    BaseDictionary* records() { return content; }

    void setValue(BaseObject* value, BaseString* key, bool allowOverride);
    void removeValue(BaseString* key);
    /// First takes over what other programs have changed. False when there are changes that could not be written, or a
    /// file that could not be read yet.
    bool saveIfModified();

    /// Without a function, the observer's `configurationChanged` is called.
    void addObserver(BaseObject* observer, BaseString* key, Observer function, NotificationThread mode);
    void removeObserver(BaseObject* observer, BaseString* key);

private:
    struct Observation {
        Retained<BaseString> key;
        Retained<NotificationSubscription> subscription;
    };

    void takeIn(BaseDictionary* stored) override;
    KeyValueSetResult store(BaseDictionary* record, BaseString* key);
    void noteChange();
    void tellObservers(BaseString* key, BaseObject* value, KeyValueSetResult change);
    template <class Test>
    std::vector<Observation> takeObservations(Test test);

    const std::function<void()> changed_;
    std::mutex changing_;                            ///< for the content and the next
    std::set<std::string, std::less<>> ownChanges_;  ///< keys, since the last save
    std::mutex observationsMutex_;
    std::vector<Observation> observations_;
};

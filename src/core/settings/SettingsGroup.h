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
    BaseDictionary* records();

    void setValue(BaseObject* value, BaseString* key, bool allowOverride);
    void removeValue(BaseString* key);
    /// First takes over what other programs have changed. False when there are changes that could not be written, or a
    /// file that could not be read yet. Waits that many seconds for a program that has its turn and hangs.
    bool saveIfModified(double longestWait = 5);
    /// The same for who calls again and again: after a failure it waits for a while before it tries again, which then
    /// counts as another failure.
    bool saveWhenDue(double longestWait);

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
    std::mutex changing_;  ///< for the content and the next
    // Keys of what this program has changed. What another changes later leaves the last
    std::set<std::string> unsaved_, beingSaved_, saved_;
    double pause_ = 0, nextTry_ = 0;  ///< seconds, after a failure
    std::mutex observationsMutex_;
    std::vector<Observation> observations_;
};

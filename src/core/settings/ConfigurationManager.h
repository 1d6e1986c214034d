#pragma once

#include <mutex>

#include "core/settings/SettingsGroup.h"
#include "core/threads/BaseThread.h"

/// All settings of the program, by key path: "camera.distance" is the setting "distance" of the group "camera"; a path
/// without a group belongs to "default".
///
/// A value comes from the user's settings, else from those of the administrator, of the system, and last from the
/// built-in defaults. Any thread may read, change and observe. Changes are on disk about half a second later, or after
/// `saveChanges`.
class ConfigurationManager final : public Object<"ConfigurationManager", BaseKeyPathStorageObject>, public BaseThread {
public:
    static ConfigurationManager* sharedInstance() { return sharedInstance(nullptr); }
    /// The folder counts when this makes the manager; null stands for "config" in the private folder.
    static ConfigurationManager* sharedInstance(BaseString* folder);
    /// Null as long as nobody has asked for settings.
    static ConfigurationManager* existingInstance();

    /// Imports the settings of an earlier version, unless the folder has seen that before.
    explicit ConfigurationManager(BaseString* folder);
    ~ConfigurationManager() override;

    BaseObject* getValue(BaseString* keyPath);
    /// Whether the user has set it.
    bool hasValue(BaseString* keyPath);
    // Only numbers read as numbers, and only strings as strings.
    bool getBoolValue(BaseString* keyPath);
    int32_t getIntValue(BaseString* keyPath);
    int64_t getIntegerValue(BaseString* keyPath);
    double getDoubleValue(BaseString* keyPath, double fallback = 0);
    BaseString* getStringValue(BaseString* keyPath);

    /// False, with nothing changed, where the administrator or the system forbids it.
    template <class V>
    bool setValue(BaseString* keyPath, const V& value) {
        BaseAutoreleaseInstance pool;
        return storeValue(keyPath, boxed(value));
    }
    /// NaN isn't stored: false.
    bool setDoubleValue(BaseString* keyPath, double value);
    void removeValue(BaseString* keyPath);
    /// What holds when nobody has set anything.
    static void setDefaultValue(BaseString* keyPath, BaseObject* value);

    /// The function gets each change that the user makes, on the thread that the mode names. It may be a member
    /// function of the observer; without one, the observer's `configurationChanged` is called.
    template <class T, class F = std::nullptr_t>
    void addObserver(T* observer, BaseString* keyPath, F function = nullptr, NotificationThread mode = NotifySync) {
        if constexpr (std::is_member_function_pointer_v<F>)
            observe(
                observer, keyPath, [=](ConfigurationMessage& change) { (observer->*function)(change); }, mode);
        else
            observe(observer, keyPath, std::move(function), mode);
    }
    void removeObserver(BaseObject* observer, BaseString* keyPath);

    /// Writes all changes now, after a save that may be under way. False if any could not be written. Programs that
    /// hang while they hold a lock keep it waiting for 5 seconds in all.
    bool saveChanges() { return saveGroups(&SettingsGroup::saveIfModified); }

    BaseArray* getAllKeyPaths();
    /// The stored records of the user's groups in one dictionary.
    BaseDictionary* getAllSettings();

private:
    enum Level { System, Admin, User, LevelCount };

    void threadMethod() override;
    SettingsGroup* group(BaseString* name, Level level);
    bool storeValue(BaseString* keyPath, BaseObject* value);
    void observe(BaseObject* observer, BaseString* keyPath, SettingsGroup::Observer function, NotificationThread mode);
    void importPreviousSettings();
    bool saveGroups(bool (SettingsGroup::*save)(double longestWait));

    const Retained<BaseString> folder_;
    BaseTypedDictionary<SettingsGroup> groups_[LevelCount];  ///< by name, made when they are first asked for
    std::mutex saving_;
    bool hasChanges_ = false;  ///< guarded by the thread's lock
};

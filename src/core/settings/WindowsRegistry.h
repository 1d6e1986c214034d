#pragma once

#include "core/containers/BaseDictionary.h"
#include "platform/previous_settings.h"

/// Reads a part of the registry, where an earlier version kept its settings. Other systems have none.
///
/// The tree is read as it was when the object was made, whatever other programs change meanwhile.
class WindowsRegistry final : public BaseObject {
public:
    /// "user/Software/..." and the like. The roots are "root", "config", "user", "machine" and "users".
    explicit WindowsRegistry(BaseString* path) : path_(path) {}

    /// Whether there is a key of that path.
    bool hasKey();
    /// A key as a dictionary of its values and subkeys, or the one value that the path names; a path with "/" at its
    /// end names the default value of its key. Null, with the reason in the log, where nothing can be read.
    BaseObject* readTree();

    /// The object for a value of that registry type; null for a type that no setting has.
    static BaseObject* valueFromBuffer(uint32_t type, const std::vector<uint8_t>& data);

private:
    BaseDictionary* details(BaseString* what) const;
    platform::SettingsRoot splitKeyPath(std::string& subPath) const;
    BaseObject* recurseReadKey(platform::SettingsRoot root, const std::string& subPath);
    BaseObject* readSingleValue(platform::SettingsRoot root, const std::string& subPath);

    const Retained<BaseString> path_;
    platform::SettingsSnapshot snapshot_;
};

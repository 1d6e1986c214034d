/*
 * Answers for a system that has no such settings tree: a key carries ENOENT from its construction,
 * and committing or rolling back has nothing to do.
 */
#include "platform/previous_settings.h"

#include <cerrno>

namespace platform {

SettingsSnapshot::SettingsSnapshot() = default;
SettingsSnapshot::~SettingsSnapshot() = default;
void SettingsSnapshot::commit() {}
void SettingsSnapshot::rollBack() {}

SettingsKey::SettingsKey(const SettingsSnapshot&, SettingsRoot, std::string_view) : error(ENOENT) {}
SettingsKey::~SettingsKey() = default;
// No value at all, since an empty list would mean a key that opened but has no subkeys.
std::optional<std::vector<std::string>> SettingsKey::subkeys() { return {}; }
std::optional<std::vector<StoredSetting>> SettingsKey::values() { return {}; }
std::optional<StoredSetting> SettingsKey::value(std::string_view) { return {}; }

std::u16string expandEnvironment(const std::u16string& text) { return text; }

}  // namespace platform

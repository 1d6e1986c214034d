#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The settings tree that an earlier version kept in the Windows registry. Elsewhere there is none: no key opens.
namespace platform {

enum class SettingsRoot { Classes, Config, User, Machine, Users };

/// A value as it is stored; text is UTF-16 in the machine's byte order.
struct StoredSetting {
    std::string name;   ///< empty for the key's default value
    uint32_t type = 0;  ///< the registry's number: 1 text, 2 text with environment references, 3 bytes, 4 32-bit...
    std::vector<uint8_t> data;
};

/// A consistent view of the tree: other programs' changes stay out of it until it is closed. Where the system offers
/// no such view, it shows the tree as it is at each read.
class SettingsSnapshot {
public:
    SettingsSnapshot();
    ~SettingsSnapshot();  ///< commits
    SettingsSnapshot(const SettingsSnapshot&) = delete;
    SettingsSnapshot& operator=(const SettingsSnapshot&) = delete;

    void commit();
    void rollBack();

private:
    friend class SettingsKey;
    void* transaction = nullptr;
};

/// One key, open for reading.
class SettingsKey {
public:
    /// `path` has "/" between keys. `error` is the system's number when the key can't be opened, else 0.
    SettingsKey(const SettingsSnapshot& snapshot, SettingsRoot root, std::string_view path);
    ~SettingsKey();
    SettingsKey(const SettingsKey&) = delete;
    SettingsKey& operator=(const SettingsKey&) = delete;

    /// Nothing on failure, with the reason in `error`.
    std::optional<std::vector<std::string>> subkeys();
    std::optional<std::vector<StoredSetting>> values();
    std::optional<StoredSetting> value(std::string_view name);

    int32_t error = 0;

private:
    void* key = nullptr;
};

/// Text with its environment references, such as %appdata%, replaced.
std::u16string expandEnvironment(const std::u16string& text);

}  // namespace platform

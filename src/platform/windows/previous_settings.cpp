/*
 * Reads registry keys and values, through a transaction where the system offers one and directly
 * where it does not. A `SettingsSnapshot` owns the transaction; a `SettingsKey` uses it just to
 * open its own handle, which it closes itself. The reading methods leave the system's result in
 * `error`: an empty optional comes with a nonzero `error`, while an empty list is a success. Names
 * go in and out as UTF-8.
 */
#include "platform/previous_settings.h"

#include <windows.h>

#include <ktmw32.h>

#include <algorithm>
#include <cstring>

#include "platform/windows/text.h"

namespace platform {

namespace {

HKEY rootKey(SettingsRoot root) {
    switch (root) {
        case SettingsRoot::Classes:
            return HKEY_CLASSES_ROOT;
        case SettingsRoot::Config:
            return HKEY_CURRENT_CONFIG;
        case SettingsRoot::User:
            return HKEY_CURRENT_USER;
        case SettingsRoot::Machine:
            return HKEY_LOCAL_MACHINE;
        case SettingsRoot::Users:
            return HKEY_USERS;
    }
    return nullptr;
}

/// Systems without transactions may still hand something out, which is no handle and ends the program that uses it.
bool opensTransaction(void* transaction) {
    // The flags themselves are of no interest: the call succeeds only for a handle that is open in
    // this process.
    DWORD flags = 0;
    return transaction && transaction != INVALID_HANDLE_VALUE && GetHandleInformation(transaction, &flags);
}

}  // namespace

SettingsSnapshot::SettingsSnapshot() : transaction(CreateTransaction(nullptr, nullptr, 0, 0, 0, 0, nullptr)) {}

// A snapshot that goes out of scope is committed, unless `rollBack` came first and left no
// transaction.
SettingsSnapshot::~SettingsSnapshot() { commit(); }

void SettingsSnapshot::commit() {
    if (opensTransaction(transaction)) CommitTransaction(transaction);
    if (opensTransaction(transaction)) CloseHandle(transaction);
    // Null turns a second call, such as the destructor's after an explicit commit, into one that
    // does nothing. A key opened from this snapshot afterwards goes straight to the registry.
    transaction = nullptr;
}

void SettingsSnapshot::rollBack() {
    if (opensTransaction(transaction)) RollbackTransaction(transaction);
    if (opensTransaction(transaction)) CloseHandle(transaction);
    transaction = nullptr;
}

SettingsKey::SettingsKey(const SettingsSnapshot& snapshot, SettingsRoot root, std::string_view path) {
    std::wstring subPath = widened(path);
    // Callers write "Software/Example", and the registry wants a backslash between the names.
    std::replace(subPath.begin(), subPath.end(), L'/', L'\\');
    HKEY opened = nullptr;
    // Stands for "no transaction", so that the direct attempt below runs in that case as well.
    error = ERROR_CALL_NOT_IMPLEMENTED;
    if (opensTransaction(snapshot.transaction))
        error =
            RegOpenKeyTransactedW(rootKey(root), subPath.c_str(), 0, KEY_READ, &opened, snapshot.transaction, nullptr);
    // Systems without transactions refuse in many ways; a key that is really missing is missing here as well.
    if (error) error = RegOpenKeyExW(rootKey(root), subPath.c_str(), 0, KEY_READ, &opened);
    key = opened;
}

SettingsKey::~SettingsKey() {
    if (key) RegCloseKey(static_cast<HKEY>(key));
}

std::optional<std::vector<std::string>> SettingsKey::subkeys() {
    std::vector<std::string> names;
    wchar_t name[256];  // no key's name is longer
    for (DWORD index = 0;; ++index) {
        // The call reads the room from `length` and overwrites it with the name's length without
        // the terminator, so it must be set anew in each round.
        DWORD length = static_cast<DWORD>(std::size(name));
        error = RegEnumKeyExW(static_cast<HKEY>(key), index, name, &length, nullptr, nullptr, nullptr, nullptr);
        if (error == ERROR_NO_MORE_ITEMS) break;
        // A failure halfway drops the names found so far, so a caller never takes part of a list
        // for the whole.
        if (error) return {};
        names.push_back(narrowed({name, length}));
    }
    // Running out of items is the normal end of the loop, not an error to report.
    error = 0;
    return names;
}

std::optional<std::vector<StoredSetting>> SettingsKey::values() {
    DWORD longestName = 0, longestData = 0;
    error = RegQueryInfoKeyW(static_cast<HKEY>(key), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             &longestName, &longestData, nullptr, nullptr);
    if (error) return {};

    std::vector<StoredSetting> found;
    // The system counts the longest name without its terminator but needs room for it: a longest
    // name of 11 characters takes a buffer of 12.
    std::wstring name(longestName + 1, L'\0');
    std::vector<uint8_t> data(longestData);
    for (DWORD index = 0;; ++index) {
        // Both sizes are input and output, so each round offers the full buffers again.
        DWORD nameLength = static_cast<DWORD>(name.size()), size = static_cast<DWORD>(data.size()), type = 0;
        error =
            RegEnumValueW(static_cast<HKEY>(key), index, name.data(), &nameLength, nullptr, &type, data.data(), &size);
        if (error == ERROR_NO_MORE_ITEMS) break;
        if (error) return {};
        found.push_back({narrowed({name.data(), nameLength}), type, {data.begin(), data.begin() + size}});
    }
    error = 0;
    return found;
}

std::optional<StoredSetting> SettingsKey::value(std::string_view name) {
    const std::wstring wideName = widened(name);
    StoredSetting found;
    found.name = name;
    DWORD type = 0, size = 0;
    // Without a buffer the call reports just the size, which makes room for the second call.
    error = RegQueryValueExW(static_cast<HKEY>(key), wideName.c_str(), nullptr, nullptr, nullptr, &size);
    if (error) return {};
    found.data.resize(size);
    error = RegQueryValueExW(static_cast<HKEY>(key), wideName.c_str(), nullptr, &type, found.data.data(), &size);
    if (error) return {};
    found.type = type;
    // The second call has put the number of bytes it really delivered into `size`.
    found.data.resize(size);
    return found;
}

std::u16string expandEnvironment(const std::u16string& text) {
    const std::wstring source(text.begin(), text.end());
    // The count includes the terminator: "%OS%" becomes "Windows_NT", 10 characters, and gives 11.
    // Hence the `- 1` below.
    std::wstring expanded(ExpandEnvironmentStringsW(source.c_str(), nullptr, 0), L'\0');
    const DWORD length =
        ExpandEnvironmentStringsW(source.c_str(), expanded.data(), static_cast<DWORD>(expanded.size()));
    // When the expansion fails, the caller gets the text back as it was.
    if (!length) return text;
    return {expanded.begin(), expanded.begin() + length - 1};
}

}  // namespace platform

/*
 * Turns registry keys and values into strings, numbers, buffers, arrays and dictionaries.
 * `readTree` splits the path into a root and the rest, then either walks a key with its subkeys or
 * reads one value; both ways end in `valueFromBuffer`. Keys are opened through the one snapshot of
 * the object. The private helpers report a bad path or an unreadable key by an exception, which
 * `readTree` logs and turns into null, while `hasKey` lets it through to its caller.
 */
#include "core/settings/WindowsRegistry.h"

#include <algorithm>

#include "core/formats/byteOrder.h"
#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/text/characters.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"

using platform::SettingsKey;
using platform::SettingsRoot;

namespace {

/// The registry's numbers for the types of values.
enum ValueType : uint32_t { Text = 1, ExpandableText = 2, Bytes = 3, Integer32 = 4, TextList = 7, Integer64 = 11 };

// Names are compared with the lowercased start of the path, so they must be in lower case here.
const struct {
    std::string_view name;
    SettingsRoot root;
} roots[] = {
    {"root", SettingsRoot::Classes},    {"config", SettingsRoot::Config}, {"user", SettingsRoot::User},
    {"machine", SettingsRoot::Machine}, {"users", SettingsRoot::Users},
};

/// Text without the NULs behind it, which not every program writes.
std::u16string textOf(const std::vector<uint8_t>& data) {
    std::u16string text;
    // An odd byte at the end is left out: 5 bytes give two characters.
    for (std::size_t i = 0; i + 1 < data.size(); i += 2) text += byteOrder::littleEndian<uint16_t>(&data[i]);
    // When there is nothing but NULs, `npos + 1` is 0 and the whole text goes.
    text.erase(text.find_last_not_of(u'\0') + 1);
    return text;
}

BaseString* stringOf(std::u16string_view text) {
    return BaseString::stringWithUTF16(text.data(), static_cast<int64_t>(text.size()));
}

// Splits at single NULs. "a", NUL, "b" gives two strings, and two NULs in a row give an empty one
// between them.
BaseArray* stringsOf(std::u16string_view text) {
    auto* strings = make<BaseTypedArray<BaseString>>();
    while (!text.empty()) {
        // The last string has no NUL behind it, since `textOf` has cut it off; it then reaches to
        // the end.
        const std::size_t end = std::min(text.find(u'\0'), text.size());
        strings->addObject(stringOf(text.substr(0, end)));
        // The limit matters for the last string, where `end + 1` would lie behind the text.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return strings;
}

/// A key may hold a list: its length as "__index_max__", and the items under their numbers.
BaseObject* arrayOrDictionary(BaseDictionary* dictionary) {
    // The -1 tells a key without a length from a list of length 0, which becomes an empty array.
    const int64_t count = dictionary->longLongForKey("__index_max__"_S, -1);
    if (count < 0) return dictionary;
    // The length is itself an entry, so a full list of 3 items has 4 entries and isn't cut short
    // by the limit.
    auto* array = make<BaseArray>();
    // No list has more items than its key has entries, whatever its length says.
    for (int64_t i = 0; i < std::min<int64_t>(count, dictionary->count()); ++i)
        array->addObject(dictionary->objectForKey(BaseString::stringWithLongLong(i)));
    return array;
}

}  // namespace

BaseObject* WindowsRegistry::valueFromBuffer(uint32_t type, const std::vector<uint8_t>& data) {
    switch (type) {
        case Text:
            return stringOf(textOf(data));
        case ExpandableText:
            return stringOf(platform::expandEnvironment(textOf(data)));
        case Bytes:
            return BaseBuffer::bufferWithBytes(data.data(), data.size());
        case TextList:
            return stringsOf(textOf(data));
        case Integer32:
            // Data that is too short leaves the switch, to be logged and given back as null like
            // an unknown type.
            if (data.size() < 4) break;
            // Read without a sign: four bytes of FF are 4294967295, while eight of them below are
            // -1.
            return BaseNumber::numberWithInteger(byteOrder::littleEndian<uint32_t>(data.data()));
        case Integer64:
            if (data.size() < 8) break;
            return BaseNumber::numberWithInteger(static_cast<int64_t>(byteOrder::littleEndian<uint64_t>(data.data())));
        default:
            break;
    }
    logError("Unsupported registry type %u", type);
    return nullptr;
}

// What an exception carries. The path is the one that the object was made with, also when a subkey
// further down fails.
BaseDictionary* WindowsRegistry::details(BaseString* what) const { return Dict("path"_S, path_.get(), "what"_S, what); }

// Only the first slash divides: "User/Software/X" gives the root of "user" and "Software/X".
// "user/" leaves an empty rest, the root itself, but "user" alone is refused.
SettingsRoot WindowsRegistry::splitKeyPath(std::string& subPath) const {
    const std::string_view path = path_->view();
    const std::size_t slash = path.find('/');
    if (slash == std::string_view::npos) throwException(details("Registry path not in the form ROOT/path"_S));
    const std::string name = characters::lowercased(path.substr(0, slash));
    const auto* known = std::find_if(std::begin(roots), std::end(roots), [&](const auto& r) { return r.name == name; });
    if (known == std::end(roots)) throwException(details("Invalid registry root (root|config|user|machine|users)"_S));
    subPath = path.substr(slash + 1);
    return known->root;
}

bool WindowsRegistry::hasKey() {
    std::string subPath;
    const SettingsRoot root = splitKeyPath(subPath);
    return SettingsKey(snapshot_, root, subPath).error == 0;
}

BaseObject* WindowsRegistry::readTree() {
    BaseAutoreleaseInstance pool;
    try {
        std::string subPath;
        const SettingsRoot root = splitKeyPath(subPath);
        // A key goes before a value of the same path. Only where no key can be opened is the last
        // part taken for the name of a value; a slash at the end asks for a value in any case.
        if (SettingsKey(snapshot_, root, subPath).error || subPath.ends_with('/'))
            return pool.keep(readSingleValue(root, subPath));
        return pool.keep(recurseReadKey(root, subPath));
    } catch (const BaseException& exception) {
        exception.log();
        snapshot_.rollBack();
        return nullptr;
    }
}

// Calls itself for each subkey. An exception at any depth passes through all the levels, so there
// is either a whole tree or none.
BaseObject* WindowsRegistry::recurseReadKey(SettingsRoot root, const std::string& subPath) {
    BaseAutoreleaseInstance pool;
    const auto fail = [&](BaseString* what, int32_t code) {
        BaseDictionary* information = details(what);
        information->setObjectForKey(code, "code"_S);
        throwException(information);
    };
    SettingsKey key(snapshot_, root, subPath);
    if (key.error) fail("Registry path cannot be open"_S, key.error);
    auto* tree = make<BaseDictionary>();
    const auto subkeys = key.subkeys();
    if (!subkeys) fail("Cannot enumerate subkeys for registry path"_S, key.error);
    // Below the root itself a subkey's path is just its name, without a slash before it.
    for (const std::string& name : *subkeys)
        tree->setObjectForKey(recurseReadKey(root, subPath.empty() ? name : subPath + "/" + name), str(name));
    // Values come after the subkeys, so a value takes the place of a subkey with the same name.
    const auto values = key.values();
    if (!values) fail("Cannot enumerate values for registry path"_S, key.error);
    for (const auto& value : *values) tree->setObjectForKey(valueFromBuffer(value.type, value.data), str(value.name));
    return pool.keep(arrayOrDictionary(tree));
}

// "Software/X/Name" is the value "Name" of the key "Software/X", and "Software/X/" has an empty
// name, which means the default value. Without a slash the value is looked up in the root itself.
BaseObject* WindowsRegistry::readSingleValue(SettingsRoot root, const std::string& subPath) {
    const std::size_t slash = subPath.rfind('/');
    const std::string name = slash == std::string::npos ? subPath : subPath.substr(slash + 1);
    SettingsKey key(snapshot_, root, slash == std::string::npos ? "" : subPath.substr(0, slash));
    const auto value = key.error ? std::nullopt : key.value(name);
    if (!value) throwException(details(name.empty() ? "Inexistent default value"_S : "Registry path cannot be open"_S));
    return valueFromBuffer(value->type, value->data);
}

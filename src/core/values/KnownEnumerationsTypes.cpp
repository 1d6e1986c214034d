/*
 * Looks a type's name up in one map for the process, under a mutex, and gives new names the next
 * free number.
 */
#include "core/values/KnownEnumerationsTypes.h"

#include <map>
#include <mutex>
#include <string>

#include "platform/stack_trace.h"

uint8_t KnownEnumerationsTypes::typeIdForName(std::string_view name) {
    // Some compilers say "enum Colour", others "Colour".
    constexpr std::string_view keyword = "enum ";
    if (name.starts_with(keyword)) name.remove_prefix(keyword.size());

    static std::mutex mutex;
    // The empty name takes 0 from the start, so the first new name gets 1.
    static auto& ids = *new std::map<std::string, uint8_t, std::less<>>{{"", uint8_t{0}}};
    std::lock_guard lock(mutex);
    const auto known = ids.find(name);
    if (known != ids.end()) return known->second;
    // At 256 entries a byte has no number left; further names get 0 and are not stored.
    return ids.size() > 255 ? uint8_t{0} : ids.emplace(name, static_cast<uint8_t>(ids.size())).first->second;
}

uint8_t KnownEnumerationsTypes::typeIdForType(const std::type_info& type) {
    return typeIdForName(platform::demangled(type.name()));
}

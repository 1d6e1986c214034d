#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "core/text/BaseString.h"

namespace notification {
/// The host has put a map package in place: its "path".
inline constexpr BaseString* mapInstalled = "MAP_MANAGER_NEW_MAP_AVAILABLE"_S;
/// The host has changed files in the folder of maps.
inline constexpr BaseString* mapReloadRequested = "MAP_MANAGER_RELOAD_MAPS"_S;
}  // namespace notification

/// The user's order of the map packages, and which of them are shown, as the settings keep both. An entry is the name
/// of a package; the path of its file is understood too.
///
/// The map's loader and the map settings both revise them, each on its own thread.
struct MapChoices {
    /// Entries beyond so many enable nothing.
    static constexpr std::ptrdiff_t mostEnabled = 100;
    static constexpr BaseString* orderKey = "maps_sort_order"_S;
    static constexpr BaseString* enabledKey = "maps_enabled"_S;

    /// Held from reading the choices until they are stored again, so that no change is lost or read half-way.
    [[nodiscard]] static std::unique_lock<std::recursive_mutex> lock();
    static MapChoices stored();
    void store() const;

    /// The files of maps that the user has taken off the list: none is shown until the folder is read anew. Under the
    /// lock.
    static std::set<std::string, std::less<>>& filesTakenOff();

    /// Last in the order, unless the name is there already.
    void append(std::string_view name, bool isEnabled);
    /// Puts the entries of `before` that name no known map back in their places: the map's file may just be being
    /// copied, or be locked.
    void keepUnknown(const MapChoices& before, const std::function<bool(const std::string&)>& isKnown);
    static bool refersTo(std::string_view entry, BaseString* name, BaseString* path) {
        return entry == name->view() || entry == path->view();
    }

    friend bool operator==(const MapChoices&, const MapChoices&) = default;

    std::vector<std::string> order, enabled;
};

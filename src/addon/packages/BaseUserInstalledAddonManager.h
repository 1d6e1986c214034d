#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/threads/BaseLockableCollection.h"

/// The user's installed packages as a list to show: dictionaries with "key" and "name", in groups by their keys.
///
/// Any thread may use it. What the getters return stays as it is when the list is loaded again.
class BaseUserInstalledAddonManager : public Object<"BaseUserInstalledAddonManager">, private BaseLockableCollection {
public:
    static BaseString* groupNameForKey(BaseString* key);

    /// Subscriptions first, then in alphabetical order.
    BaseArray* getAddonsGroups();
    /// An array for each group, in the order of the names.
    BaseDictionary* getAddonsByGroups();

    virtual void reloadInstalledAddons() { loadAddons(); }
    void loadAddons();
    /// For a host that keeps the list itself.
    void setLocalAddons_copy(BaseArray* addons);

protected:
    /// Where `loadAddons` has its entries from: the packages whose documents record a resource.
    virtual BaseArray* findInstalledAddons();

private:
    void sortAddonsByGroup(BaseDictionary* addonsByKey);

    Retained<BaseDictionary> addonsByGroup_ = makeRetained<BaseDictionary>();
};

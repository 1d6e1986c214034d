#pragma once

#include <atomic>
#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/values/LockedObjectSlot.h"

class Route;
class RouteAutoLegSelector;

/// Owns the route in use: finds it again at the next start, saves it when another takes its place, and announces each
/// such change. In edit mode there always is one.
///
/// Works on the main thread; any other may ask for the current route. The shared one announces the restored route while
/// it is being made, so subscribers take the route from the message and don't ask for `shared`.
class RouteManager final : public Object<"RouteManager"> {
public:
    static RouteManager* shared();
    static Route* sharedCurrentRoute() { return shared()->getCurrentRoute(); }
    /// Restores the route that was last in use: later, if its files are out of reach, and nobody has taken, made or
    /// cleared one by then.
    RouteManager();
    ~RouteManager() override;

    Route* getCurrentRoute();  ///< null for none
    /// A route that was imported gets a file of its own, and its source stays as it is.
    void setCurrentRoute(Route* route, bool saveOld);
    /// Without `updateSetting`, the next start brings the route back. The reason is for the subscribers.
    void clearRoute(bool updateSetting, int32_t reason);
    void newRoute(bool save);
    /// Moves its file too: the old one stays until the new one is on the disk.
    void renameCurrentRoute(BaseString* name);
    void copyCloudRouteToLocal();
    /// Before the program may end: saves the route in use with all edits, and tries once more to write what the disk
    /// has refused. Waits for that.
    static void saveForTheNextStart();

    bool isEditMode() const { return isEditMode_; }
    /// A route that is left empty is deleted, and one that is left too long goes back to its last save. `saveNew` is
    /// for the one that is made when there is none to edit.
    void setEditMode(bool isOn, bool saveNew);
    /// Warns the user if the map along the route is not on disk. Runs by itself 5 s after each edit.
    void checkRouteAreaCached();

    static BaseString* directToPath();
    /// The path of the file that a value of the setting "RouteManager.loadedRoute" names.
    static BaseString* pathForLoadedRoute(BaseString* value);
    void storeLoadedRouteSetting();

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    /// The route in use follows it a moment later, once for many changes.
    void terrainDidChange();
    void restoreRoute();
    /// False while the route's file can't be read.
    bool tryToRestoreRoute();
    void replaceRoute(Route* route);
    void dropRoute(int32_t reason);
    void announceCurrentRoute();
    void beginEditing(bool saveNew);
    void endEditing();
    void createRoute(BaseString* name, BaseArray* points);

    LockedObjectSlot<Route> route_;
    Retained<RouteAutoLegSelector> selector_;
    bool isEditMode_ = false;
    bool willFollowTerrain_ = false;
    std::atomic<bool> isRestored_ = false;  ///< the route of the last run, or nobody wants it any more
    std::mutex storing_;                    ///< so that the setting names the present route
};

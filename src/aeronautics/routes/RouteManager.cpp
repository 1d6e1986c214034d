/*
 * Holds the one route in use and keeps its file and the setting that names it in step while routes
 * are restored, created, edited, renamed and cleared. The route changes only in replaceRoute;
 * setCurrentRoute and dropRoute wrap it with saving and notifications. The setting is written
 * after a route has its final path, since the next start finds the route by it. One-shot timers
 * gather terrain changes and delay the check of the cached area, while another timer repeats the
 * restoring until it succeeds or is no longer wanted.
 */
#include "aeronautics/routes/RouteManager.h"

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteAutoLegSelector.h"
#include "aeronautics/routes/RouteFileWriter.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/routes/userMessages.h"
#include "core/io/dataFolders.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseDate.h"
#include "geography/elevation/ElevationSampler.h"

namespace {

constexpr BaseString* loadedRouteSetting = "RouteManager.loadedRoute"_S;
constexpr BaseString* defaultName = "Route"_S;
constexpr uint8_t areaTimer = 0, terrainTimer = 1, restoreTimer = 2;

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }

BaseString* withSlashes(BaseString* path) { return orEmpty(path)->stringByReplacingByte('\\', '/'); }

BaseString* nameOfFile(BaseString* path) { return withSlashes(path)->lastPathComponent(false); }

// Takes both "/x/a.rte" and "C:\x\a.rte" for whole paths; the second is tested from its second
// character on. The min keeps substr within an empty text, where it would throw.
bool isWholePath(BaseString* path) {
    const std::string_view text = withSlashes(path)->view();
    return text.starts_with('/') || text.substr(std::min<std::size_t>(text.size(), 1)).starts_with(":/");
}

/// What the setting says of a route: where its file lies in the folder of the routes, or else the whole path.
BaseString* settingOfFile(BaseString* path) {
    BaseString* folder = withSlashes(routesFolderPath()->stringByAppendingPathComponent(""_S));
    // A path inside the folder is stored relative to it, so that pathForLoadedRoute still finds
    // the file after the folder has moved. Any other path is kept as it came.
    return withSlashes(path)->hasPrefix(folder) ? withSlashes(path)->stringByRemovingPrefix(folder) : path;
}

/// Of the route that the settings name; null if they name none.
BaseString* loadedPath() {
    BaseString* loaded = settings()->getStringValue(loadedRouteSetting);
    return loaded ? RouteManager::pathForLoadedRoute(loaded) : nullptr;
}

/// Whether somebody has deleted the file. On a drive that isn't there, its folder is missing too.
bool isDeleted(BaseString* path) { return isMissing(path) && !isMissing(path->stringByDeletingLastPathComponent()); }

/// Whether the file may still come to be readable.
bool isAwaited(BaseString* path) { return path && !isDeleted(path) && !RouteFileWriter::shared()->contents(path); }

/// Gives the route a free path, and the name of that file.
void place(Route* route, BaseString* name) {
    // The path comes first: to be free it may need a number, and the name is then read back from
    // it.
    route->setFilePath(Route::pathForName(name));
    route->setName(nameOfFile(route->filePath()));
}

/// The same route as an earlier import has saved it, or null.
Route* earlierImport(Route* imported) {
    BaseString* name = Route::fileNameFor(imported->getName());
    // Tries "Alps.rte", "Alps 1.rte", "Alps 2.rte" and so on, and gives up at the first one
    // without contents. A gap in the numbers therefore ends the search, and a later copy is not
    // found.
    for (uint32_t number = 0;; ++number) {
        // Releases each candidate and its text before the next; keep carries the match out of the
        // pool.
        BaseAutoreleaseInstance pool;
        BaseString* fileName = number > 0 ? formatted("%S %u.rte", name, number) : formatted("%S.rte", name);
        auto* stored = make<Route>();
        stored->setFilePath(formatted("%S%P", routesFolderPath(), fileName));
        BaseBuffer* text = RouteFileWriter::shared()->contents(stored->filePath());
        if (!text) return nullptr;
        if (stored->loadFromBuffer(text) && imported->isContainedIn(stored)) return pool.keep(stored);
    }
}

/// Gives an imported route a file of its own, once for all imports.
void saveImport(Route* route) {
    Route* earlier = route->isEmpty() ? nullptr : earlierImport(route);
    route->setFilePath(earlier ? earlier->filePath() : Route::pathForName(route->getName()));
    if (earlier) {
        // The stored route replaces the imported one, so that what was changed in it since the
        // earlier import is kept.
        route->loadFromBuffer(earlier->serializedBuffer());
        const bool isToCome = route->getFirstWaypoint()->getTime() > BaseDate::currentTime();
        // A flight whose start has passed is moved to half an hour from now; one still to come
        // keeps its time.
        if (!isToCome) route->setDateOfFlight(BaseDate::dateWithTimeIntervalSinceNow(1800));
        // No leg is selected, so that announceCurrentRoute picks one anew instead of going on with
        // the leg of an earlier flight.
        route->setSelectedLeg(-1, false);
    }
    route->saveSoon();
}

/// Sees to it that the route has a name, and that its edits have a file to go to.
void settle(Route* route) {
    BaseString* path = route->filePath();
    const bool isNameless = route->getName()->isEmpty();
    // Has a file, but one that isn't the route's own to write to, and doesn't come from the cloud.
    const bool isImported = path && !route->hasOwnFile() && !route->isCloudRoute();
    // The name must be there before saveImport, which looks for earlier imports by it and makes
    // the new path from it.
    if (isNameless) route->setName(path ? nameOfFile(path) : "Untitled"_S);
    if (isImported) return saveImport(route);
    if (isNameless) route->saveSoon();
}

}  // namespace

RouteManager* RouteManager::shared() { return sharedInstance<RouteManager>(); }

RouteManager::RouteManager() {
    BaseAutoreleaseInstance pool;
    // Must exist before restoreRoute, which may take a route at once and then asks the selector
    // for a leg.
    selector_ = makeRetained<RouteAutoLegSelector>(this);
    restoreRoute();
    NotificationCenter::subscribeLambdaToNames(this,
                                               {notification::mapModeChanged, notification::directRouteExtended,
                                                notification::routeRequested, notification::routeSaved},
                                               {}, NotifyMainThread);
    NotificationCenter::subscribe(
        this, notification::elevationChanged, [this](NotificationMessage&) { terrainDidChange(); }, NotifyMainThread);
    const auto settingDidChange = [this](ConfigurationMessage&) {
        if (Route* route = getCurrentRoute()) route->followSettings();
    };
    for (BaseString* key : {setting::roundTimesUp, setting::accountForClimbs})
        settings()->addObserver(this, key, settingDidChange, NotifyMainThread);
}

RouteManager::~RouteManager() {
    BaseAutoreleaseInstance pool;
    selector_ = nullptr;
    // Saves the route but leaves the setting alone, so that the next start finds it again.
    dropRoute(0);
}

// Messages about a route count only if the current route sent them: the saving of another one must
// not touch the setting.
void RouteManager::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) {
    BaseDictionary* data = orEmpty(castToBaseDictionary(info));
    if (name->isEqual(notification::mapModeChanged))
        setEditMode(data->intForKey(name) != 0, false);
    else if (name->isEqual(notification::directRouteExtended) && sender == getCurrentRoute())
        renameCurrentRoute(defaultName);
    else if (name->isEqual(notification::routeSaved) && sender == getCurrentRoute())
        storeLoadedRouteSetting();  // a new name counts from now on
    else if (name->isEqual(notification::routeRequested))
        createRoute(data->stringForKey("route_name"_S), data->arrayForKey("waypoints"_S));
}

// The route in use

void RouteManager::terrainDidChange() {
    constexpr double pause = 0.2;  // seconds, in which profiles catch up
    // Changes that come while the timer runs are covered by it, so a burst of them leads to one
    // pass.
    if (std::exchange(willFollowTerrain_, true)) return;
    const auto follow = [this] {
        // Cleared before the work, or the repeated call below would return at once and the route
        // would never be followed to the end.
        willFollowTerrain_ = false;
        Route* route = getCurrentRoute();
        if (route && !route->followTerrain()) terrainDidChange();
    };
    BaseTimer::startTimer(pause, this, follow, terrainTimer, BaseTimer::OnMainThread | BaseTimer::OneShot);
}

Route* RouteManager::getCurrentRoute() { return route_.get(); }

void RouteManager::restoreRoute() {
    constexpr double pause = 2;  // seconds
    // The timer also starts when no path is found, because the settings themselves may not have
    // been readable yet. Until isRestored_ is set, storeLoadedRouteSetting doesn't remove the
    // setting.
    if (loadedPath() && tryToRestoreRoute()) return;
    const auto tryAgain = [this] {
        if (isRestored_) BaseTimer::cancelTimer(this, restoreTimer);
        // This reads what settings it couldn't read before. A drive out of reach may take long to say so: the host's
        // thread doesn't ask it again.
        if (isRestored_ || !settings()->saveChanges() || isAwaited(loadedPath())) return;
        // Routes are replaced on the main thread. By the time this runs the manager may be gone,
        // hence the weak reference, or the user may have taken another route, hence the second
        // look at isRestored_.
        BaseEventLoop::sharedInstance()->runOnMainThread([manager = Weak(this)] {
            const BaseAutoreleaseInstance pool;
            RouteManager* self = manager.get();
            if (self && !self->isRestored_) self->tryToRestoreRoute();
        });
    };
    BaseTimer::startTimer(pause, this, tryAgain, restoreTimer);
}

// Returns whether the matter is settled. A loaded route settles it through replaceRoute; so does a
// missing name, a deleted file or contents that make no route. Only a file that may still become
// readable leaves it open.
bool RouteManager::tryToRestoreRoute() {
    BaseAutoreleaseInstance pool;
    BaseString* path = loadedPath();
    if (Route* route = path ? Route::routeWithFile(path) : nullptr)
        setCurrentRoute(route, true);
    else
        isRestored_ = !isAwaited(path);
    return isRestored_;
}

void RouteManager::replaceRoute(Route* route) {
    isRestored_ = true;  // or is no longer wanted
    Route* old = getCurrentRoute();
    if (!old && !route) return;
    // Off before on: a route that is set again in its own place ends up with its notifications
    // enabled.
    if (old) old->disableNotifications();
    if (route) route->enableNotifications();
    route_.set(route);
    RouteOutline::setInUse(route);
}

void RouteManager::saveForTheNextStart() {
    // Takes the manager only if there is one, since creating it here would start to restore a
    // route.
    auto* manager = static_cast<RouteManager*>(sharedInstanceHolder<RouteManager>().existingInstance());
    Route* route = manager ? manager->getCurrentRoute() : nullptr;
    if (!route || route->isEmpty()) return RouteFileWriter::shared()->finish();
    route->save();
    // Both must hold: the route has no unsaved edits, and the writer has nothing waiting for its
    // file.
    const bool isOnDisk = !route->isModified() && !RouteFileWriter::shared()->isWaiting(route->filePath());
    // This thread may never hear what the writer has posted to it.
    if (isOnDisk) NotificationCenter::notify(notification::routeSaved, Dict("route"_S, route), route);
}

void RouteManager::setCurrentRoute(Route* route, bool saveOld) {
    BaseAutoreleaseInstance pool;
    Route* old = getCurrentRoute();
    if (old && saveOld && !old->isEmpty()) old->saveSoon();  // the new one may have the same file
    // Before the replacement, so that listeners see the route with its final name and path.
    if (route) settle(route);
    replaceRoute(route);
    if (route) {
        announceCurrentRoute();
        terrainDidChange();  // since the route was last planned
    }
    // Comes last because settle may have given the route another path. With no route it removes
    // the setting, as replaceRoute has set isRestored_.
    storeLoadedRouteSetting();
}

void RouteManager::announceCurrentRoute() {
    Route* route = getCurrentRoute();
    NotificationCenter::notify(notification::routeTaken, Dict("route"_S, route), route);
    selector_->selectLegForPosition();
    // The selector has found a leg for the position, or one was selected before. Otherwise the
    // first leg serves until something better is known.
    if (route->getSelectedLeg() >= 0) return;
    const bool wasEnabled = selector_->isEnabled();
    // Turned off while leg 0 is set, and given back its former state afterwards, so that this
    // stopgap doesn't count as a choice between automatic and manual.
    selector_->setEnabled(false);
    route->setSelectedLeg(0, true);
    selector_->setEnabled(wasEnabled);
}

// An empty route is not saved. The message goes out even if there was no route, and the setting is
// left to the caller.
void RouteManager::dropRoute(int32_t reason) {
    Route* old = getCurrentRoute();
    if (old && !old->isEmpty()) old->saveSoon();
    replaceRoute(nullptr);
    NotificationCenter::notify(notification::routeCleared, Dict("clear_route_reason"_S, reason));
}

void RouteManager::clearRoute(bool updateSetting, int32_t reason) {
    dropRoute(reason);
    if (updateSetting) storeLoadedRouteSetting();
    // Editing needs a route to work on. The new one writes the setting itself, whatever
    // updateSetting says.
    if (isEditMode_) newRoute(false);
}

void RouteManager::newRoute(bool save) {
    // Saves the old route and announces its end before a path is chosen for the new one.
    if (getCurrentRoute()) dropRoute(0);
    auto* route = make<Route>();
    place(route, defaultName);
    setCurrentRoute(route, true);
    // Without this the route only has a path, and its file comes with a later save.
    if (save) route->saveSoon();
}

void RouteManager::createRoute(BaseString* name, BaseArray* points) {
    auto* route = make<Route>();
    route->addWaypointDictionaries(points);
    // This check and the one for length come before the route gets a path, so a refused request
    // leaves the files and the current route as they were.
    if (route->isEmpty()) return logWarning("The route \"%S\" is refused: it has no place that can be read", name);
    route->refreshFromDatabase();
    route->recomputeGraph();
    if (route->isTooLong()) return postOverlongRouteDeleted();
    route->setFilePath(Route::pathForName(name));
    // Keeps the name as requested even if the path had to take a number, unlike place.
    route->setName(name);
    route->saveSoon();
    setCurrentRoute(route, true);
    presentAlert(localizedText("kNewRoute"_S), localizedText("kNewRouteText"_S), nullptr);
}

// Its file

void RouteManager::renameCurrentRoute(BaseString* name) {
    Route* route = getCurrentRoute();
    if (!route || route->isTooLong()) return;
    // Of several routes of one name, all files but the first have a number.
    if (Route::fileNameFor(name)->isEqual(nameOfFile(route->filePath())))
        return route->setName(nameOfFile(route->filePath()));
    // Only a file of the route's own is to be removed; an imported or cloud file stays. The path
    // is retained because place is about to replace it in the route.
    const Retained<BaseString> oldPath = route->hasOwnFile() ? route->filePath() : nullptr;
    place(route, name);
    route->saveSoon();
    const auto nameIt = [manager = Weak(this)] {  // the program may be killed once the old file has gone
        if (RouteManager* self = manager.get()) self->storeLoadedRouteSetting();
        settings()->saveChanges();
    };
    // The writer gets both paths, so that the old file goes only once the new one can stand in for
    // it.
    if (oldPath) RouteFileWriter::shared()->removeAfter(oldPath, route->filePath(), nameIt);
    storeLoadedRouteSetting();
    route->markChanged(false);
}

void RouteManager::copyCloudRouteToLocal() {
    Route* route = getCurrentRoute();
    if (!route) return;
    // The copy gets a path and name of its own, so that edits go to a local file and the cloud
    // route stays as it is.
    Route* local = route->copy();
    place(local, route->getName());
    local->saveSoon();
    setCurrentRoute(local, true);
}

BaseString* RouteManager::directToPath() {
    return routesFolderPath()->stringByAppendingPathComponent("_direct_to.dct"_S);
}

BaseString* RouteManager::pathForLoadedRoute(BaseString* value) {
    if (value->hasSuffix(".dct"_S)) return directToPath();
    if (isWholePath(value)) return value->stringByReplacingPathExtension("rte"_S);
    // Reads what settingOfFile wrote: "Alps/a.rte" leads to that file below the folder of the
    // routes. Any extension gives way to "rte", and a path that would lead out of the folder is
    // cut to its last component.
    BaseString* path = withSlashes(value)->stringByDeletingPathExtension();
    return formatted("%S%P.rte", routesFolderPath(),
                     fileNames::leavesItsFolder(path->view()) ? path->lastPathComponent() : path);
}

void RouteManager::storeLoadedRouteSetting() {
    BaseAutoreleaseInstance pool;
    const std::lock_guard onlyOne(storing_);  // the disk writer calls too
    Route* route = getCurrentRoute();
    // Without a route the setting goes only once restoring is settled. While a file is still
    // awaited, removing it would lose the route for good.
    if (!route && isRestored_) return settings()->removeValue(loadedRouteSetting);
    if (BaseString* path = route ? route->filePath() : nullptr)
        settings()->setValue(loadedRouteSetting, settingOfFile(RouteFileWriter::shared()->presentPath(path)));
}

// Editing

void RouteManager::setEditMode(bool isOn, bool saveNew) {
    constexpr double areaCheckDelay = 5;  // seconds, in which the tile server's client may catch up
    // Set before endEditing, which may clear an empty route: with the mode still on, clearRoute
    // would put a new route in its place at once.
    isEditMode_ = isOn;
    if (isOn)
        beginEditing(saveNew);
    else
        endEditing();
    storeLoadedRouteSetting();
    NotificationCenter::notify(notification::routeEditModeChanged, Dict(notification::routeEditModeChanged, isOn));
    if (!isOn)
        BaseTimer::startTimer(
            areaCheckDelay, this, [this] { checkRouteAreaCached(); }, areaTimer,
            BaseTimer::OnMainThread | BaseTimer::OneShot);
}

void RouteManager::beginEditing(bool saveNew) {
    // Whatever comes out must have a file that edits may go to: no route gives a new one, a direct
    // route is renamed away from its shared file name, and a cloud route is copied.
    Route* route = getCurrentRoute();
    if (!route)
        newRoute(saveNew);
    else if (orEmpty(route->filePath())->lastPathComponent()->isEqual("Direct Route.rte"_S))
        renameCurrentRoute(defaultName);
    else if (route->isCloudRoute())
        copyCloudRouteToLocal();
    else if (!route->isEmpty())
        route->catchUpSoon();
}

void RouteManager::endEditing() {
    Route* route = getCurrentRoute();
    if (!route) return;
    // Tested first, so that a route that is too long is neither saved nor removed here.
    if (route->isTooLong()) {
        route->recomputeGraph();  // takes the edit back
    } else if (route->isEmpty()) {
        clearRoute(true, 0);
        // An empty route leaves no file behind, but a file that isn't its own is not touched.
        if (route->hasOwnFile()) RouteFileWriter::shared()->remove(route->filePath());
    } else {
        route->recomputeLegsAndMark();
        route->saveSoon();
    }
}

void RouteManager::checkRouteAreaCached() {
    Route* route = getCurrentRoute();
    if (!route || route->isEmpty()) return;
    // Listeners must write their answer into this dictionary before notify returns, as it is read
    // right after. If none does, the message is shown.
    auto* answer = make<BaseDictionary>();
    NotificationCenter::notify(notification::routeCacheQuery, answer);
    if (answer->boolForKey("kHaveKnownData"_S)) return;
    postUserMessage("kNoCurrentRouteAreaNotCached"_S, localizedText("kNoCurrentRouteAreaNotCached"_S),
                    localizedText("kNoCurrentRouteAreaNotCachedDetail"_S), 100);
}

/*
 * Holds the waypoints, alternates and general values of a route, and guards them with one lock.
 * Methods call each other while holding it, so a thread must be able to take it again. Until
 * enableNotifications() has run, a route changes without saving or posting, which lets it be
 * filled first. After that, markChanged() and several setters have it saved soon and tell the rest
 * of the app. New points lead to a new graph, a new airspeed or date to new legs.
 */
#include "aeronautics/routes/Route.h"

#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/routes/userMessages.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/logging/log.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"

Route::Route() : Object(HashIfPresent) {
    BaseAutoreleaseInstance pool;
    setDateOfFlight(BaseDate::dateWithTimeIntervalSinceNow(1800));
    NotificationCenter::subscribeLambda(this, notification::userWaypointsChanged, {});
}

Route::~Route() {
    BaseAutoreleaseInstance pool;
    removeAllWaypoints();
}

// Notifications

void Route::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    if (!name->isEqual(notification::userWaypointsChanged)) return;
    if (WaypointsDatabase::shared()->followUserFile()) adapt([this] { refreshFromDatabase(); });
}

void Route::enableNotifications() {
    const auto locked = lock();
    if (!lastGoodText_ && !isTooLong()) lastGoodText_ = serializedBuffer();
    // Read before followUserWaypoints(), so that a change made there doesn't count as an edit.
    const bool isEdited = isModified();
    followUserWaypoints();
    savedPlan_ = isEdited ? nullptr : plannedText();
    // Set last: post() and markChanged() look at it, so the steps above stay silent.
    posts_ = true;
}

void Route::disableNotifications() {
    const auto locked = lock();
    posts_ = false;
}

void Route::post(BaseString* name, BaseDictionary* data) {
    if (posts_) NotificationCenter::notify(name, data, this);
}

// Marks the route as modified in any case, but saves and notifies only when notifications are on.
// `lightly` just selects which notification is sent. A route that is too long is announced but not
// saved.
void Route::markChanged(bool lightly) {
    const auto locked = lock();
    markModified();
    if (!posts_) return;
    // A direct route has a single leg. The flag is cleared first, so the extension is posted once.
    if (isDirect_ && getLegCount() > 1) {
        isDirect_ = false;
        post(notification::directRouteExtended);
    }
    if (!isTooLong()) saveSoon();
    NotificationCenter::notifyOnMainThread(lightly ? notification::routeChangedLightly : notification::routeChanged,
                                           nullptr, this);
}

// Waypoints

int32_t Route::getWaypointCount() {
    const auto locked = lock();
    return static_cast<int32_t>(waypoints_.size());
}

RouteWaypoint* Route::getWaypointAtIndex(int32_t index, bool refreshFromDatabase) {
    const auto locked = lock();
    if (index < 0 || index >= getWaypointCount()) return nullptr;
    // Keeps the waypoint alive for the caller, even if another thread removes it from the route
    // once the lock is released.
    RouteWaypoint* waypoint = retainAutorelease(waypoints_[static_cast<std::size_t>(index)].get());
    if (refreshFromDatabase) waypoint->updateFromDatabase();
    return waypoint;
}

RouteWaypoint* Route::getLastWaypoint() {
    const auto locked = lock();
    return getWaypointAtIndex(getWaypointCount() - 1);
}

void Route::append(BaseArray* points) {
    for (auto* point : ItemsOf<BaseDictionary>(points)) {
        BaseAutoreleaseInstance pool;
        RouteWaypoint* waypoint = RouteWaypoint::waypointWithDictionary(point);
        if (!waypoint->getLocation().isValid()) {
            logWarning("%S has no position that can be read, and is left out of the route", waypoint->getIdentifier());
            continue;
        }
        // Tested before the point is added, so the models go to the first point with a valid
        // position, even if others were skipped before it.
        if (waypoints_.empty()) waypoint->setModels(globalModels_->copyOfModels());
        waypoints_.emplace_back(waypoint);
    }
}

void Route::addWaypointDictionary(BaseDictionary* point) {
    // This outer lock joins the addition and the test of the size, so no other thread can add a
    // point in between.
    const auto locked = lock();
    addWaypointDictionaries(Array(point));
    if (waypoints_.size() == 1) post(notification::routeGotFirstPoint);
}

void Route::addWaypointDictionaries(BaseArray* points) {
    const auto locked = lock();
    append(points);
    recomputeGraph();
    if (posts_ && waypoints_.size() > 1) discardUserMessage("kNoLegsRoute"_S);
}

void Route::removeAllWaypoints() {
    for (Waypoints* list : {&alternates_, &waypoints_}) {
        for (; !list->empty(); list->pop_back()) {
            BaseAutoreleaseInstance pool;
            const Route* owner = list->back()->getRoute();
            // Waypoints can outlive the route and must not keep their ties to it. One that now
            // belongs to another route keeps its neighbours there.
            if (!owner || owner == this) list->back()->setNeighbours(nullptr, nullptr, nullptr);
        }
    }
}

void Route::refreshFromDatabase() {
    const auto locked = lock();
    for (RouteWaypoint* waypoint : waypoints_) waypoint->updateFromDatabase();
    for (RouteWaypoint* alternate : alternates_) alternate->updateFromDatabase();
    // Only marks the route; this method itself neither saves nor posts.
    markModified();
}

void Route::followUserWaypoints() {
    const auto locked = lock();
    bool isChanged = false;
    for (const Waypoints* list : {&waypoints_, &alternates_})
        for (RouteWaypoint* waypoint : *list) isChanged |= waypoint->followUserWaypoint();
    if (isChanged) updateGraph(false);
}

BaseTypedArray<RouteWaypoint>* Route::getAlternates() {
    const auto locked = lock();
    auto* alternates = make<BaseTypedArray<RouteWaypoint>>();
    for (RouteWaypoint* alternate : alternates_) alternates->addObject(alternate);
    return alternates;
}

void Route::removeAlternate(RouteWaypoint* alternate) {
    const auto locked = lock();
    // The extra reference keeps the alternate alive while the list drops its own, as later
    // candidates are still compared with it.
    const auto removed = std::erase_if(alternates_, [unwanted = Retained(alternate)](RouteWaypoint* candidate) {
        if (!objectsAreEqual(candidate, unwanted)) return false;
        candidate->setNeighbours(nullptr, nullptr, nullptr);
        return true;
    });
    if (removed > 0) markChanged(false);
}

// Legs

RouteLeg* Route::getLegAtIndex(int32_t index) {
    const auto locked = lock();
    // A leg belongs to the waypoint at its end: leg 0 leads from waypoint 0 to waypoint 1.
    return index >= 0 && index < getLegCount() ? getWaypointAtIndex(index + 1)->getIncomingLeg() : nullptr;
}

int32_t Route::getSelectedLeg() {
    const auto locked = lock();
    return selectedLeg_;
}

void Route::setSelectedLeg(int32_t index, bool notify, bool force, bool pan) {
    const auto locked = lock();
    // The selection is the index of a waypoint, and -1 means none. With 4 waypoints it runs from
    // -1 to 3; an empty route leaves only -1.
    index = std::clamp(index, -1, getWaypointCount() - 1);
    const bool isNew = std::exchange(selectedLeg_, index) != index;
    if (isNew) markModified();
    if (isNew && posts_) saveSoon();  // the next start goes on with this leg
    // `force` repeats the notification for an unchanged selection, but can't override `notify` or
    // a silent route.
    if (!(isNew || force) || !notify || !posts_) return;
    RouteWaypoint* waypoint = getWaypointAtIndex(index);
    BaseDictionary* point = waypoint ? waypoint->pointDictionary() : nullptr;
    if (pan && point) NotificationCenter::notifyOnMainThread(notification::panToWaypoint, point, this);
    NotificationCenter::notifyOnMainThread(notification::legSelected, point, this);
}

bool Route::isLastLegSelected() {
    const auto locked = lock();
    // The selection names the waypoint at the end of a leg, so the last leg of three is selected
    // as 3, not 2.
    return !isEmpty() && selectedLeg_ == getLegCount();
}

bool Route::isDirect() {
    const auto locked = lock();
    return isDirect_;
}

// Values of the whole route

BaseString* Route::getName() {
    const auto locked = lock();
    return retainAutorelease(name_.get());
}

void Route::setName(BaseString* name) {
    const auto locked = lock();
    // Null counts as the empty name.
    if (name_->isEqual(orEmpty(name))) return;
    name_ = orEmpty(name);
    markModified();
    if (posts_) saveSoon();
    post(notification::routeRenamed, Dict("route"_S, this));
}

void Route::setCategoryName(BaseString* name) {
    const auto locked = lock();
    // The new object is stored in any case, but one that equals the old marks no change.
    if (!objectsAreEqual(std::exchange(categoryName_, name).get(), name)) markChanged(true);
}

void Route::setFMSCategoryName(BaseString* name) {
    const auto locked = lock();
    if (!objectsAreEqual(std::exchange(fmsCategoryName_, name).get(), name)) markChanged(true);
}

double Route::getGlobalIAS() {
    const auto locked = lock();
    return globalIAS_;
}

void Route::setGlobalIAS(double ias) {
    const auto locked = lock();
    // NaN stands for no airspeed and never equals itself. Without the second test, clearing it
    // again would recompute the legs each time.
    if (ias == globalIAS_ || (std::isnan(ias) && std::isnan(globalIAS_))) return;
    globalIAS_ = ias;
    recomputeLegs(true);
}

void Route::setGlobalIASFromText(BaseString* text, bool saves) {
    const auto locked = lock();
    const double ias = BaseString::doubleValue(text, NAN, unitKind::Speed);
    const bool isEmpty = BaseString::getLength(text) == 0;
    // An empty text passes on as NaN and clears the airspeed. Any other text without a finite
    // number leaves the old one.
    if (!isEmpty && !std::isfinite(ias)) return logWarning("\"%S\" is no airspeed", text);
    setGlobalIAS(ias);
    if (!saves) return;
    markModified();
    saveSoon();
}

void Route::setDateOfFlight(BaseDate* date) {
    const auto locked = lock();
    // Cut to the full minute, so 12:34:56 becomes 12:34:00. Without a date it is NaN.
    dateOfFlight_ = date ? std::floor(date->seconds() / 60) * 60 : NAN;
    recomputeLegs(true);
}

BaseString* Route::getOriginalTimestamp() {
    const auto locked = lock();
    ensureOriginalTimestamp();
    BaseString* text = stringValueOfObject(originalTimestamp_);
    // For a timestamp that has no string value of its own.
    return text ? text : toString(originalTimestamp_);
}

void Route::ensureOriginalTimestamp() {
    const auto locked = lock();
    // Set when first needed and then kept, so later calls give the same time.
    if (!originalTimestamp_) originalTimestamp_ = BaseString::stringWithDouble(BaseDate::currentTime());
}

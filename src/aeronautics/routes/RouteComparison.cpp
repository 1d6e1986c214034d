// How a route compares with others: with what a second program has made of it, with copies, and with an earlier import.
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteFileWriter.h"
#include "core/formats/JSONParser.h"
#include "core/io/dataFolders.h"
#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "core/values/BaseMutableBuffer.h"
#include "geography/waypointKeys.h"

namespace {

// The sorted keys make the texts of equal contents equal, whatever the order in which they were
// filled.
BaseString* compactText(BaseDictionary* route) {
    return BaseObject::toString(route, describe::JSON | describe::Compact | describe::SortKeys);
}

// The selected leg moves on with the flight, so a difference in it alone is no difference between
// two plans.
BaseString* textWithoutLeg(Route* route) {
    BaseDictionary* content = route->routeDictionary();
    content->removeObjectForKey("route_selected_leg"_S);
    return compactText(content);
}

}  // namespace

// A second program

BaseString* Route::plannedText() {
    BaseAutoreleaseInstance pool;
    BaseDictionary* planned = routeDictionary();
    planned->removeObjectForKey("route_selected_leg"_S);
    RouteWaypoint* departure = getFirstWaypoint();
    const bool isAltitudeChosen = departure && departure->hasChosenAltitudeAfter();
    // Null matches no key, so without a chosen altitude all altitudes of the departure are dropped
    // below.
    BaseString* chosenAltitude = isAltitudeChosen ? "planned_altitude_after"_S : nullptr;
    bool isDeparture = true;
    for (BaseString* list : {"route_waypoints"_S, "route_alternate_waypoints"_S}) {
        for (auto* waypoint : planned->itemsForKey<BaseDictionary>(list)) {
            BaseDictionary* leg = waypoint->dictionaryForKey("wp_leg_values"_S);
            // Of the leg, what remains are the values with the manual prefix, except for the
            // manual time. The rest would make a recomputed route look edited.
            for (BaseString* key : *leg->allKeysAsStrings())
                if (!key->hasPrefix("leg_man"_S) || key->isEqual("leg_man_ete"_S)) leg->removeObjectForKey(key);
            // The ground may become known later, and with it the altitude of the departure.
            for (BaseString* key : {waypointKey::elevation, waypointKey::elevationInMetres, "runwayAngle"_S})
                waypoint->removeObjectForKey(key);
            if (!std::exchange(isDeparture, false)) continue;
            for (BaseString* key : *waypoint->allKeysAsStrings())
                if (BaseString::containsString(key, "altitude"_S) && !objectsAreEqual(key, chosenAltitude))
                    waypoint->removeObjectForKey(key);
        }
    }
    return pool.keep(compactText(planned));
}

void Route::catchUpSoon() {
    const auto locked = lock();
    // Without this mark an unmodified route would have nothing to save, and the file would not be
    // looked at.
    markModified();
    saveSoon();  // this is refused where the file holds an edit of another's
}

// Decides whose version stays. An unsaved edit here wins over theirs, and so does this route when
// their text can't be used. If the two differ in the selected leg alone, this route is saved with
// its own leg. Otherwise their content is loaded, and the flight goes on in it.
void Route::takeOverForeignText() {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    BaseBuffer* text = RouteFileWriter::shared()->foreignText(filePath());
    if (!text) return;  // or an edit has come since
    if (!posts_) return RouteFileWriter::shared()->write(filePath(), text);

    auto* theirs = make<Route>();
    // An unknown saved plan equals no text, so hasUnsavedEdit is true next and this route replaces
    // the unusable one.
    if (!theirs->loadFromBuffer(text) || theirs->isTooLong()) savedPlan_ = nullptr;
    if (hasUnsavedEdit()) {
        markModified();
        return saveSoon();
    }
    // If a later edit makes the route too long, it returns to their version and not to the one
    // before.
    lastGoodText_ = text;
    if (textWithoutLeg(theirs)->isEqual(textWithoutLeg(this))) {
        markModified();
        return saveSoon();
    }
    {
        // Keeps the half-replaced route from saving itself or posting. The block ends before
        // adapt, which runs with the route in use again.
        const Silence silence(this);
        // Has to be found before loading, which replaces the waypoints and the selection that it
        // is compared with.
        const int32_t leg = flownLegIn(theirs);
        loadFromBuffer(text);
        setSelectedLeg(leg, false);
    }
    savedPlan_ = plannedText();
    adapt([this] { followUserWaypoints(); });
}

int32_t Route::flownLegIn(Route* other) {
    RouteWaypoint* flownTo = getWaypointAtIndex(selectedLeg_);
    // The second number is the place of the flown waypoint if counted from the end of the route.
    const int32_t count = other->getWaypointCount(), shifted = selectedLeg_ + count - getWaypointCount();
    // A trip there and back has most places twice: the place in the order counts, from the start before the end.
    const auto shift = [=, this](int32_t leg) {
        // Doubling and adding one lets the count from the start win a tie. In A B C B A, flown to
        // the second B at index 3, X is inserted after A. The Bs are now at 2 and 4, and counted
        // from the end the place is 4. Index 2 gives 2, index 4 gives 1, so the second B is kept.
        return std::min(2 * std::abs(leg - selectedLeg_), 2 * std::abs(leg - shifted) + 1);
    };
    int32_t flown = -1;
    for (int32_t leg = 0; leg < count; ++leg) {
        BaseAutoreleaseInstance pool;
        const bool isSame = objectsAreEqual(other->getWaypointAtIndex(leg), flownTo);
        if (isSame && (flown < 0 || shift(leg) < shift(flown))) flown = leg;
    }
    return flown < 0 ? other->getSelectedLeg() : flown;
}

// Copies and imports

BaseTypedArray<BaseString>* Route::namesOfCopies() {
    BaseAutoreleaseInstance pool;
    auto* names = make<BaseTypedArray<BaseString>>();
    BaseString *stamp = getOriginalTimestamp(), *ownPath = orEmpty(filePath())->stringByReplacingByte('\\', '/');
    // Those of the user's group in the cloud lie in a hidden folder, which this leaves out.
    for (BaseString* name : *StoragePaths::listRelativeTreeFiles("vsk_sp_path_key_routes"_S)->allKeysAsStrings()) {
        // Frees the text and the parsed content of one file before the next is read, so that a
        // large folder doesn't pile up in memory.
        BaseAutoreleaseInstance untilTheNext;
        BaseString* path = formatted("%S%P", routesFolderPath(), name);
        if (path->isEqual(ownPath)) continue;
        BaseBuffer* text = RouteFileWriter::shared()->contents(path);
        // A plain search spares most of the parsing. The field is still compared below, as the
        // same characters may stand elsewhere in the file.
        if (!text || text->view().find(stamp->view()) == std::string_view::npos) continue;
        BaseDictionary* stored = orEmpty(castToBaseDictionary(JSONParser::parseJSON(text, false)));
        if (objectsAreEqual(stored->stringForKey("route_original_timestamp"_S), stamp))
            names->addObject(stored->stringForKey("route_name"_S, ""_S));
    }
    return pool.keep(names);
}

// Works in one direction: a value that this route lacks fits whatever the other has, but one that
// the other lacks doesn't fit a value given here. Alternates are not compared.
bool Route::isContainedIn(Route* other) {
    const auto hasValue = [](double wanted, double value) {
        // A wanted 1000 accepts 1000.4 but not 1001. A value of NaN fails the comparison and so
        // counts as different.
        return std::isnan(wanted) || std::abs(value - wanted) < 1;
    };
    if (other->getWaypointCount() != getWaypointCount() || !hasValue(getGlobalIAS(), other->getGlobalIAS()))
        return false;
    for (int32_t i = 0; i < getWaypointCount(); ++i) {
        BaseAutoreleaseInstance pool;
        RouteWaypoint *mine = getWaypointAtIndex(i), *theirs = other->getWaypointAtIndex(i);
        if (!mine->getIdentifier()->isEqual(theirs->getIdentifier()) ||
            !mine->isWithinDistance(theirs->getLocation(), 1))
            return false;
        // The altitude at the departure isn't compared, and the one after it only if the user
        // chose it, since otherwise it comes from the terrain and may differ between equal plans.
        const bool isDeparture = i == 0, followsTerrain = isDeparture && !mine->hasChosenAltitudeAfter();
        if (!isDeparture && !hasValue(mine->getPlannedAltitude(), theirs->getPlannedAltitude())) return false;
        if (!followsTerrain && !hasValue(mine->getPlannedAltitudeAfter(), theirs->getPlannedAltitudeAfter()))
            return false;
    }
    return true;
}

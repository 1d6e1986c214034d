// The files of a route: where they are, and how each kind is read and written.
#include <algorithm>
#include <random>

#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteFileWriter.h"
#include "aeronautics/routes/RouteGPXConverter.h"
#include "aeronautics/routes/userMessages.h"
#include "core/formats/JSONParser.h"
#include "core/formats/PropertyListParser.h"
#include "core/io/BaseFile.h"
#include "core/io/dataFolders.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "core/text/Utf8.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/Units.h"
#include "geography/waypointKeys.h"

namespace {

// The view owns nothing and is valid only as long as the lowercased string that it points into.
std::string_view kindOfFile(BaseString* path) { return orEmpty(path)->pathExtension()->lowercaseString()->view(); }

bool isOwnKind(std::string_view kind) { return kind == "rte" || kind == "dct"; }

/// Every key has a default, so any JSON object would pass for an empty route, and be written over.
bool isForeign(BaseDictionary* stored) {
    // One key with the prefix is enough. `{"name": "x"}` is foreign, `{}` is not, and `wind_mode`
    // alone doesn't make a file ours.
    for (BaseString* key : *stored->allKeysAsStrings())
        if (key->hasPrefix("route_"_S)) return false;
    return stored->count() > 0;
}

BaseArray* dictionariesOf(const std::vector<Retained<RouteWaypoint>>& waypoints) {
    auto* items = make<BaseArray>();
    for (RouteWaypoint* waypoint : waypoints) {
        // Frees the temporary objects of each waypoint before the next one is converted.
        BaseAutoreleaseInstance pool;
        items->addObject(waypoint->saveToDictionary());
    }
    return items;
}

/// As much as every system takes, with the extension and what is added while the file is written.
std::string_view beginningForFileName(std::string_view name) {
    constexpr std::size_t longest = 200;  // bytes on disk
    for (std::size_t end = 0; end < name.size();) {
        const std::size_t start = end;
        utf8::decode(name, end);
        // Measures the encoded form but cuts the plain one, and only between characters. For 201
        // letters that take one byte each, the limit is passed at `end` 201, and `start` gives the
        // first 200.
        if (fileNames::encoded(name.substr(0, end)).size() > longest) return name.substr(0, start);
    }
    return name;
}

}  // namespace

// Paths

BaseString* Route::fileNameFor(BaseString* name) {
    const std::string_view text = beginningForFileName(orEmpty(name)->view());
    // Separators become dashes, so "A/B" gives "A-B" and a route's name can't lead into another
    // folder.
    return text.empty() ? "Route"_S : str(text)->stringByReplacingByte('/', '-')->stringByReplacingByte('\\', '-');
}

BaseString* Route::pathForName(BaseString* name) {
    BaseString* fileName = fileNameFor(name);
    // Without the folder, nobody can tell which names are taken there, but a random one won't be.
    if (isMissing(routesFolderPath())) fileName = formatted("%S %u", fileName, std::random_device{}());
    BaseString* path = BaseFile::uniquePath(routesFolderPath(), fileName, "rte"_S);
    // A route that still waits for the disk has taken its name without a file to show for it. If
    // "Alps" is waiting, "Alps 1" is tried, then "Alps 2".
    for (uint32_t number = 1; RouteFileWriter::shared()->isWaiting(path); ++number)
        path = BaseFile::uniquePath(routesFolderPath(), formatted("%S %u", fileName, number), "rte"_S);
    return path;
}

bool Route::isCloudRoute() {
    // Backslashes are turned first, so that Windows paths match the same pattern.
    return BaseString::containsString(orEmpty(filePath())->stringByReplacingByte('\\', '/'), "/.cloud/"_S);
}

// Decides whether the file may be written, or deleted for its length. Imported files and cloud
// routes are left alone.
bool Route::hasOwnFile() { return isOwnKind(kindOfFile(filePath())) && !isCloudRoute(); }

// The limit is 2,407,600 m; a route of exactly that length still passes. Loading and saving must
// use the same limit, since a file beyond it is deleted on opening.
bool Route::isTooLong() { return getTotalDistance(true) > 1300 * metresPerNauticalMile; }

// Reading

Route* Route::routeWithFile(BaseString* path) {
    BaseAutoreleaseInstance pool;
    auto* route = make<Route>();
    route->setFilePath(path);
    if (!route->load()) return nullptr;
    // `keep` carries the route out of the pool, which releases the other objects of the loading.
    if (!route->isTooLong()) return pool.keep(route);

    if (route->hasOwnFile() && BaseFile::deleteFile(path))
        postOverlongRouteDeleted();
    else
        logError("The route in %S is too long to be used", path);
    return nullptr;
}

// Empties the route before it reads, so a file that can't be read doesn't leave the former
// waypoints behind. Own files bring their data with them, whereas imported ones need the database
// and a new graph afterwards.
bool Route::_loadInternal() {
    removeAllWaypoints();
    selectedLeg_ = -1;
    const std::string_view kind = kindOfFile(filePath());
    if (isOwnKind(kind)) return loadOwnFormat();
    const bool isImported =
        kind == "nav" ? loadOldFormat() : kind == "gpx" && make<RouteGPXConverter>(filePath())->loadIntoRoute(this);
    if (!isImported) return false;
    refreshFromDatabase();
    recomputeGraph();
    return true;
}

bool Route::loadOwnFormat() {
    // Asks the writer instead of the disk, so that a route opened again right after a change gets
    // the text that is still waiting.
    BaseBuffer* text = RouteFileWriter::shared()->contents(filePath());
    if (!loadFromBuffer(text)) return false;
    // This becomes the text that the next save expects to find in the file. An overlong one is not
    // remembered as good.
    if (!isTooLong()) lastGoodText_ = text;
    return true;
}

bool Route::loadOldFormat() {
    BaseDictionary* stored =
        castToBaseDictionary(PropertyListParser::parsePropertyList(BaseFile::contentsAtPath(filePath())));
    if (!stored) return false;
    append(stored->arrayForKey("Legs"_S));
    setName(stored->stringForKey(waypointKey::name));
    logInfo("LoadedRouteFromOldNavFormat");
    return true;
}

// Reads what `serializedBuffer` makes, for files as well as for `copy`. A text that isn't a route
// is turned down before anything changes; if the hash is wrong, the route already holds the new
// values, but the graph is not committed.
bool Route::loadFromBuffer(BaseBuffer* buffer) {
    BaseAutoreleaseInstance pool;
    BaseDictionary* stored = castToBaseDictionary(JSONParser::parseJSON(buffer, false));
    if (!stored || isForeign(stored)) return false;
    const auto locked = lock();
    {
        const Silence silence(this);  // nothing is saved before the checksum is known to be right
        // `loadWaypoints` only appends, so the old waypoints have to go first.
        removeAllWaypoints();
        loadValues(stored);
        loadWaypoints(stored);
        recomputeGraph();
    }
    // A direct route has a single leg. Once a file of this kind has gained a waypoint, it loads as
    // an ordinary route.
    if (kindOfFile(filePath()) == "dct") isDirect_ = getLegCount() == 1;
    if (!_hasValidHash(stored)) return false;
    commitGraph();
    return true;
}

// The counterpart of `routeDictionary`: keys and unit kinds must agree in both, or values change
// from one save to the next. A missing date or speed becomes NaN, a missing selected leg -1.
void Route::loadValues(BaseDictionary* stored) {
    originalTimestamp_ = stored->objectForKey("route_original_timestamp"_S);
    ensureOriginalTimestamp();
    setDateOfFlight(make<BaseDate>(stored->doubleForKey("route_date_of_flight"_S, NAN, unitKind::Time)));
    globalModels_ = makeRetained<RouteInformationModelStorage>();
    globalModels_->loadFromDictionary(stored->dictionaryForKey("route_global_models"_S));
    name_ = stored->stringForKey("route_name"_S, ""_S);
    categoryName_ = stored->stringForKey("route_category_name"_S, "User category"_S);
    fmsCategoryName_ = stored->stringForKey("route_fms_category_name"_S, "none"_S);
    selectedLeg_ = stored->intForKey("route_selected_leg"_S, -1);
    globalIAS_ = stored->doubleForKey("route_global_ias"_S, NAN, unitKind::Speed);
    windMode_ = WindMode{stored->intForKey("wind_mode"_S)};
    holdingTime_ = stored->doubleForKey("route_holding_time"_S, 0, unitKind::Time);
}

void Route::loadWaypoints(BaseDictionary* stored) {
    const auto waypointAfter = [this](RouteWaypoint* previous, BaseDictionary* item) {
        auto* waypoint = make<RouteWaypoint>();
        // The neighbour is set before the values are read. An item that fails to load is skipped,
        // and the next one then follows the last that succeeded.
        waypoint->setNeighbours(previous, nullptr, this);
        return waypoint->loadFromDictionary(item) ? waypoint : nullptr;
    };
    for (auto* item : stored->itemsForKey<BaseDictionary>("route_waypoints"_S)) {
        BaseAutoreleaseInstance pool;
        if (RouteWaypoint* waypoint = waypointAfter(getLastWaypoint(), item)) waypoints_.emplace_back(waypoint);
    }
    for (auto* item : stored->itemsForKey<BaseDictionary>("route_alternate_waypoints"_S)) {
        BaseAutoreleaseInstance pool;
        // Each alternate gets `getLastWaypoint()` as its neighbour, which is why the route's own
        // waypoints are loaded first.
        RouteWaypoint* alternate = waypointAfter(getLastWaypoint(), item);
        if (alternate &&
            std::ranges::none_of(alternates_, [=](const auto& known) { return known->isEqual(alternate); }))
            alternates_.emplace_back(alternate);
    }
}

Route* Route::copy(CopyMode) {
    auto* route = make<Route>();
    // Goes through the saved form, so the copy has what a file would have, without the file path.
    // The mode makes no difference.
    route->loadFromBuffer(serializedBuffer());
    return route;
}

// Writing

BaseDictionary* Route::routeDictionary() {
    // Held until the end, so that all values belong to the same state of the route.
    const auto locked = lock();
    ensureOriginalTimestamp();
    BaseDictionary* stored = Dict("route_original_timestamp"_S, originalTimestamp_, "route_name"_S, name_,
                                  "route_category_name"_S, categoryName_, "route_fms_category_name"_S, fmsCategoryName_,
                                  "route_selected_leg"_S, selectedLeg_, "wind_mode"_S, static_cast<int32_t>(windMode_));
    stored->setDoubleForKey(dateOfFlight_, "route_date_of_flight"_S, unitKind::Time);
    stored->setDoubleForKey(globalIAS_, "route_global_ias"_S, unitKind::Speed);
    stored->setDoubleForKey(holdingTime_, "route_holding_time"_S, unitKind::Time);
    stored->setObjectForKey(globalModels_->saveToDictionary(), "route_global_models"_S);
    stored->setObjectForKey(dictionariesOf(waypoints_), "route_waypoints"_S);
    stored->setObjectForKey(dictionariesOf(alternates_), "route_alternate_waypoints"_S);
    return stored;
}

BaseBuffer* Route::serializedBuffer() {
    BaseAutoreleaseInstance pool;
    BaseDictionary* stored = routeDictionary();
    // Added last, when the dictionary is complete, because `loadFromBuffer` checks it against the
    // stored values.
    addHash(stored);
    // With sorted keys, equal contents give equal bytes. `RouteFileWriter` relies on that when it
    // compares texts to skip a write or to detect a foreign one.
    BaseString* text = toString(stored, describe::JSON | describe::SortKeys);
    return pool.keep(BaseBuffer::bufferWithBytes(text->utf8(), text->length()));
}

void Route::saveSoon() {
    const auto locked = lock();
    if (isModified() && hasOwnFile()) BaseDocument::save();
}

bool Route::save() {
    RouteFileWriter* writer = RouteFileWriter::shared();
    // Has to be asked before saving, which may change both answers.
    const bool hasChanges = isModified() || writer->isWaiting(filePath());
    saveSoon();
    writer->finish();
    // The refusal also reaches the main thread through its callback, but `save` must know the
    // outcome before it returns. The second `finish` waits for whatever the takeover has queued.
    if (writer->foreignText(filePath())) {
        takeOverForeignText();
        writer->finish();
    }
    // True only if there was something to save and nothing is left. An unchanged route with no
    // waiting text gives false, although nothing failed.
    return hasChanges && !isModified() && !writer->isWaiting(filePath());
}

bool Route::_saveInternal() {
    if (!hasOwnFile()) return false;
    if (isTooLong()) {  // the file would be deleted when it is next opened, and with it the last good route
        logError("The route is too long to be saved in %S", filePath());
        return false;
    }
    // Takes the former text out while the new one is stored. It is what the file should still
    // hold.
    const Retained<BaseBuffer> textBefore = std::exchange(lastGoodText_, serializedBuffer());
    RouteFileWriter* writer = RouteFileWriter::shared();
    // Without posts there is neither a callback nor a condition, so the text replaces whatever the
    // file holds.
    if (!posts_) {
        writer->write(filePath(), lastGoodText_);
        return true;
    }
    const Retained<BaseString> planBefore = std::exchange(savedPlan_, plannedText());
    // An edited plan passes null as `known` and wins over another program's text. If only computed
    // values differ, `textBefore` is passed, and a file that was changed elsewhere is kept and
    // taken over.
    const bool isEdited = !objectsAreEqual(planBefore, savedPlan_);
    writer->write(filePath(), lastGoodText_,
                  [route = Retained(this)] {
                      // Runs on the writer's thread, hence the detour to the main one. The
                      // captured reference keeps the route alive until its text is on the disk.
                      NotificationCenter::notifyOnMainThread(notification::routeSaved, Dict("route"_S, route.get()),
                                                             route);
                  },
                  {isEdited ? nullptr : textBefore, [route = Retained(this)] {
                       // The inner lambda holds its own reference, as the writer may drop this
                       // callback before the main thread gets to it.
                       BaseEventLoop::sharedInstance()->runOnMainThread([route] { route->takeOverForeignText(); });
                   }});
    return true;
}

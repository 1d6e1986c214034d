/*
 * Runs a thread that keeps the tile cache filled with what its requesters want. Other threads post
 * messages, which are served one per turn in the order they came; settings are filed by the thread
 * that posted them. When no message comes for a moment, `checkForUpdates` looks for the next thing
 * to do and posts it to the same queue: first the description, then a batch of tiles. Failures
 * lengthen a pause during which the thread starts nothing by itself.
 */
#include "weather/gridded/WeatherDataSource.h"

#include <cmath>

#include "core/formats/JSONParser.h"
#include "core/io/dataFolders.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseNumber.h"
#include "core/values/hasElapsed.h"
#include "weather/gridded/Zorvet.h"

namespace {

// The update interval applies both to the description and to tiles, which are reloaded after an
// hour but dropped only after six.
constexpr double idleInterval = 0.2, updateInterval = 3600, expiry = 6 * 3600;  // seconds
// Limits the pause after failures and also spaces out the searches for outdated tiles.
constexpr double longestPause = 300;
// Tiles beyond this number stay marked and are fetched in later turns.
constexpr uint32_t tilesPerRequest = 100;

BaseDictionary* parsedObject(BaseString* text) { return cast<BaseDictionary>(JSONParser::parseJSON(text, false)); }

std::vector<int64_t> integersOf(BaseArray* numbers) {
    std::vector<int64_t> integers;
    for (auto* number : ItemsOf<BaseNumber>(numbers)) integers.push_back(number->longLongValue());
    return integers;
}

}  // namespace

void WeatherDataSource::RetryPause::note(bool hasSucceeded) {
    start_ = BaseDate::currentTime();
    // Repeated failures give pauses of 10, 20, 40, 80, 160 and then 300 seconds; one success ends
    // the series.
    seconds_ = hasSucceeded ? 0 : std::clamp(2 * seconds_, 10.0, longestPause);
}

bool WeatherDataSource::RetryPause::isOver() const {
    return seconds_ == 0 || hasElapsed(seconds_, start_, BaseDate::currentTime());
}

WeatherDataSource* WeatherDataSource::shared() { return sharedInstance<WeatherDataSource>(); }

WeatherDataSource::WeatherDataSource(int32_t sourceId, double tileWidth, double tileHeight)
    : sourceId_(sourceId),
      cache_(formatted("%S/zorvet_cache_%d.db", documentsFolderPath(), sourceId), tileWidth, tileHeight) {
    // Without a cache no thread is started, and `postMessage` drops whatever it is given.
    if (!cache_.isOpen()) return;
    const GridTileCache::Description stored = cache_.description();
    levels_ = parsedObject(stored.levels);
    // Definition and levels are only of use together: wherever `definition_` is set, `levels_` is
    // set too, and the methods that choose tiles rely on it.
    if (levels_) definition_ = GridDefinition::parse(parsedObject(stored.definition));
    describedAt_ = orEmpty(levels_.get())->doubleForKey("updated"_S);
    // Comes last, because the new thread reads the members set above.
    startThread();
}

// The offset is how far this device's clock is ahead of the service's. Until an answer has told
// it, the device's clock is taken as right.
double WeatherDataSource::serviceTime() const { return BaseDate::currentTime() - clockOffset_.value_or(0); }

// Messages

void WeatherDataSource::postMessage(MessageType type, GridVariable category, BaseDictionary* values) {
    if (!cache_.isOpen()) return;
    BaseAutoreleaseInstance pool;
    // Works on a copy, so the caller's dictionary is not changed by the entries added below.
    auto* message = cast<BaseDictionary>(orEmpty(values)->copy(CopyValues));
    message->addEntriesFromDictionary(Dict("type"_S, int32_t{type}, "category"_S, static_cast<int32_t>(category),
                                           "thread"_S, formatted("%p", static_cast<void*>(getCurrentThread()))));
    // The message and the flag change together, so nobody can see the source idle while a message
    // waits.
    updateAndNotify([&] {
        messages_->addObject(message);
        isIdle_ = false;
    });
}

bool WeatherDataSource::isIdle() {
    bool isIdle = false;
    underLock([&] { isIdle = isIdle_; });
    return isIdle;
}

void WeatherDataSource::threadMethod() {
    runTurns("Gridded weather", this, [this] {
        if (BaseDictionary* message = nextMessage()) {
            logDebug("message: %@", message);
            if (message->intForKey("type"_S) == Stop) return signalStop();
            serve(message);
        } else {
            checkForUpdates();
            // The check may have queued a message itself, in which case the source is not idle
            // yet. During a pause after a failure it counts as idle.
            updateAndNotify([this] { isIdle_ = messages_->count() == 0; });
        }
    });
}

/// Null when none comes for a while.
BaseDictionary* WeatherDataSource::nextMessage() {
    if (!waitUntil([this] { return messages_->count() > 0; }, idleInterval)) return nullptr;
    return cast<BaseDictionary>(messages_->removeObjectAtIndex(0));
}

void WeatherDataSource::serve(BaseDictionary* message) {
    // The pause is not consulted here, so a download or refresh that was posted by another thread
    // runs at once; its result still sets the next pause.
    switch (message->intForKey("type"_S)) {
        case Initialise:
        case RefreshLevels:
            return retryPause_.note(refreshDescription());
        case DownloadTiles:
            return retryPause_.note(deferredDownload(integersOf(message->arrayForKey("request"_S))));
        default:
            return changeSettings(message);
    }
}

void WeatherDataSource::changeSettings(BaseDictionary* message) {
    BaseDictionary* requester = requesters_->dictionaryForKeyCreating(message->stringForKey("thread"_S));
    BaseDictionary* global = requester->dictionaryForKeyCreating("global"_S);
    BaseDictionary* categories = requester->dictionaryForKeyCreating("category"_S);
    const int32_t type = message->intForKey("type"_S), category = message->intForKey("category"_S);
    const bool isGlobal = category == static_cast<int32_t>(allVariables);
    BaseDictionary* target = isGlobal ? global : categories->dictionaryForKeyCreating(formatted("%d", category));

    // The whole message is stored, and its "tiles", "min" and "max" are read from it later. A new
    // message of the same kind replaces it.
    if (type == SetPosition) target->setObjectForKey(message, "position"_S);
    if (type == SetLevel || type == SetLevelRange) target->setObjectForKey(message, "level"_S);
    if (type == SetTime) target->setObjectForKey(message, "time"_S);
    if (type == Enable || type == Disable) target->setObjectForKey(type == Enable, "enable"_S);
    if (type == ClearSettings) global->removeAllObjects();
    if (type == ClearSettings && isGlobal) categories->removeAllObjects();
}

// Downloads

bool WeatherDataSource::refreshDescription() {
    BaseDictionary* description = Zorvet::loadDefinition(sourceId_);
    BaseString* levelText = description ? Zorvet::loadLevels(sourceId_) : nullptr;
    BaseDictionary* levels = parsedObject(levelText);
    auto definition = GridDefinition::parse(description);
    // The members change only after the cache has taken the new description, so a failure leaves
    // the old state in use. Tiles are kept only if the definition equals the current one; without
    // a current one they are dropped.
    if (!levels || !definition ||
        !cache_.setDescription({toString(description, describe::JSON | describe::Compact), levelText},
                               definition == definition_))
        return false;
    definition_ = std::move(definition);
    levels_ = levels;
    describedAt_ = BaseDate::currentTime();
    markedSettings_ = nullptr;  // the same settings may mean other tiles now
    return true;
}

bool WeatherDataSource::deferredDownload(std::span<const int64_t> identifiers) {
    auto* client = make<Zorvet>(cache_.tileWidth, cache_.tileHeight, identifiers);
    // Taken before the request, so that the time the answer needed can be allowed for below.
    const double start = BaseDate::currentTime();
    // Without a definition the tiles of an answer couldn't be given their ids, so nothing is
    // requested.
    if (!definition_ || !client->loadMeteo()) return false;
    if (client->version() != Zorvet::formatVersion) {
        logError("Format version mismatched between server (%u) and client (%d)", client->version(),
                 Zorvet::formatVersion);
        return false;
    }
    // A difference below 5 seconds counts as none, as the request itself takes time. Otherwise the
    // middle of the request is compared: from 1000 to 1004 with a reference time of 900, the
    // offset is 1002 - 900 = 102.
    const bool clocksAgree = std::abs(start - client->referenceTime()) < 5;
    const double offset = clocksAgree ? 0 : (start + BaseDate::currentTime()) / 2 - client->referenceTime();
    constexpr double significantChange = 60;  // seconds, from which on "the next hours" are others
    if (std::abs(clockOffset_.value_or(0) - offset) > significantChange) markedSettings_ = nullptr;
    clockOffset_ = offset;

    if (client->tileCount() != identifiers.size())
        logWarning("Asked for %u tiles, got %u", identifiers.size(), client->tileCount());
    if (!cache_.store(identifiers, *client, *definition_)) return false;
    // Sent only after storing, so that a receiver finds the new tiles in the cache.
    NotificationCenter::notify(notification::griddedWeatherArrived);
    return true;
}

// What is wanted

void WeatherDataSource::checkForUpdates() {
    // Each step that posts a message also returns, so the description is in place before tiles are
    // considered, and the next decision is made after the message has been served.
    if (!retryPause_.isOver()) return;
    if (!definition_) return postMessage(Initialise);
    if (hasElapsed(updateInterval, describedAt_, BaseDate::currentTime())) return postMessage(RefreshLevels);

    auto* enabled = make<BaseArray>();
    // A requester takes part only if it is enabled as a whole; its variables are checked one by
    // one in `addWantedTiles`.
    for (auto* requester : ItemsOf<BaseDictionary>(requesters_->allValues()))
        if (requester->dictionaryForKey("global"_S)->boolForKey("enable"_S)) enabled->addObject(requester);
    if (enabled->count() == 0) return;

    refreshTileTableIfDue(enabled);
    auto* request = make<BaseArray>();
    for (const int64_t identifier : cache_.tilesToLoad(serviceTime() - updateInterval, tilesPerRequest))
        request->addObject(boxed(identifier));
    // Once nothing is left to load, the marks go. A tile that becomes outdated later is therefore
    // fetched only after `refreshTileTableIfDue` has marked it again.
    if (request->count() > 0)
        postMessage(DownloadTiles, allVariables, Dict("request"_S, request));
    else
        cache_.clearMarks();
}

/// For all requesters at once, as the marks of one would take those of the others away. An outdated tile may stay so,
/// when nobody wants it or the service has it no more: it is a reason only now and then.
void WeatherDataSource::refreshTileTableIfDue(BaseArray* requesters) {
    // Sorted keys make equal settings give equal texts, whatever order they were made in.
    BaseString* settings = toString(requesters, describe::JSON | describe::Compact | describe::SortKeys);
    // A reset `markedSettings_` never equals the text and so forces new marks. With the same
    // settings, the cache is searched only when 300 seconds have passed since the last marking.
    if (objectsAreEqual(settings, markedSettings_) && !(hasElapsed(longestPause, markedAt_, BaseDate::currentTime()) &&
                                                        cache_.hasTileLoadedBefore(serviceTime() - updateInterval)))
        return;

    // Requesters may want the same tile; the duplicate ids do no harm, as they mark the same row.
    std::vector<int64_t> identifiers;
    for (auto* requester : ItemsOf<BaseDictionary>(requesters)) addWantedTiles(requester, identifiers);
    // By a clock that may be wrong, nothing is too old.
    if (!cache_.markOnly(identifiers, clockOffset_ ? serviceTime() - expiry : 0)) return retryPause_.note(false);
    // Remembered only after the marks were written, so a failure leads to another attempt.
    markedSettings_ = settings;
    markedAt_ = BaseDate::currentTime();
}

void WeatherDataSource::addWantedTiles(BaseDictionary* requester, std::vector<int64_t>& identifiers) const {
    for (const auto [number, entry] : *requester->dictionaryForKey("category"_S)) {
        auto* own = cast<BaseDictionary>(entry);
        const auto variable = definition_->indexOfVariable(intValueOfObject(number));
        // Skips variables that this source doesn't offer. The position found is both part of the
        // tile's id and the key to the variable's levels.
        if (!variable || !own->boolForKey("enable"_S)) continue;
        const auto setting = [&](BaseString* key) {
            // A variable's own setting replaces the global one as a whole: a level with only a
            // "min" doesn't take its "max" from there.
            return (own->containsKey(key) ? own : requester->dictionaryForKey("global"_S))->dictionaryForKey(key);
        };

        const std::set<uint16_t> times = timesWithin(setting("time"_S));
        const std::set<uint8_t> levels = levelsWithin(setting("level"_S), *variable);
        // Every combination is wanted: 2 tiles, 3 times and 2 levels make 12 ids.
        for (const int64_t tile : integersOf(setting("position"_S)->arrayForKey("tiles"_S)))
            for (const uint16_t time : times)
                for (const uint8_t level : levels)
                    identifiers.push_back(GridTileId{static_cast<uint16_t>(tile), level, *variable, time}.packed());
    }
}

std::set<uint16_t> WeatherDataSource::timesWithin(BaseDictionary* window) const {
    // A "max" below 1e9 makes the window relative to the present, a larger one makes it absolute.
    // At 1700000000, a window from -3600 to 7200 runs from 1699996400 to 1700007200.
    const double origin = window->doubleForKey("max"_S) < 1e9 ? serviceTime() : 0;
    const double earliest = origin + window->doubleForKey("min"_S), latest = origin + window->doubleForKey("max"_S);
    std::set<uint16_t> indices;
    // Only times that the service lists are chosen. Two that fall into the same step give one
    // index.
    for (auto* time : levels_->itemsForKey<BaseNumber>("times"_S))
        if (time->doubleValue() >= earliest && time->doubleValue() <= latest)
            indices.insert(definition_->timeIndex(time->doubleValue()));
    return indices;
}

std::set<uint8_t> WeatherDataSource::levelsWithin(BaseDictionary* window, uint8_t variableIndex) const {
    // A missing bound leaves that side open. From -9500 to -8000, "850 mb" with its code of -9150
    // is chosen and "250 mb" with -9750 is not.
    const double lowest = window->doubleForKey("min"_S, -INFINITY), highest = window->doubleForKey("max"_S, INFINITY);
    BaseArray* available = levels_->dictionaryForKey("complete"_S)->arrayForKey(formatted("%u", variableIndex));
    std::set<uint8_t> indices;
    for (const int64_t level : integersOf(available))
        if (const double code = definition_->levelCodeAt(level); code >= lowest && code <= highest)
            indices.insert(static_cast<uint8_t>(level));
    return indices;
}

/*
 * Keeps the latest reports of stations and renews them in the background. `setAreaOfInterest` and
 * a timer put the stations that are due into `pending_`; the object's own thread takes batches
 * from there, asks the service and enters the answers into `cache_`. Reports from the file pass
 * through `stored_` first, and `takeStoredReports` moves them on once their time stamps can be
 * judged by the clock. Changes are announced on the main thread, and both the timer and the thread
 * save them.
 */
#include "weather/stations/WeatherSource.h"

#include <unordered_set>

#include "communication/BaseCurlHttpRequest.h"
#include "communication/URLHelper.h"
#include "communication/answerText.h"
#include "core/formats/BaseMD5.h"
#include "core/formats/JSONParser.h"
#include "core/io/dataFolders.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/defaultSettings.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "geography/AreaCache.h"
#include "geography/waypointKeys.h"
#include "weather/stations/WeatherStationsLoader.h"

namespace {

const DefaultSettings defaults{{"VoskelServicesWeatherTokenPrefix"_S, ""_S}};

constexpr double timerInterval = 20, pauseBetweenRequests = 0.2, longestTransfer = 1800;  // seconds
constexpr uint32_t fewestStations = 16, mostStations = 256;                               // per request

class StationsAreaCache final : public AreaCache {
public:
    explicit StationsAreaCache(WeatherStationsLoader* stations) : AreaCache(true), stations_(stations) {
        setMaxRadius(3'000'000);
        setValidityTimeout(600);  // so that the area shrinks again after a look from far away
    }

private:
    BaseArray* updateCacheForCoordinates(const BaseGeoPoint& centre, double radius) override {
        return stations_->stationsAround(centre, radius);
    }
    void cacheDidUpdate() override {}

    const Retained<WeatherStationsLoader> stations_;
};

BaseTypedArray<BaseString>* identifiersOf(BaseArray* stations) {
    auto* identifiers = make<BaseTypedArray<BaseString>>();
    for (BaseObject* station : *orEmpty(stations)) {
        auto* values = cast<BaseDictionary>(station);
        identifiers->addObject(values ? values->stringForKey(waypointKey::identifier) : cast<BaseString>(station));
    }
    return identifiers;
}

/// Appends those that the list lacks, each once.
void addAbsent(BaseTypedArray<BaseString>* list, BaseTypedArray<BaseString>* identifiers) {
    // The views point into strings that the two lists hold, so the set must not outlive them. It
    // also takes in each new identifier, which drops repeats within the second list.
    std::unordered_set<std::string_view> listed;
    for (BaseString* identifier : *list) listed.insert(identifier->view());
    for (BaseString* identifier : *identifiers)
        if (listed.insert(identifier->view()).second) list->addObject(identifier);
}

/// From the service's lists of reports, which begin with the newest. A cache in front of the service may still answer
/// with older ones than those that are known.
WeatherObject* downloadedWeather(BaseString* identifier, BaseDictionary* reports, WeatherObject* known) {
    auto* weather = make<WeatherObject>();
    weather->setStationID(identifier);
    if (auto* metar = cast<BaseString>(reports->arrayForKey("metars"_S)->objectAtIndex(0))) weather->parseMetar(metar);
    if (auto* taf = cast<BaseString>(reports->arrayForKey("tafs"_S)->objectAtIndex(0))) weather->parseTAF(taf);
    // Needs both observations parsed. The older answer is then overwritten by the known reports,
    // except that its forecast stays if the known object has none.
    if (known && known->isObservedAfter(weather)) weather->loadFromDictionary(known->toDictionary());
    // Comes last, since loading from a dictionary brings back the old time, with which the station
    // could be due again at once.
    weather->setTimestamp(BaseDate::currentTime());
    return weather;
}

}  // namespace

WeatherSource* WeatherSource::shared() { return sharedInstance<WeatherSource>(); }

WeatherSource::WeatherSource() : WeatherSource(documentsFolderPath(), WeatherStationsLoader::shared()) {}

WeatherSource::WeatherSource(BaseString* folder, WeatherStationsLoader* stations)
    : Object(NoHash, Unlocked),
      watchedListPath_(folder->stringByAppendingPathComponent("WeatherStations.json"_S)),
      areaCache_(make<StationsAreaCache>(stations)) {
    // `load` needs this path and, for the watched list, the one set above. The thread starts last,
    // so it finds the stored reports and their count in place.
    setFilePath(folder->stringByAppendingPathComponent("WeatherStationsCache.json"_S));
    load();
    currentReports_ = countCurrentReports();
    BaseTimer::startTimer(timerInterval, this, [this] { refreshTimerFired(); });
    startThread();
}

WeatherSource::~WeatherSource() = default;

WeatherObject::FlightCategory WeatherSource::getFlightCategoryForStation(BaseString* identifier) {
    WeatherObject* weather = getWeatherForStation(identifier);
    return weather && weather->isCurrent() ? weather->getFlightCategory() : WeatherObject::unknown;
}

// The result is kept in `currentReports_`. A lower count at a later timer tick shows that a report
// has grown too old, which no download would announce.
uint32_t WeatherSource::countCurrentReports() {
    uint32_t count = 0;
    for (const auto [identifier, weather] : *cache_) count += cast<WeatherObject>(weather)->isCurrent();
    return count;
}

void WeatherSource::announceChange() {
    currentReports_ = countCurrentReports();
    NotificationCenter::notifyOnMainThread(notification::weatherReportsChanged, nullptr, this);
}

// The files

void WeatherSource::willLoad() {
    watched_->removeAllObjects();
    BaseObject* list = JSONParser::parseJSON(BaseFile::contentsAtPath(watchedListPath_), false);
    watched_->addObjectsFromArray(identifiersOf(cast<BaseArray>(list)));
}

void WeatherSource::didLoad() {
    stored_->addEntriesFromDictionary(content);
    takeStoredReports();
}

void WeatherSource::takeIn(BaseDictionary* stored) {
    Object::takeIn(stored);
    stored_->addEntriesFromDictionary(stored);
    if (takeStoredReports()) announceChange();
}

bool WeatherSource::takeStoredReports() {
    bool hasTaken = false;
    for (const auto [key, value] : *stored_) {
        BaseAutoreleaseInstance pool;
        auto* identifier = cast<BaseString>(key);
        auto* entry = orEmpty(cast<BaseDictionary>(value));
        // Stays in `stored_` until the clock is set; the timer tries again.
        if (WeatherObject::isFromAhead(entry)) continue;
        auto* weather = make<WeatherObject>();
        weather->setStationID(identifier);
        weather->loadFromDictionary(entry);
        WeatherObject* known = getWeatherForStation(identifier);
        // A stored report replaces a known one only if that is invalid or was observed earlier, so
        // it can't displace a newer download.
        if (weather->isValid() && (!known || !known->isValid() || weather->isObservedAfter(known))) {
            cache_->setObjectForKey(weather, identifier);
            hasTaken = true;
        }
        stored_->removeObjectForKey(identifier);
    }
    return hasTaken;
}

void WeatherSource::willSave() {
    catchUp();
    // Only the user changes the list, so a file that is there is at least as good as ours.
    if (!BaseFile::fileExistsAtPath(watchedListPath_)) watched_->writeToFile(watchedListPath_);
    // Rebuilt from both sources, the cache second so that its report wins for the same station.
    // The waiting entries are written back, or a save before the clock is set would lose them.
    content->removeAllObjects();
    content->addEntriesFromDictionary(stored_);
    for (const auto [identifier, value] : *cache_)
        if (auto* weather = cast<WeatherObject>(value); weather->isValid())
            content->setObjectForKey(weather->toDictionary(), identifier);
}

// Which stations are due

void WeatherSource::setAreaOfInterest(const BaseGeoPoint& centre, double radius) {
    BaseAutoreleaseInstance pool;
    // Held over the whole comparison, so that another caller can't change the area between the two
    // looks at it.
    const std::lock_guard lock(movingArea_);
    BaseArray* before = areaCache_->cachedObjects();
    areaCache_->updateForPosition(centre, radius);
    // Comes before the queueing, as `stationsNeedingUpdate` returns null until an area is known.
    hasArea_ = true;
    if (areaCache_->cachedObjects() != before) queueDueStations();
}

BaseTypedArray<BaseString>* WeatherSource::stationsNeedingUpdate() {
    if (!hasArea_) return nullptr;
    auto* outdated = make<Identifiers>();
    for (BaseString* identifier : *watched_) {
        WeatherObject* weather = getWeatherForStation(identifier);
        // Watched stations wait the full 1800 seconds even if the last answer had no observation,
        // while those of the area are asked again after 300. They are added first, so they also go
        // first into the queue.
        if (!weather || weather->age() > WeatherObject::refreshInterval) outdated->addObject(identifier);
    }
    for (BaseString* identifier : *identifiersOf(areaCache_->cachedObjects())) {
        WeatherObject* weather = getWeatherForStation(identifier);
        if (!weather || weather->needsUpdate()) outdated->addObject(identifier);
    }
    auto* due = make<Identifiers>();
    addAbsent(due, outdated);
    due->removeObjectsPassingTest([this](BaseObject* station) { return wasLatelyUnknown(cast<BaseString>(station)); });
    return due;
}

bool WeatherSource::wasLatelyUnknown(BaseString* identifier) {
    // NaN for a station that was never noted makes the comparison false, so it is not held back.
    const double since = unknownSince_->doubleForKey(identifier, NAN);
    return std::abs(BaseDate::currentTime() - since) <= WeatherObject::retryInterval;
}

void WeatherSource::queueDueStations() {
    Identifiers* due = stationsNeedingUpdate();
    if (due && due->count() > 0) updateAndNotify([&] { addAbsent(pending_, due); });
}

void WeatherSource::refreshTimerFired() {
    BaseAutoreleaseInstance pool;
    const bool hasMore = takeStoredReports();
    queueDueStations();
    if (hasMore || countCurrentReports() < currentReports_) announceChange();
    saveNews();
}

void WeatherSource::saveNews() {
    // Reads and clears the flag in one step before saving, so reports that arrive during the save
    // set it again and are written next time.
    if (hasNewReports_.exchange(false) || isModified()) save();
}

// Downloading

void WeatherSource::threadMethod() {
    runTurns("Weather of stations", this, [this] {
        // Also ends when nobody else holds the object; the batch may then be empty and the turn is
        // over.
        waitUntil([this] { return pending_->count() > 0 || !isHeldByOthers(); });
        Identifiers* batch = nextBatch();
        if (batch->count() == 0) return;

        bool isBrokenOff = false;
        BaseDictionary* answer = ask(batch, isBrokenOff);
        const bool hasNews = answer && takeReports(answer, batch)->count() > 0;
        // A broken transfer halves the batch, as from 128 to 64, but not below 16; any other
        // outcome doubles it up to 256. An error status from the service also removes the batch,
        // and its stations, still due, return with the timer.
        if (isBrokenOff) {
            // Such a link may still bring fewer. The timer queues all again, the nearest first.
            stationsPerRequest_ = std::max(stationsPerRequest_ / 2, fewestStations);
            underLock([&] { pending_->removeAllObjects(); });
        } else {
            stationsPerRequest_ = std::min(2 * stationsPerRequest_, mostStations);
            underLock([&] { pending_->removeObjectsInArray(batch); });
        }
        if (hasNews) announceChange();
        saveNews();
        sleep(pauseBetweenRequests);
    });
}

// The stations stay in `pending_` until the answer is in, so the timer doesn't queue them twice.
WeatherSource::Identifiers* WeatherSource::nextBatch() {
    auto* batch = make<Identifiers>();
    for (BaseString* identifier : *pending_)
        if (batch->count() < stationsPerRequest_) batch->addObject(identifier);
    return batch;
}

BaseString* WeatherSource::makeQuery(BaseArray* stations) {
    auto* encoded = make<Identifiers>();
    for (BaseString* identifier : *identifiersOf(stations)) {
        if (BaseString::countOfByte(identifier, ' ') > 0)
            logWarning("Invalid stations ID %S\n", identifier);
        else
            encoded->addObject(identifier->stringByEncodingURL());
    }
    BaseString* list = BaseString::componentsJoinedByString(encoded, "-"_S);
    BaseString* prefix = ConfigurationManager::sharedInstance()->getStringValue("VoskelServicesWeatherTokenPrefix"_S);
    const BaseDate today;
    BaseString* token = BaseMD5::md5HexOfString(
        formatted("%S%04d-%02d-%02d%S", orEmpty(prefix), today.getYear(), today.getMonth(), today.getDay(), list));
    return formatted("%S%P/find?stations=%S", URLHelper::sharedInstance()->getWeatherServicesURL(), token, list);
}

// Works on the caller's thread and past the queue. Nothing is announced here, and the reports are
// written at the next `saveNews`.
BaseDictionary* WeatherSource::loadWeatherDataForStations(BaseArray* stations) {
    bool isBrokenOff = false;
    BaseDictionary* answer = ask(stations, isBrokenOff);
    return answer ? takeReports(answer, stations) : make<BaseDictionary>();
}

BaseDictionary* WeatherSource::ask(BaseArray* stations, bool& isBrokenOff) {
    BaseAutoreleaseInstance pool;
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(longestTransfer);
    request->setLongestSilence(longestSilence);
    // Lets the thread end during a long transfer once the object is otherwise released.
    request->abortWhen([this] { return !isHeldByOthers(); });
    BaseBuffer* text = answerText(request->sendGetRequest(makeQuery(stations)));
    // No text with a status below 300 means that the transfer failed rather than that the service
    // refused.
    isBrokenOff = !text && request->httpStatus() < 300;
    return pool.keep(cast<BaseDictionary>(JSONParser::parseJSON(text, false)));
}

BaseDictionary* WeatherSource::takeReports(BaseDictionary* answer, BaseArray* stations) {
    logInfo("Downloaded weather data for stations: %@", stations);
    auto* downloaded = make<BaseDictionary>();
    for (BaseString* identifier : *identifiersOf(stations)) {
        BaseAutoreleaseInstance pool;
        // A station that the answer leaves out is noted with the time, and `wasLatelyUnknown`
        // keeps it out of the queue for 300 seconds.
        if (auto* reports = answer->objectForKey<BaseDictionary>(identifier))
            downloaded->setObjectForKey(downloadedWeather(identifier, reports, getWeatherForStation(identifier)),
                                        identifier);
        else
            unknownSince_->setObjectForKey(BaseDate::currentTime(), identifier);
    }
    cache_->addEntriesFromDictionary(downloaded);
    // Set after the cache is filled: were it set before, a save in between could clear it without
    // writing the reports.
    if (downloaded->count() > 0) hasNewReports_ = true;
    return downloaded;
}

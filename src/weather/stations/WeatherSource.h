#pragma once

#include "core/formats/BaseDocument.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"
#include "weather/stations/WeatherObject.h"

namespace notification {
/// On the main thread: reports have come, or have grown too old. The sender is the source.
inline constexpr BaseString* weatherReportsChanged = "STATIONS_CACHE_DID_UPDATE_NOTIFICATION"_S;
}  // namespace notification

class AreaCache;
class WeatherStationsLoader;

/// Keeps the reports of the stations on the map up to date, and of those that "WeatherStations.json" lists. As a
/// document it carries them over to the next start, in "WeatherStationsCache.json".
///
/// Any thread may ask, and none waits for the network or the disk. Its own thread downloads, and has
/// `notification::weatherReportsChanged` posted on the main thread when reports have come or grown too old.
class WeatherSource final : public Object<"WeatherSource", BaseDocument>, public BaseThread {
public:
    static WeatherSource* shared();
    /// With the documents folder and the host's stations.
    WeatherSource();
    WeatherSource(BaseString* folder, WeatherStationsLoader* stations);
    ~WeatherSource() override;

    /// Seconds after which a request that brings nothing is given up, however slow it is otherwise.
    std::atomic<int32_t> longestSilence = 20;

    /// Null for a station of which nothing is known.
    WeatherObject* getWeatherForStation(BaseString* identifier) { return cache_->objectForKey(identifier); }
    /// Unknown also once the report is a day old.
    WeatherObject::FlightCategory getFlightCategoryForStation(BaseString* identifier);

    /// Where reports are wanted; the radius in metres. Nothing is downloaded before the first call.
    void setAreaOfInterest(const BaseGeoPoint& centre, double radius);
    /// Their identifiers; null as long as there is no area of interest.
    BaseTypedArray<BaseString>* stationsNeedingUpdate();
    /// Every 20 seconds: has the stations downloaded that are due, tells of reports that expire, and tries again to
    /// save what could not be saved when it came.
    void refreshTimerFired();

    // Stations are identifiers, or dictionaries with a "waypoint_id".

    /// Asks the service and waits. Returns the new weather by identifier: none when the request fails.
    BaseDictionary* loadWeatherDataForStations(BaseArray* stations);
    /// The URL. Its token is the MD5 of the setting "VoskelServicesWeatherTokenPrefix", the day in UTC as in
    /// "2031-12-24", and the list of stations as it stands in the URL.
    static BaseString* makeQuery(BaseArray* stations);

private:
    using Identifiers = BaseTypedArray<BaseString>;

    void willLoad() override;
    void didLoad() override;
    void willSave() override;
    /// Of another program, or when the file was out of reach at the start.
    void takeIn(BaseDictionary* stored) override;
    /// Those that count by now, and are newer than what is known. True if there were any.
    bool takeStoredReports();
    void saveNews();

    uint32_t countCurrentReports();
    void announceChange();

    void threadMethod() override;
    void queueDueStations();
    Identifiers* nextBatch();
    bool wasLatelyUnknown(BaseString* identifier);
    /// Null when the request fails; tells whether that lies in the link, and not in what the service says.
    BaseDictionary* ask(BaseArray* stations, bool& isBrokenOff);
    /// Returns the new weather by identifier.
    BaseDictionary* takeReports(BaseDictionary* answer, BaseArray* stations);

    const Retained<BaseString> watchedListPath_;
    const Retained<Identifiers> watched_ = makeRetained<Identifiers>();
    const Retained<BaseTypedDictionary<WeatherObject>> cache_ = makeRetained<BaseTypedDictionary<WeatherObject>>();
    /// What the file had and is not in use yet: from ahead, it waits until the clock has been set.
    const Retained<BaseDictionary> stored_ = makeRetained<BaseDictionary>();
    std::atomic<bool> hasNewReports_ = false;   ///< since the last save began
    std::atomic<uint32_t> currentReports_ = 0;  ///< as last announced
    /// When the service last answered without a station that it was asked for.
    const Retained<BaseDictionary> unknownSince_ = makeRetained<BaseDictionary>();

    const Retained<AreaCache> areaCache_;
    std::mutex movingArea_;
    std::atomic<bool> hasArea_ = false;

    uint32_t stationsPerRequest_ = 256;  ///< at most; for the thread alone
    /// Guarded by the thread's lock. A station stays here until its request has ended.
    const Retained<Identifiers> pending_ = makeRetained<Identifiers>();
};

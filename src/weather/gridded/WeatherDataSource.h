#pragma once

#include <set>

#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"
#include "weather/gridded/GridDefinition.h"
#include "weather/gridded/GridTileCache.h"

namespace notification {
/// New tiles are stored.
inline constexpr BaseString* griddedWeatherArrived = "zorvet_new_data_available"_S;
}  // namespace notification

/// Mirrors the fields of a weather model, such as winds and temperatures on their levels, into the file
/// "zorvet_cache_N.db" of the documents folder: the tiles that its requesters ask for, renewed every hour.
///
/// Any thread may post messages, and counts as one requester. All else happens on the source's own thread, which posts
/// `notification::griddedWeatherArrived` after it has stored tiles.
class WeatherDataSource final : public Object<"WeatherDataSource">, public BaseThread {
public:
    enum MessageType : int32_t {
        Initialise = 0,  ///< fetches the definition and the levels, as does the next
        RefreshLevels = 1,
        SetPosition = 2,    ///< "tiles": their indices
        SetLevel = 3,       ///< "min" and "max": level codes
        SetTime = 4,        ///< "min" and "max": seconds since 1970, or from now where "max" is below 1e9
        SetLevelRange = 5,  ///< as `SetLevel`
        ClearSettings = 6,
        Disable = 7,
        Enable = 8,
        DownloadTiles = 9,  ///< "request": their identifiers
        Stop = 10,
    };
    /// The category for a requester's settings that hold for all variables. Nothing is loaded for a requester until it
    /// has enabled this category.
    static constexpr GridVariable allVariables = GridVariable::Max;

    /// The service's first source, with no tile size of its own.
    static WeatherDataSource* shared();
    /// The size of a tile in degrees; 0 where it is not set.
    explicit WeatherDataSource(int32_t sourceId = 0, double tileWidth = 0, double tileHeight = 0);

    /// What is set for one variable overrides what is set for all.
    void postMessage(MessageType type, GridVariable category = allVariables, BaseDictionary* values = nullptr);
    /// The thread ends when it has served the messages before this one.
    void requestStop() { postMessage(Stop); }
    /// All messages are served, and nothing is left to download for now.
    bool isIdle();

private:
    /// Keeps a service that fails from being asked all the time: 10 seconds at first, up to 5 minutes.
    class RetryPause {
    public:
        void note(bool hasSucceeded);
        bool isOver() const;

    private:
        double start_ = 0, seconds_ = 0;
    };

    void threadMethod() override;
    BaseDictionary* nextMessage();
    void serve(BaseDictionary* message);
    void changeSettings(BaseDictionary* message);

    bool refreshDescription();
    bool deferredDownload(std::span<const int64_t> identifiers);

    void checkForUpdates();
    void refreshTileTableIfDue(BaseArray* requesters);
    void addWantedTiles(BaseDictionary* requester, std::vector<int64_t>& identifiers) const;
    // Each once, however often the service lists it
    std::set<uint16_t> timesWithin(BaseDictionary* window) const;
    std::set<uint8_t> levelsWithin(BaseDictionary* window, uint8_t variableIndex) const;
    double serviceTime() const;

    const int32_t sourceId_;

    // Guarded by the thread's lock.
    const Retained<BaseArray> messages_ = makeRetained<BaseArray>();
    bool isIdle_ = false;

    // For the own thread alone.
    GridTileCache cache_;
    std::optional<GridDefinition> definition_;
    Retained<BaseDictionary> levels_;  ///< there whenever the definition is
    double describedAt_ = 0;           ///< when both were fetched, by our clock
    /// For each requester "global" settings, and those of each "category".
    const Retained<BaseDictionary> requesters_ = makeRetained<BaseDictionary>();
    Retained<BaseString> markedSettings_;  ///< those that the tiles were last marked for, if these still stand
    double markedAt_ = 0;
    std::optional<double> clockOffset_;  ///< seconds that our clock is ahead of the service's, once that is known
    RetryPause retryPause_;
};

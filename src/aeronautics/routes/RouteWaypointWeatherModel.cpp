/*
 * Answers what wind and temperature to expect at an altitude, from the nearest entries below and
 * above it. Loading sorts both lists by altitude, and the binary search behind each query depends
 * on that order. A wind penalty, where set, replaces the list of winds altogether. Saving writes
 * the same keys and units that loading reads.
 */
#include "aeronautics/routes/RouteWaypointWeatherModel.h"

#include <algorithm>

#include "core/values/unitKind.h"

namespace {

template <class Entry>
using Entries = std::vector<Retained<Entry>>;

// Sorting and searching must go by the same key, so both use this.
constexpr auto altitudeOf = [](const auto& entry) { return entry->getAltitude(); };

/// The highest entry that isn't above the altitude and the lowest that is; null where there is none.
template <class Entry>
std::pair<Entry*, Entry*> entriesAround(const Entries<Entry>& entries, double altitude) {
    // Finds the first entry strictly above. With entries at 1000, 2000 and 3000, an altitude of
    // 2000 gives 2000 and 3000, 500 gives null and 1000, and 3500 gives 3000 and null.
    const auto above = std::ranges::upper_bound(entries, altitude, {}, altitudeOf);
    return {above == entries.begin() ? nullptr : above[-1].get(), above == entries.end() ? nullptr : above->get()};
}

// Entries that fail to load are left out. The sort is stable, so entries at one altitude keep
// their stored order.
template <class Entry>
void load(Entries<Entry>& entries, BaseArray* stored) {
    for (auto* item : ItemsOf<BaseDictionary>(stored))
        if (auto entry = makeRetained<Entry>(); entry->loadFromDictionary(item)) entries.push_back(entry);
    std::ranges::stable_sort(entries, {}, altitudeOf);
}

template <class Entry>
BaseArray* stored(const Entries<Entry>& entries) {
    auto* items = make<BaseArray>();
    for (Entry* entry : entries) items->addObject(entry->saveToDictionary());
    return items;
}

// Takes the list by value: the caller's keeps its entries, while this one swaps each for a copy.
template <class Entry>
Entries<Entry> copied(Entries<Entry> entries) {
    for (auto& entry : entries) entry = static_cast<Entry*>(entry->copy(CopyValues));
    return entries;
}

}  // namespace

bool RouteWaypointWeatherModel::getQNH(double& qnh) const {
    if (std::isnan(qnh_)) return false;
    qnh = qnh_;
    return true;
}

double RouteWaypointWeatherModel::temperatureAtAltitude(double altitude) const {
    // Either neighbour may be null, and both are when there are no temperatures; the callee has to
    // handle that.
    const auto [lower, upper] = entriesAround(temperatures_, altitude);
    return TemperatureForAltitude::temperatureAtAltitude(lower, upper, altitude);
}

double RouteWaypointWeatherModel::windAtAltitude(double altitude, double& direction) const {
    if (!std::isnan(windPenalty_)) {
        direction = NAN;
        return windPenalty_;
    }
    direction = 0;
    // Calm air when nothing is known. It also guarantees that at least one neighbour below isn't
    // null.
    if (winds_.empty()) return 0;
    const auto [lower, upper] = entriesAround(winds_, altitude);
    // Beyond either end, the one neighbour stands in for both: above a top entry at 3000, that
    // entry is passed twice and its wind holds.
    const auto* wind = WindVectorForAltitude::interpolate(lower ? lower : upper, upper ? upper : lower, altitude);
    direction = wind->getOrientation();
    return wind->getSpeed();
}

bool RouteWaypointWeatherModel::isEqualTyped(BaseObject* other) {
    // The cast is unchecked, so the caller must have made sure of the type.
    const auto* model = static_cast<RouteWaypointWeatherModel*>(other);
    const auto areEqual = [](const auto& a, const auto& b) { return objectsAreEqual(a, b); };
    return qnh_ == model->qnh_ && std::ranges::equal(winds_, model->winds_, areEqual) &&
           std::ranges::equal(temperatures_, model->temperatures_, areEqual);
}

// Copies the entries whatever the mode, so that the two models share none. The new model also has
// a provider of its own.
BaseObject* RouteWaypointWeatherModel::copy(CopyMode) {
    auto* model = make<RouteWaypointWeatherModel>();
    model->qnh_ = qnh_;
    model->windPenalty_ = windPenalty_;
    model->winds_ = copied(winds_);
    model->temperatures_ = copied(temperatures_);
    model->onlineRetrievalTime_ = onlineRetrievalTime_;
    model->sourceMode_ = sourceMode_;
    return model;
}

bool RouteWaypointWeatherModel::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    load(winds_, dictionary->arrayForKey("wind_vectors_by_altitudes"_S));
    load(temperatures_, dictionary->arrayForKey("temperatures_by_altitudes"_S));
    qnh_ = dictionary->doubleForKey("QNH"_S, NAN, unitKind::Pressure);
    // The default of -1 isn't above 0, and so reads as values that no weather service supplied.
    onlineRetrievalTime_ = dictionary->doubleForKey("online_weather_retrieval_time"_S, -1, unitKind::Time);
    windPenalty_ = dictionary->doubleForKey("wind_penalty"_S, NAN, unitKind::Speed);
    sourceMode_ = dictionary->intForKey("source_mode"_S);
    return true;
}

BaseDictionary* RouteWaypointWeatherModel::_saveToDictionaryInternal() {
    BaseDictionary* dictionary = Dict("wind_vectors_by_altitudes"_S, stored(winds_), "temperatures_by_altitudes"_S,
                                      stored(temperatures_), "source_mode"_S, sourceMode_);
    dictionary->setDoubleForKey(qnh_, "QNH"_S, unitKind::Pressure);
    dictionary->setDoubleForKey(onlineRetrievalTime_, "online_weather_retrieval_time"_S, unitKind::Time);
    dictionary->setDoubleForKey(windPenalty_, "wind_penalty"_S, unitKind::Speed);
    return dictionary;
}

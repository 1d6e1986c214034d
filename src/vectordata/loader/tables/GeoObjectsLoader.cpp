/*
 * Gives point elements a declutter priority computed from their message. pointElementCreated
 * offers each element to three classes in turn; the one whose name matches parses the feature, and
 * an element of another class keeps the priority it has.
 */
#include "vectordata/loader/tables/GeoObjectsLoader.h"

#include <algorithm>
#include <cmath>

#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Geo.h"
#include "vectorengine/data/VectorEngineElementData.h"

namespace {

// What has no priority of its own, as waypoints, is above it.
constexpr int32_t highestPriority = VectorEngineElementData::defaultDeclutterPriority - 1;

int32_t priorityOf(const Geo::Locality& place) {
    // A village of 10,000 people gets 110,000, one of 10,001 counts as a town and gets 1,010,001.
    const bool isTown = place.type == Geo::LocalityType::town || place.population > 10'000;
    const int64_t rank = place.type == Geo::LocalityType::city ? GeoObjectsLoader::cityPriority
                         : isTown                              ? 1'000'000
                                                               : 100'000;
    // Added in 64 bits, so a large population can't overflow before the cap.
    return static_cast<int32_t>(std::min<int64_t>(rank + place.population, highestPriority));
}

int32_t priorityOf(const Geo::Peak& peak) {
    constexpr float seaLevel = 500'000;
    // A height of 4,000 gives 504,000 and one of -400 gives 499,600; values of 500,000 or more
    // either way count as sea level.
    return static_cast<int32_t>(std::abs(peak.altitude) < seaLevel ? seaLevel + peak.altitude : seaLevel);
}

int32_t priorityOf(const Geo::Landmark& landmark) {
    if (landmark.type == Geo::LandmarkType::Unknown) return 10'000;
    // Depends on the order of the enum: types declared from seven_wonders on get the top rank.
    return landmark.type < Geo::LandmarkType::seven_wonders ? 200'000 : highestPriority;
}

template <class Message>
void rankIfOfClass(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className) {
    if (className->view() == static_cast<const char*>(Message::className))
        element->declutterPriority = priorityOf(*parseProtobufMessage<Message>(feature));
}

}  // namespace

void GeoObjectsLoader::pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature,
                                           BaseString* className) {
    rankIfOfClass<Geo::Locality>(element, feature, className);
    rankIfOfClass<Geo::Peak>(element, feature, className);
    rankIfOfClass<Geo::Landmark>(element, feature, className);
}

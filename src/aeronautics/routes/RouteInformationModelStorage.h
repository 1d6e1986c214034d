#pragma once

#include "core/formats/BaseSerializableModuleAbstract.h"

class RouteWaypointWeatherModel;

/// Groups of information that travel in the route's file with a waypoint, or with the route itself. Only the weather is
/// understood here; all others are written back as they were read.
///
/// Used under the lock of its route.
class RouteInformationModelStorage : public Object<"RouteInformationModelStorage", BaseSerializableModuleAbstract> {
public:
    /// Where there is none: null, or a new one with the standard QNH.
    RouteWaypointWeatherModel* getWeatherModel(bool create);

    // These copy the models: a later change on one side doesn't reach the other.
    BaseDictionary* copyOfModels();
    void setModels(BaseDictionary* models);

protected:
    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

private:
    /// By the group's name: a model, or the dictionary that it was read as.
    Retained<BaseDictionary> models_ = makeRetained<BaseDictionary>();
};

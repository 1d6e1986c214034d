#pragma once

#include "core/objects/Retained.h"

/// Where a weather model takes its winds and temperatures from. Belongs to the model.
class WeatherProvider final : public Object<"WeatherProvider"> {
public:
    explicit WeatherProvider(BaseObject* source) : source(source) {}

    const Retained<BaseObject> source;  ///< null for values that come with the route
    bool providesWinds = true, providesTemperatures = true;
};

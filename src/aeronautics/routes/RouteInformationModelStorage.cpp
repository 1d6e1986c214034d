/*
 * Holds groups of waypoint information by name in one dictionary and turns the weather group into
 * a model only when somebody asks for it. Loading adds the stored groups as they come. The first
 * request for the weather then puts a model in place of its dictionary, and saving turns models
 * back into dictionaries beside the groups that never were models.
 */
#include "aeronautics/routes/RouteInformationModelStorage.h"

#include "aeronautics/routes/RouteWaypointWeatherModel.h"

namespace {

constexpr BaseString* modelsKey = "route_waypoint_additional_information"_S;
constexpr BaseString* weatherGroup = "route_waypoint_weather_group"_S;

BaseDictionary* deepCopy(BaseDictionary* models) { return static_cast<BaseDictionary*>(models->copy(CopyValues)); }

}  // namespace

RouteWaypointWeatherModel* RouteInformationModelStorage::getWeatherModel(bool create) {
    BaseObject* known = models_->objectForKey(weatherGroup);
    if (auto* model = cast<RouteWaypointWeatherModel>(known)) return model;
    BaseDictionary* stored = castToBaseDictionary(known);
    if (!stored && !create) return nullptr;
    auto* model = make<RouteWaypointWeatherModel>(true);
    if (stored) model->loadFromDictionary(stored);
    // Goes back under the same key, so that later calls find this model and saving writes the
    // changes made to it.
    models_->setObjectForKey(model, weatherGroup);
    return model;
}

BaseDictionary* RouteInformationModelStorage::copyOfModels() { return deepCopy(models_); }

void RouteInformationModelStorage::setModels(BaseDictionary* models) {
    models_ = models ? deepCopy(models) : make<BaseDictionary>();
}

bool RouteInformationModelStorage::_loadFromDictionaryInternal(BaseDictionary* dictionary) {
    models_->addEntriesFromDictionary(dictionary->dictionaryForKey(modelsKey));
    return true;
}

BaseDictionary* RouteInformationModelStorage::_saveToDictionaryInternal() {
    auto* groups = make<BaseDictionary>();
    for (const auto& [name, value] : *models_) {
        auto* model = cast<BaseSerializableModuleAbstract>(value);
        groups->setObjectForKey(model ? model->saveToDictionary() : castToBaseDictionary(value), name);
    }
    return Dict(modelsKey, groups);
}

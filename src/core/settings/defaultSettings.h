#pragma once

#include <initializer_list>
#include <variant>

#include "core/containers/BaseDictionary.h"
#include "core/values/unitKind.h"

struct DefaultSetting {
    BaseString* keyPath;
    std::variant<bool, int64_t, double, BaseString*> value;
    unitKind::Kind kind = unitKind::Scalar;  ///< of a double
};

/// What settings are when nobody has set them, by whole key path.
BaseDictionary* defaultSettings();

/// Adds the settings of a room to them: a static object beside their names.
struct DefaultSettings {
    DefaultSettings(std::initializer_list<DefaultSetting> settings);
};

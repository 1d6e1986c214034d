#pragma once

#include <initializer_list>
#include <limits>
#include <variant>

#include "core/containers/BaseDictionary.h"
#include "core/values/unitKind.h"

struct DefaultSetting {
    BaseString* keyPath;
    std::variant<bool, int64_t, double, BaseString*> value;
    unitKind::Kind kind = unitKind::Scalar;  ///< of a double
    double unit = 0;                         ///< base units to 1, for a number that a host may write as "5000_ft" too
    double lowest = -std::numeric_limits<double>::infinity();
};

/// What settings are when nobody has set them, by whole key path.
BaseDictionary* defaultSettings();

/// The value as the setting's readers look for it, which its default tells: a number in quotation marks becomes that
/// number. Null, with a line in the log, for what is no number or too low. A number in place of a text stays as it is:
/// the log tells that it counts as nothing.
BaseObject* asReadersExpect(BaseString* keyPath, BaseObject* value);

/// Adds the settings of a room to them: a static object beside their names.
struct DefaultSettings {
    DefaultSettings(std::initializer_list<DefaultSetting> settings);
};

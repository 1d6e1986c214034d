#pragma once

#include "core/containers/BaseDictionary.h"

/// Tells an observer how a setting changed.
class ConfigurationMessage final : public Object<"ConfigurationMessage"> {
public:
    ConfigurationMessage(BaseString* key, BaseObject* value, KeyValueSetResult changeType)
        : keyPath(key), value(value), changeType(changeType) {}

    const Retained<BaseString> keyPath;  ///< without its group
    const Retained<BaseObject> value;    ///< the new one; null when the setting was removed
    const KeyValueSetResult changeType;  ///< `Added`, `Removed` or `Replaced`
};

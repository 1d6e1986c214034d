#pragma once

#include "core/containers/BaseDictionary.h"

/// Who the running application and its device are, as web services, settings and remote clients want to know it.
class BaseDeviceIdentifier final : public Object<"BaseDeviceIdentifier"> {
public:
    static BaseDeviceIdentifier* sharedInstance();

    // "Unknown" where nobody has told.
    BaseString* getAppId() { return identity->stringForKey("app_id"_S, "Unknown"_S); }
    BaseString* getAppUniqueId() { return identity->stringForKey("app_uniqueId"_S, "Unknown"_S); }
    BaseString* getAppVersion() { return identity->stringForKey("app_version"_S, "Unknown"_S); }
    /// A copy of everything known.
    BaseDictionary* getDeviceFullIdentity() { return static_cast<BaseDictionary*>(identity->copy(CopyValues)); }

    const Retained<BaseTypedDictionary<BaseString>> identity = makeRetained<BaseTypedDictionary<BaseString>>();
};

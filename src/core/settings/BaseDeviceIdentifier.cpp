#include "core/settings/BaseDeviceIdentifier.h"

#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"

BaseDeviceIdentifier* BaseDeviceIdentifier::sharedInstance() { return ::sharedInstance<BaseDeviceIdentifier>(); }

static const RemoteClass<BaseDeviceIdentifier> remote{
    {"static BaseDictionary*getDeviceFullIdentity();",
     [] { return BaseDeviceIdentifier::sharedInstance()->getDeviceFullIdentity(); }},
};

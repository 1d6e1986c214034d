#include "core/settings/BaseDeviceIdentifier.h"

#include "core/objects/SharedInstanceHolder.h"

BaseDeviceIdentifier* BaseDeviceIdentifier::sharedInstance() { return ::sharedInstance<BaseDeviceIdentifier>(); }

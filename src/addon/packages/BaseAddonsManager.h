#pragma once

#include "core/containers/BaseDictionary.h"

/// Turns the catalogue's resources into downloads. The host hears of a finished one from the download queue, puts the
/// file in its place and records it in its package.
class BaseAddonsManager final : public Object<"BaseAddonsManager"> {
public:
    static BaseAddonsManager* sharedManager();

    /// The file is named after the resource's key, and must have the resource's hash.
    void downloadResource(BaseDictionary* resource, BaseString* addonName, bool doNotSaveQueue);
};

#pragma once

#include "core/containers/BaseDictionary.h"

class BaseDate;

/// The client of the catalogue of content packages, which it calls bundles: their sets, descriptions and files.
///
/// Any thread may ask, and is blocked for up to a minute by each request. What fails gives an empty result.
class BaseStoreCatalog final : public Object<"BaseStoreCatalog"> {
public:
    static BaseStoreCatalog* sharedCatalog();
    /// Reads the catalogue's address from the settings, once.
    BaseStoreCatalog();

    // Never null
    BaseArray* getSets(BaseArray* applicationIds);
    BaseArray* getBundlesForSet(BaseString* setKey);
    /// The files that are current on that day; without one, the latest.
    BaseArray* getFilesForBundle(BaseString* key, BaseDate* date = nullptr);

    // Null on failure
    BaseArray* filesOfBundle(BaseString* key, BaseDate* date = nullptr);
    BaseArray* getBundlesForCountry(BaseString* countryCode);
    BaseDictionary* getBundleForKey(BaseString* key);
    BaseArray* getBundlesForKeys(BaseArray* keys);

    /// The JSON that a URL gives. Where an object in it has an "info" that is the text of another, it gets that one's
    /// members instead.
    static BaseObject* contentFromQuery(BaseString* query);

private:
    const Retained<BaseString> catalogURL_;
};

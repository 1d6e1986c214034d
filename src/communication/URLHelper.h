#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"

class BaseBuffer;
class BaseString;
class BaseURL;

/// The addresses of the services that the map talks to. Each is a setting, so that an installation can name its own.
class URLHelper final : public Object<"URLHelper"> {
public:
    /// Making it gives the settings their defaults.
    static URLHelper* sharedInstance();
    URLHelper();

    BaseString* getCatalogURL();
    BaseString* getCloudServicesURL();
    BaseString* getMainServicesURL();
    BaseString* getNotamURL();
    BaseString* getTileServerURL();
    /// False while the address is the built-in one, which reaches nobody.
    bool hasTileServer();
    BaseString* getWeatherServicesURL();
    BaseString* getZorvetURL();
};

/// What a URL of the schemes "http", "https" and "file" leads to, or null. The URL's own time-out holds.
BaseBuffer* contentsOfURL(BaseURL* url);
BaseBuffer* contentsOfURLString(BaseString* text);

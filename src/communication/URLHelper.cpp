#include "communication/URLHelper.h"

#include "communication/BaseCurlHttpRequest.h"
#include "core/io/BaseFile.h"
#include "core/io/BaseURL.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/characters.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

// Names below ".invalid" reach nobody: an installation sets the servers that it has.
struct Service {
    BaseString* setting;
    BaseString* address;
};
constexpr BaseString* noTileServer = "http://tiles.vendramix.invalid/"_S;
constexpr Service services[] = {
    {"VoskelServicesMainURL"_S, "https://services.vendramix.invalid"_S},
    {"VoskelServicesGeoQueryURL"_S, "http://services.vendramix.invalid"_S},
    {"VoskelServicesCloudURL"_S, "https://cloud.vendramix.invalid/WS"_S},
    {"VoskelServicesWeatherURL"_S, "https://services.vendramix.invalid/weather"_S},
    {"VoskelServicesIntrudersURL"_S, "https://services.vendramix.invalid/get_intruders_server"_S},
    {"VoskelTileServerURL"_S, noTileServer},
    {"PrivateNotamServiceURL"_S, "http://drones.vendramix.invalid/api"_S},
    {"VoskelZorvetURL"_S, "https://weather.vendramix.invalid/zorvet"_S},
    {"VoskelCatalogURL"_S, "https://catalog.vendramix.invalid/catalog"_S},
    {"VoskelNotamURL"_S, "https://notams.vendramix.invalid/get_files"_S},
};

/// Of "file:///folder/name" and of "file:///C:/folder/name".
BaseString* localPath(BaseURL* url) {
    BaseString* path = url->getPath();
    const std::string_view text = path->view();
    const bool hasDrive = text.size() > 2 && text[0] == '/' && characters::isLetter(text[1]) && text[2] == ':';
    return hasDrive ? str(text.substr(1)) : path;
}

BaseString* setting(BaseString* key) { return ConfigurationManager::sharedInstance()->getStringValue(key); }

}  // namespace

URLHelper* URLHelper::sharedInstance() { return ::sharedInstance<URLHelper>(); }

URLHelper::URLHelper() {
    for (const Service& service : services) ConfigurationManager::setDefaultValue(service.setting, service.address);
}

BaseString* URLHelper::getCatalogURL() { return setting("VoskelCatalogURL"_S); }
BaseString* URLHelper::getCloudServicesURL() { return setting("VoskelServicesCloudURL"_S); }
BaseString* URLHelper::getMainServicesURL() { return setting("VoskelServicesMainURL"_S); }
BaseString* URLHelper::getNotamURL() { return setting("VoskelNotamURL"_S); }
BaseString* URLHelper::getTileServerURL() { return setting("VoskelTileServerURL"_S); }
BaseString* URLHelper::getWeatherServicesURL() { return setting("VoskelServicesWeatherURL"_S); }
BaseString* URLHelper::getZorvetURL() { return setting("VoskelZorvetURL"_S); }

bool URLHelper::hasTileServer() {
    BaseString* address = getTileServerURL();
    return BaseString::getLength(address) > 0 && !address->isEqual(noTileServer);
}

BaseBuffer* contentsOfURL(BaseURL* url) {
    if (!url) return nullptr;
    BaseAutoreleaseInstance pool;
    const std::string_view scheme = orEmpty(url->getScheme())->view();
    if (scheme == "http" || scheme == "https") {
        auto* request = make<BaseCurlHttpRequest>();
        request->setTimeout(url->timeout);
        return pool.keep(request->sendGetRequest(url->absoluteString()));
    }
    return scheme == "file" ? pool.keep(BaseFile::contentsAtPath(localPath(url))) : nullptr;
}

BaseBuffer* contentsOfURLString(BaseString* text) { return contentsOfURL(BaseURL::urlWithString(text)); }

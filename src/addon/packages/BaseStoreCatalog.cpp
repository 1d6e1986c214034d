#include "addon/packages/BaseStoreCatalog.h"

#include "addon/services/serviceRequests.h"
#include "communication/URLHelper.h"
#include "communication/answerText.h"
#include "core/formats/JSONParser.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/BaseDeviceIdentifier.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"

namespace {

const RemoteClass<BaseStoreCatalog> remote{
    {"static BaseStoreCatalog* sharedCatalog()", &BaseStoreCatalog::sharedCatalog, describe::ByReference},
    {"BaseArray* getSets(BaseArray* someApplicationIDs)", &BaseStoreCatalog::getSets},
    {"BaseArray* getBundlesForSet(BaseString*aSetKey)", &BaseStoreCatalog::getBundlesForSet},
    {"BaseArray* getBundlesForCountry(BaseString*aCountryCode)", &BaseStoreCatalog::getBundlesForCountry},
};

BaseString* inURL(BaseString* text) { return orEmpty(text)->stringByEncodingURL(); }

BaseString* language() {
    return inURL(orEmpty(ConfigurationManager::sharedInstance()->getStringValue("user_language"_S))->lowercaseString());
}

BaseArray* listFromQuery(BaseString* query) { return castToBaseArray(BaseStoreCatalog::contentFromQuery(query)); }
BaseArray* orNewArray(BaseArray* array) { return array ? array : make<BaseArray>(); }

void expandInfo(BaseDictionary* element) {
    auto* info = castToBaseDictionary(JSONParser::parseJSON(element->objectForKey<BaseString>("info"_S), false));
    if (!info) return;
    element->removeObjectForKey("info"_S);
    element->addEntriesFromDictionary(info);
}

}  // namespace

BaseStoreCatalog* BaseStoreCatalog::sharedCatalog() { return sharedInstance<BaseStoreCatalog>(); }

BaseStoreCatalog::BaseStoreCatalog() : catalogURL_(orEmpty(URLHelper::sharedInstance()->getCatalogURL())) {}

BaseArray* BaseStoreCatalog::getSets(BaseArray* applicationIds) {
    auto* sets = make<BaseArray>();
    for (BaseString* id : ItemsOf<BaseString>(applicationIds))
        sets->addObjectsFromArray(listFromQuery(formatted("%S/getSets/%S", catalogURL_.get(), inURL(id))));
    return sets;
}

BaseArray* BaseStoreCatalog::getBundlesForSet(BaseString* setKey) {
    return orNewArray(listFromQuery(formatted("%S/getSetContent/%S", catalogURL_.get(), inURL(setKey))));
}

BaseArray* BaseStoreCatalog::getFilesForBundle(BaseString* key, BaseDate* date) {
    return orNewArray(filesOfBundle(key, date));
}

BaseArray* BaseStoreCatalog::filesOfBundle(BaseString* key, BaseDate* date) {
    if (!date) date = BaseDate::distantFuture();
    return listFromQuery(formatted("%S/getFilesForBundle/%S/%i-%02i-%02i", catalogURL_.get(), inURL(key),
                                   date->getYear(), date->getMonth(), date->getDay()));
}

BaseArray* BaseStoreCatalog::getBundlesForCountry(BaseString* countryCode) {
    auto* device = BaseDeviceIdentifier::sharedInstance();
    return listFromQuery(formatted("%S/%S/getBundlesForCountry/%S?version=%S&app=%S&packages=0", catalogURL_.get(),
                                   language(), inURL(countryCode), inURL(device->getAppVersion()),
                                   inURL(device->getAppId())));
}

BaseDictionary* BaseStoreCatalog::getBundleForKey(BaseString* key) {
    return castToBaseDictionary(
        contentFromQuery(formatted("%S/%S/getBundleForKey/%S", catalogURL_.get(), language(), inURL(key))));
}

BaseArray* BaseStoreCatalog::getBundlesForKeys(BaseArray* keys) {
    auto* encoded = make<BaseArray>();
    for (BaseString* key : ItemsOf<BaseString>(keys)) encoded->addObject(inURL(key));
    BaseBuffer* answer =
        serviceRequests::post(formatted("%S%P%P", catalogURL_.get(), language(), "getBundlesForKeys"),
                              formatted("keys=%S", BaseString::componentsJoinedByString(encoded, ","_S)),
                              "application/x-www-form-urlencoded; charset=utf-8"_S);
    BaseArray* bundles = castToBaseArray(JSONParser::parseJSON(answerText(answer), false));
    if (isLogged(LogLevel::Debug))
        logDebug("Requested BundlesForKeys : %@. Got : %S", keys, toString(bundles, describe::JSON));
    return bundles;
}

BaseObject* BaseStoreCatalog::contentFromQuery(BaseString* query) {
    BaseBuffer* answer = serviceRequests::get(query);
    if (!answer) {
        logWarning("BaseStoreCatalog::contentFromQuery server communication failed. Query is %S", query);
        return nullptr;
    }
    BaseObject* content = JSONParser::parseJSON(answerText(answer), false);
    if (!content)
        logWarning("BaseStoreCatalog::contentFromQuery result parsing failed. Query is %S, Content is %S", query,
                   answer->view());
    BaseArray* elements = castToBaseArray(content);
    for (auto* element : ItemsOf<BaseDictionary>(elements ? elements : Array(content))) expandInfo(element);
    return content;
}

/*
 * Checks that a resource has a path and a hash, derives a file name and a record for display from
 * it, and hands them to the shared download queue; remote calls of `downloadResource` are passed
 * to the main thread, where the queue is used.
 */
#include "addon/packages/BaseAddonsManager.h"

#include "communication/BaseCurlDownloadQueue.h"
#include "core/io/BaseURL.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/onMainThread.h"

namespace {

const RemoteClass<BaseAddonsManager> remote{
    {"static BaseAddonsManager* sharedManager()", &BaseAddonsManager::sharedManager, describe::ByReference},
    {"void downloadResource(BaseDictionary* aResource, BaseString* addonName, bool doNotSaveQueue)",
     rpc::onMainThread(&BaseAddonsManager::downloadResource)},
};

/// What the queue shows of a download, and hands back with the file.
BaseDictionary* informationAbout(BaseDictionary* resource, BaseString* addonName) {
    BaseString* name = resource->stringForKey("name"_S);
    if (!name) return make<BaseDictionary>();
    name = name->stringByDecodingURL();
    // A resource "Charts" of the package "Alps" is shown as "Alps: Charts", while "Alps Charts"
    // stays as it is.
    if (addonName && !BaseString::containsString(name, addonName)) name = formatted("%S: %S", addonName, name);
    auto* information = BaseDictionary::dictionaryWithKeysOfDictionary(resource, {"key"_S, "hash"_S, "timestamp"_S});
    information->setObjectForKey(name, "name"_S);
    return information;
}

}  // namespace

BaseAddonsManager* BaseAddonsManager::sharedManager() { return sharedInstance<BaseAddonsManager>(); }

void BaseAddonsManager::downloadResource(BaseDictionary* resource, BaseString* addonName, bool doNotSaveQueue) {
    BaseAutoreleaseInstance pool;
    resource = orEmpty(resource);
    BaseString *url = resource->stringForKey("path"_S), *hash = resource->stringForKey("hash"_S);
    // A null resource has become an empty dictionary by now, so it also ends here, with a warning.
    if (!url || !hash)
        return logWarning("Missing information for resource download %S", toString(resource, describe::JSON));
    // Taken from the path alone, so that a query doesn't get into the file name: the key "a.b"
    // with "x.zip?v=2" gives "a.b.zip".
    BaseString* extension = BaseURL::urlWithString(url)->getPath()->pathExtension();
    BaseCurlDownloadQueue::sharedDownloadQueue()->addDownloadRequest(
        url, formatted("%S.%S", resource->stringForKey("key"_S), extension), hash,
        informationAbout(resource, addonName), doNotSaveQueue);
}

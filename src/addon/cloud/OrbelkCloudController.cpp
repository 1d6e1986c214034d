#include "addon/cloud/OrbelkCloudController.h"

#include "addon/cloud/OrbelkCloudDataPackageUpdater.h"
#include "addon/services/OrbelkServicesController.h"
#include "addon/services/serviceRequests.h"
#include "communication/URLHelper.h"
#include "core/formats/BaseMD5.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/BaseDeviceIdentifier.h"
#include "core/settings/ConfigurationManager.h"

using enum CloudSessionState;

namespace {

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }
BaseDictionary* storedGroups(BaseString* key) { return orEmpty(castToBaseDictionary(settings()->getValue(key))); }
BaseString* storedUserId() { return stringValueOfObject(settings()->getValue("userid"_S)); }

void storeOrRemove(BaseString* key, BaseObject* value) {
    if (value)
        settings()->setValue(key, value);
    else
        settings()->removeValue(key);
}

/// A member that the reply sets to null is as good as missing.
BaseObject* memberOf(BaseDictionary* reply, BaseString* key) {
    BaseObject* value = reply->objectForKey(key);
    return castToBaseNull(value) ? nullptr : value;
}

}  // namespace

OrbelkCloudController* OrbelkCloudController::sharedInstance() { return ::sharedInstance<OrbelkCloudController>(); }

OrbelkCloudController::OrbelkCloudController(CloudFoldersManager* folders)
    : folders(folders), cloudEnabled_(settings()->getBoolValue("cloudEnabled"_S)) {
    recallUser();
}

// The session

bool OrbelkCloudController::getCloudSession() {
    if (isSessionOpen()) return true;
    BaseAutoreleaseInstance pool;
    const Lock lock = scopedLock();
    if (isSessionOpen()) return true;  // another thread has opened it meanwhile
    BaseDictionary* request = sessionRequest();
    forgetUserBefore();
    state_ = request ? Requested : NoCredentials;
    if (!request) return false;

    BaseDictionary* reply = postCloudJSON("getCloudSession"_S, request);
    if (serviceRequests::hasResult(reply, "ok"_S)) {
        beginSession(reply);
    } else if (reply) {
        logWarning("The cloud session was refused: %S", reply->stringForKey("error"_S));
        clearSession();
        state_ = Refused;
    } else {
        recallUser();
        if (cloudEnabled_) prepareGroups(false);
        state_ = Unreachable;
    }
    return isSessionOpen();
}

BaseDictionary* OrbelkCloudController::sessionRequest() {
    if (BaseString* token = OrbelkServicesController::sharedInstance()->getToken()) return Dict("token"_S, token);
    if (BaseString* name = settings()->getStringValue("OSD_Username_key"_S)) loginName_ = name;
    if (BaseString* password = settings()->getStringValue("OSD_Password_key"_S)) password_ = password;
    if (BaseString::getLength(loginName_) == 0 || BaseString::getLength(password_) == 0) return nullptr;
    return Dict("login"_S, loginName_, "password"_S, BaseMD5::md5HexOfString(password_));
}

BaseArray* OrbelkCloudController::userNames() {
    BaseArray* names = OrbelkServicesController::sharedInstance()->getAccountNames();
    return names->count() > 0 ? names : Array(loginName_);
}

/// The id and the groups that the settings keep are those of one user, and so are the files that they lead to.
void OrbelkCloudController::forgetUserBefore() {
    BaseArray *names = userNames(), *namesBefore = castToBaseArray(settings()->getValue("cloudUserNames"_S));
    if (names->count() == 0) return;
    for (BaseObject* name : *names)
        if (orEmpty(namesBefore)->containsObject(name)) return;
    for (BaseString* key : {"cloudUserNames"_S, "userid"_S, "kUserGroupsProd"_S, "kUserGroupsTest"_S})
        settings()->removeValue(key);
    recallUser();
    if (cloudEnabled_) prepareGroups(false);
}

void OrbelkCloudController::recallUser() {
    userId_ = storedUserId();
    productionGroups_ = storedGroups("kUserGroupsProd"_S);
    testGroups_ = storedGroups("kUserGroupsTest"_S);
}

void OrbelkCloudController::beginSession(BaseDictionary* reply) {
    sessionId_ = reply->stringForKey("sessionid"_S);
    parseGroups(reply->arrayForKey("groups"_S));
    storeOrRemove("userid"_S, memberOf(reply, "userid"_S));
    settings()->setValue("cloudUserNames"_S, userNames());
    userId_ = storedUserId();
    setCloudEnabled(cloudEnabled_, true);
    cloudProfiles_ = boolValueOfObject(memberOf(reply, "cloud_profiles"_S));
    state_ = Open;  // whatever was refused meanwhile, the session is new
}

void OrbelkCloudController::closeSession() {
    const Lock lock = scopedLock();
    clearSession();
    cloudProfiles_ = false;
    state_ = NotTried;
}

void OrbelkCloudController::clearSession() {
    sessionId_ = loginName_ = password_ = userId_ = nullptr;
    productionGroups_ = testGroups_ = sharedEmptyDictionary();
}

// Groups

void OrbelkCloudController::parseGroups(BaseArray* groups) {
    productionGroups_ = make<BaseDictionary>();
    testGroups_ = make<BaseDictionary>();
    for (auto* group : ItemsOf<BaseDictionary>(groups)) {
        BaseString* name = group->stringForKey("name"_S);
        if (!name) continue;
        BaseObject* id = memberOf(group, "id"_S);
        productionGroups_->setObjectForKey(id, name);
        if (memberOf(group, "test_dp_id"_S)) testGroups_->setObjectForKey(id, formatted("%S - TEST", name));
    }
    saveGroups();
}

void OrbelkCloudController::saveGroups() {
    settings()->setValue("kUserGroupsProd"_S, productionGroups_);
    settings()->setValue("kUserGroupsTest"_S, testGroups_);
}

void OrbelkCloudController::setCloudEnabled(bool enabled, bool save) {
    BaseAutoreleaseInstance pool;
    const Lock lock = scopedLock();
    cloudEnabled_ = enabled;
    if (save) settings()->setValue("cloudEnabled"_S, enabled);
    if (enabled) {
        prepareGroups(save);
        updateAllGroups(false, false, true);
    } else {
        setDeviceOutOfSync(nullptr, true);
        folders->setManagerId(nullptr);
        setCurrentCloudGroup(nullptr, save);
    }
}

void OrbelkCloudController::prepareGroups(bool save) {
    folders->setManagerId(userId_);
    for (BaseDictionary* groups : {productionGroups_.get(), testGroups_.get()})
        for (BaseString* name : *groups->allKeysAsStrings()) folders->addGroup(name, false);

    BaseString* chosen = settings()->getStringValue("currentCloudGroup"_S);
    const bool hasChosen = chosen && (productionGroups_->containsKey(chosen) || testGroups_->containsKey(chosen));
    const bool hasOneGroup = productionGroups_->count() == 1 && testGroups_->count() == 0;
    BaseString* only = hasOneGroup ? productionGroups_->allKeysAsStrings()->lastObject() : nullptr;
    folders->setCurrentGroup(hasChosen ? chosen : only, false);
    if (save && !chosen) storeOrRemove("currentCloudGroup"_S, only);
    folders->notifyFoldersChanged();
}

void OrbelkCloudController::setCurrentCloudGroup(BaseString* group, bool save) {
    const Lock lock = scopedLock();
    folders->setCurrentGroup(group, true);
    if (save) storeOrRemove("currentCloudGroup"_S, group);
}

// Packages

BaseTypedDictionary<OrbelkCloudDataPackageUpdater>* OrbelkCloudController::updateAllGroups(bool includeTest,
                                                                                           bool requireLocalItems,
                                                                                           bool report) {
    const Lock lock = scopedLock();
    auto* updaters = make<BaseTypedDictionary<OrbelkCloudDataPackageUpdater>>();
    const auto addUpdaters = [&](BaseDictionary* groups, bool production) {
        for (BaseString* name : *groups->allKeysAsStrings())
            updaters->setObjectForKey(updaterForGroup(name, production, requireLocalItems, report), name);
    };
    addUpdaters(productionGroups_, true);
    if (includeTest) addUpdaters(testGroups_, false);
    return updaters;
}

OrbelkCloudDataPackageUpdater* OrbelkCloudController::updaterForGroup(BaseString* group, bool production,
                                                                      bool requireLocalItems, bool report) {
    OrbelkCloudDataPackage* package = getGroupDataPackage(group, production);
    if (!package->hasData()) return nullptr;
    auto* updater = make<OrbelkCloudDataPackageUpdater>(package);
    if (!isOfUser(package)) return nullptr;  // it was compared with the files of the next
    const bool hasChanges = updater->pendingChangesCount() > 0;
    if (hasChanges)
        setDeviceOutOfSync(group, production);
    else if (report)
        setMemberDataPackage(package);
    return (hasChanges && !requireLocalItems) || updater->hasLocalItems() ? updater : nullptr;
}

OrbelkCloudDataPackage* OrbelkCloudController::getGroupDataPackage(BaseString* group, bool production) {
    Lock lock = scopedLock();
    const Retained<BaseString> account = userId_;
    BaseDictionary* request = requestForGroup(group, production);
    lock.unlock();
    request->setObjectForKey(production ? "production"_S : "test"_S, "data_package"_S);
    BaseDictionary* reply = request->containsKey("group_id"_S) ? call("getGroupDataPackage"_S, request) : nullptr;
    return make<OrbelkCloudDataPackage>(orEmpty(reply)->objectForKey<BaseDictionary>("data_package"_S), group,
                                        production, account);
}

bool OrbelkCloudController::isOfUser(OrbelkCloudDataPackage* package) {
    const Lock lock = scopedLock();
    return objectsAreEqual(package->getAccount(), userId_);
}

bool OrbelkCloudController::setMemberDataPackage(OrbelkCloudDataPackage* package) {
    Lock lock = scopedLock();
    if (!package->isProduction() || !isOfUser(package)) return false;
    BaseDictionary* request = requestForGroup(package->getGroup(), true);
    lock.unlock();
    request->setObjectForKey(package->getId(), "package_id"_S);
    return request->containsKey("group_id"_S) && call("setMemberDataPackage"_S, request);
}

bool OrbelkCloudController::setDeviceOutOfSync(BaseString* group, bool enabled) {
    return enabled && call("setDeviceOutOfSync"_S, requestForGroup(group, true));
}

// Requests

BaseDictionary* OrbelkCloudController::requestForGroup(BaseString* group, bool production) {
    const Lock lock = scopedLock();
    return Dict("group_id"_S, (production ? productionGroups_ : testGroups_)->objectForKey(group), "sessionid"_S,
                sessionId_, "device_id"_S, BaseDeviceIdentifier::sharedInstance()->getAppUniqueId());
}

BaseDictionary* OrbelkCloudController::call(BaseString* method, BaseDictionary* params) {
    BaseDictionary* reply = postCloudJSON(method, params);
    if (serviceRequests::hasResult(reply, "ok"_S)) return reply;
    if (!reply) return nullptr;
    logWarning("The cloud service refused %S: %S", method, reply->stringForKey("error"_S));
    CloudSessionState expired = Open;
    state_.compare_exchange_strong(expired, Refused);
    return nullptr;
}

BaseDictionary* OrbelkCloudController::postCloudJSON(BaseString* method, BaseDictionary* params) {
    BaseString* url = formatted("%S%P", URLHelper::sharedInstance()->getCloudServicesURL(), method);
    return serviceRequests::postJSON(url, params, describe::JSON | describe::SortKeys);
}

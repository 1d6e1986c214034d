/*
 * Opens the user's session with the cloud service, keeps that user's groups in memory and in the
 * settings, and reports to the service how the files here compare with each group's package. An
 * opened session flows from getCloudSession through beginSession and followSwitch into one
 * comparison per group, and questions asked in a session go through call, which can reopen an
 * expired one. Work that spans a request keeps the Session it started with and compares it, or its
 * user id, with the current one afterwards, because closeSession may have put in a new object
 * meanwhile. The lock covers settings and folders and is released before requests are sent.
 */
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

/// The setting with the names of the user whose "userid" and groups the settings keep.
constexpr BaseString* ownerOfGroups = "cloudUserNames"_S;

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }
BaseDictionary* storedGroups(BaseString* key) { return orEmpty(castToBaseDictionary(settings()->getValue(key))); }
BaseString* storedUserId() { return stringValueOfObject(settings()->getValue("userid"_S)); }

// Null removes the key, so that a reply without a "userid" doesn't leave the id of an earlier
// session in the settings.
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
    // Loaded without asking whose groups they are. That check is left to hideForeignGroups, which
    // runs before a session is opened.
    session()->useStoredGroups();
}

// The session

bool OrbelkCloudController::getCloudSession() {
    if (isSessionOpen()) return true;
    BaseAutoreleaseInstance pool;
    // Done before waiting and asking, so that another user's groups don't stay in use for as long
    // as the request takes.
    hideForeignGroups();
    Session* session = this->session();
    // The mutex belongs to the session, not to the controller: threads of one user wait for a
    // single request, while the next user has a new Session and doesn't wait for it.
    const std::lock_guard turn(session->opening);
    if (isSessionOpen()) return true;  // another thread has opened it meanwhile
    BaseDictionary* request = sessionRequest(session);
    // Set before the request goes out. As long as the state isn't Open, a refusal in call returns
    // null instead of opening yet another session.
    session->state = request ? Requested : NoCredentials;
    if (!request) return false;

    BaseDictionary* reply = postCloudJSON("getCloudSession"_S, request);
    // There are three outcomes. "ok" starts the session, any other answer clears its user and
    // groups, and no answer at all brings back the stored groups. A refusal clears only the
    // Session object; the settings keep what they have.
    if (serviceRequests::hasResult(reply, "ok"_S)) {
        beginSession(session, reply);
    } else if (reply) {
        logWarning("The cloud session was refused: %S", reply->stringForKey("error"_S));
        session->forgetUser();
        session->state = Refused;
    } else {
        recallGroups();
        session->state = Unreachable;
    }
    // Asks the current session, not the local one: if closeSession replaced it during the request,
    // the result is about its successor.
    return isSessionOpen();
}

BaseDictionary* OrbelkCloudController::sessionRequest(Session* session) {
    UserAccount* account = OrbelkServicesController::sharedInstance()->account();
    if (BaseDictionary* request = account->sessionRequest()) return request;
    // The host's settings overwrite what the session holds. Where a setting is missing, the name
    // or password from an earlier attempt still counts.
    if (BaseString* name = settings()->getStringValue("OSD_Username_key"_S)) session->loginName.set(name);
    if (BaseString* password = settings()->getStringValue("OSD_Password_key"_S)) session->password.set(password);
    BaseString* name = session->loginName.get();
    // While the account belongs to somebody, the host's name is used only if it means the same
    // user. With user A in the account and B in the settings the result is null, and the state
    // becomes NoCredentials.
    const bool isOfAnotherUser = !account->isFree() && !account->isNamed(name);
    return isOfAnotherUser ? nullptr : UserAccount::requestByName(name, session->password.get());
}

void OrbelkCloudController::beginSession(Session* session, BaseDictionary* reply) {
    Lock lock = scopedLock();
    // Checked under the lock that closeSession also takes, so the session can't be replaced
    // between this test and the writes below. A late answer leaves settings and folders untouched.
    if (session != this->session()) return logInfo("The cloud session comes too late: its user has gone");
    session->id.set(reply->stringForKey("sessionid"_S));
    session->takeGroups(reply->arrayForKey("groups"_S));
    storeOrRemove("userid"_S, memberOf(reply, "userid"_S));
    // Without a user name the owner is stored as an empty text, which areStoredGroupsOf matches
    // with nobody: a named user who comes later doesn't get these groups.
    settings()->setValue(ownerOfGroups, Array(orEmpty(userName())));
    // Read back from the settings, so that the id has the same text form here as in
    // useStoredGroups.
    session->userId.set(storedUserId());
    // followSwitch sends requests for the groups, and the lock must not be held that long.
    lock.unlock();
    followSwitch(true);
    session->hasProfiles = boolValueOfObject(memberOf(reply, "cloud_profiles"_S));
    session->state = Open;  // whatever was refused meanwhile, the session is new
}

// Threads that still work with the old object finish on it, and their later comparison with
// session() fails. The stored groups stay in the settings.
void OrbelkCloudController::closeSession() {
    const Lock lock = scopedLock();
    session_.set(make<Session>());
}

void OrbelkCloudController::renewSession() {
    BaseAutoreleaseInstance pool;
    closeSession();
    // Has an effect only after closeSession, since recallGroups leaves an open session alone.
    hideForeignGroups();
    // areStoredGroupsOf is true for a null user, so isEmpty is never called on null. Once the
    // foreign entries are gone, a login without an answer finds no owner, and recallGroups enters
    // the new user.
    if (BaseString* user = userName(); !areStoredGroupsOf(user) && !user->isEmpty())
        for (BaseString* key : {ownerOfGroups, "userid"_S, "kUserGroupsProd"_S, "kUserGroupsTest"_S})
            settings()->removeValue(key);
    getCloudSession();
}

// The groups of the last session

BaseString* OrbelkCloudController::userName() {
    UserAccount* account = OrbelkServicesController::sharedInstance()->account();
    if (!account->isFree()) return account->userName();
    BaseString* name = settings()->getStringValue("OSD_Username_key"_S);
    return BaseString::getLength(name) > 0 ? userNamed(name) : nullptr;
}

// An unknown user or a missing owner counts as a match, so groups are hidden only when both are
// known and differ.
bool OrbelkCloudController::areStoredGroupsOf(BaseString* user) {
    BaseArray* owner = castToBaseArray(settings()->getValue(ownerOfGroups));
    if (!user || !owner) return true;
    for (BaseString* name : ItemsOf<BaseString>(owner))
        if (!name->isEmpty() && name->lowercaseString()->isEqual(user)) return true;
    return false;
}

void OrbelkCloudController::hideForeignGroups() {
    BaseAutoreleaseInstance pool;
    // For a foreign owner recallGroups takes its forgetUser branch, so this call hides the groups
    // rather than bringing them back.
    if (!areStoredGroupsOf(userName())) recallGroups();
}

void OrbelkCloudController::recallGroups() {
    BaseAutoreleaseInstance pool;
    Lock lock = scopedLock();
    Session* session = this->session();
    // The groups of an open session came from the service and must not give way to the stored
    // ones.
    if (session->state == Open) return;
    BaseString* user = userName();
    if (areStoredGroupsOf(user))
        session->useStoredGroups();
    else
        session->forgetUser();
    // Settings of an earlier version don't name the owner, who is taken to be the first to come.
    if (BaseString::getLength(user) > 0 && !settings()->hasValue(ownerOfGroups))
        settings()->setValue(ownerOfGroups, Array(user));
    // Nothing needs preparing while the cloud is off or when the folders already belong to this
    // user. The comparison is made under the lock, but prepareGroups runs after it, because it
    // notifies others.
    const bool areShown = !cloudEnabled_ || objectsAreEqual(folders->managerId(), session->userId.get());
    lock.unlock();
    if (!areShown) prepareGroups(false);
}

void OrbelkCloudController::Session::useStoredGroups() {
    userId.set(storedUserId());
    productionGroups.set(storedGroups("kUserGroupsProd"_S));
    testGroups.set(storedGroups("kUserGroupsTest"_S));
}

// The groups become the shared empty dictionary instead of null, so readers can go through them
// unchecked. The state is left to the caller.
void OrbelkCloudController::Session::forgetUser() {
    for (auto* text : {&id, &userId, &loginName, &password}) text->set(nullptr);
    for (auto* groups : {&productionGroups, &testGroups}) groups->set(sharedEmptyDictionary());
}

// Groups

void OrbelkCloudController::Session::takeGroups(BaseArray* groups) {
    auto *production = make<BaseDictionary>(), *test = make<BaseDictionary>();
    for (auto* group : ItemsOf<BaseDictionary>(groups)) {
        BaseString* name = group->stringForKey("name"_S);
        if (!name) continue;
        BaseObject* id = memberOf(group, "id"_S);
        production->setObjectForKey(id, name);
        // A group with a test package is entered twice under the same id: "Alpha" with id 7 gives
        // "Alpha" in production and "Alpha - TEST" in test, both 7. The "data_package" member of a
        // request tells them apart.
        if (memberOf(group, "test_dp_id"_S)) test->setObjectForKey(id, formatted("%S - TEST", name));
    }
    productionGroups.set(production);
    testGroups.set(test);
    settings()->setValue("kUserGroupsProd"_S, production);
    settings()->setValue("kUserGroupsTest"_S, test);
}

void OrbelkCloudController::setCloudEnabled(bool enabled, bool save) {
    BaseAutoreleaseInstance pool;
    // Comes first, so that followSwitch doesn't make folders for another user's groups.
    hideForeignGroups();
    cloudEnabled_ = enabled;
    followSwitch(save);
}

void OrbelkCloudController::followSwitch(bool save) {
    prepareGroups(save);
    // The updaters are dropped here: the call is made for its reports to the service. Test groups
    // are left out because only production packages are reported.
    if (cloudEnabled_)
        updateAllGroups(false, false, true);
    else
        setDeviceOutOfSync(nullptr, true);
}

void OrbelkCloudController::prepareGroups(bool save) {
    Lock lock = scopedLock();
    if (save) settings()->setValue("cloudEnabled"_S, cloudEnabled_.load());
    if (!cloudEnabled_) {
        folders->setManagerId(nullptr);
        // Takes the lock a second time in the same thread, so the lock has to be re-entrant.
        return setCurrentCloudGroup(nullptr, save);
    }
    Session* session = this->session();
    BaseDictionary *production = session->productionGroups.get(), *test = session->testGroups.get();
    folders->setManagerId(session->userId.get());
    for (BaseDictionary* groups : {production, test})
        for (BaseString* name : *groups->allKeysAsStrings()) folders->addGroup(name, false);

    BaseString* chosen = settings()->getStringValue("currentCloudGroup"_S);
    // The saved choice wins if the user still has that group. Otherwise a sole production group is
    // taken, but not when a test group exists beside it. A saved "Beta" that is missing now stays
    // in the settings and applies again once the group is back.
    const bool hasChosen = chosen && (production->containsKey(chosen) || test->containsKey(chosen));
    const bool hasOneGroup = production->count() == 1 && test->count() == 0;
    BaseString* only = hasOneGroup ? production->allKeysAsStrings()->lastObject() : nullptr;
    folders->setCurrentGroup(hasChosen ? chosen : only, false);
    if (save && !chosen) storeOrRemove("currentCloudGroup"_S, only);
    // Released first, so that whoever hears of the change doesn't run under the lock.
    lock.unlock();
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
    auto* updaters = make<BaseTypedDictionary<OrbelkCloudDataPackageUpdater>>();
    // Both kinds share one dictionary, where the suffix " - TEST" keeps a test group's updater
    // from replacing that of its production twin.
    const auto addUpdaters = [&](BaseDictionary* groups, bool production) {
        for (BaseString* name : *groups->allKeysAsStrings())
            updaters->setObjectForKey(updaterForGroup(name, production, requireLocalItems, report), name);
    };
    Session* session = this->session();
    addUpdaters(session->productionGroups.get(), true);
    if (includeTest) addUpdaters(session->testGroups.get(), false);
    return updaters;
}

OrbelkCloudDataPackageUpdater* OrbelkCloudController::updaterForGroup(BaseString* group, bool production,
                                                                      bool requireLocalItems, bool report) {
    OrbelkCloudDataPackage* package = getGroupDataPackage(group, production);
    if (!package->hasData()) return nullptr;
    auto* updater = make<OrbelkCloudDataPackageUpdater>(package);
    if (!isOfUser(package)) return nullptr;  // it was compared with the files of the next
    // A test group with changes reports nothing, as setDeviceOutOfSync returns at once when its
    // second argument is false.
    const bool hasChanges = updater->pendingChangesCount() > 0;
    if (hasChanges)
        setDeviceOutOfSync(group, production);
    else if (report)
        setMemberDataPackage(package);
    // With three files to come and none here, the updater is returned unless requireLocalItems is
    // set. With files here it is returned even if nothing has changed.
    return (hasChanges && !requireLocalItems) || updater->hasLocalItems() ? updater : nullptr;
}

OrbelkCloudDataPackage* OrbelkCloudController::getGroupDataPackage(BaseString* group, bool production) {
    Session* session = this->session();
    // Read before the request, so that the package carries the user who asked for it. isOfUser and
    // setMemberDataPackage later compare this id with the current one.
    BaseString* account = session->userId.get();
    BaseDictionary* request = session->requestForGroup(group, production);
    request->setObjectForKey(production ? "production"_S : "test"_S, "data_package"_S);
    // A group that the session doesn't know costs no request and yields a package without data.
    const bool isKnown = request->containsKey("group_id"_S);
    BaseDictionary* reply = isKnown ? call(session, "getGroupDataPackage"_S, request) : nullptr;
    return make<OrbelkCloudDataPackage>(orEmpty(reply)->objectForKey<BaseDictionary>("data_package"_S), group,
                                        production, account);
}

bool OrbelkCloudController::isOfUser(OrbelkCloudDataPackage* package) {
    return objectsAreEqual(package->getAccount(), session()->userId.get());
}

bool OrbelkCloudController::setMemberDataPackage(OrbelkCloudDataPackage* package) {
    Session* session = this->session();
    if (!package->isProduction() || !objectsAreEqual(package->getAccount(), session->userId.get())) return false;
    BaseDictionary* request = session->requestForGroup(package->getGroup(), true);
    request->setObjectForKey(package->getId(), "package_id"_S);
    return request->containsKey("group_id"_S) && call(session, "setMemberDataPackage"_S, request);
}

bool OrbelkCloudController::setDeviceOutOfSync(BaseString* group, bool enabled) {
    Session* session = this->session();
    return enabled && call(session, "setDeviceOutOfSync"_S, session->requestForGroup(group, true));
}

// Requests

BaseDictionary* OrbelkCloudController::Session::requestForGroup(BaseString* group, bool production) {
    return Dict("group_id"_S, (production ? productionGroups : testGroups).get()->objectForKey(group), "sessionid"_S,
                id.get(), "device_id"_S, BaseDeviceIdentifier::sharedInstance()->getAppUniqueId());
}

// Asks at most twice. No answer ends it at once and leaves the session open; only a refusal leads
// to a new session and a second attempt.
BaseDictionary* OrbelkCloudController::call(Session* session, BaseString* method, BaseDictionary* params) {
    for (bool isRepeated = false;; isRepeated = true) {
        BaseDictionary* reply = postCloudJSON(method, params);
        if (!reply || serviceRequests::hasResult(reply, "ok"_S)) return reply;
        logWarning("The cloud service refused %S: %S", method, reply->stringForKey("error"_S));
        // While a session is being opened, questions are asked in it too: their refusal doesn't open another one.
        CloudSessionState expired = Open;
        // When several threads are refused at once, just one of them changes Open to Refused and
        // goes on to reopen the session. The others return null.
        const bool wasOpen = session->state.compare_exchange_strong(expired, Refused);
        // If the user changed meanwhile, the question is dropped: its group id belongs to the old
        // user and must not be sent in another's session.
        if (!wasOpen || isRepeated || !getCloudSession() || session != this->session()) return nullptr;
        // The same Session object was reopened and now has a new id, while params still carries
        // the expired one.
        params->setObjectForKey(session->id.get(), "sessionid"_S);
    }
}

BaseDictionary* OrbelkCloudController::postCloudJSON(BaseString* method, BaseDictionary* params) {
    BaseString* url = formatted("%S%P", URLHelper::sharedInstance()->getCloudServicesURL(), method);
    return serviceRequests::postJSON(url, params, describe::JSON | describe::SortKeys);
}

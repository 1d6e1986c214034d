#include "addon/services/OrbelkServicesController.h"

#include "addon/cloud/OrbelkCloudController.h"
#include "addon/services/serviceRequests.h"
#include "communication/URLHelper.h"
#include "core/io/BaseURL.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/threads/BaseOperationQueue.h"

using enum ServicesSessionState;
using serviceRequests::hasResult;

OrbelkServicesController* OrbelkServicesController::sharedInstance() {
    return ::sharedInstance<OrbelkServicesController>();
}

OrbelkServicesController::OrbelkServicesController() : eventQueue(makeRetained<BaseOperationQueue>()) {
    eventQueue->setName("OrbelkServicesController - eventQueue"_S);
    NotificationCenter::subscribeLambda(this, notification::logoutRequested, {});
}

OrbelkServicesController::~OrbelkServicesController() { stopEventQueue(); }

void OrbelkServicesController::stopEventQueue() {
    eventQueue->cancelAllOperations();
    eventQueue->signalStop();
}

void OrbelkServicesController::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    if (!objectsAreEqual(name, notification::logoutRequested)) return;
    stopEventQueue();
    logout();
}

// The account

UserAccount* OrbelkServicesController::account() {
    const std::lock_guard lock(accountLock_);
    return retainAutorelease(account_.get());
}

void OrbelkServicesController::setState(ServicesSessionState state) { changeState(account(), state); }

void OrbelkServicesController::changeState(UserAccount* account, ServicesSessionState state) {
    account->state = state;
    if (account != this->account()) return;
    NotificationCenter::notifyOnMainThread(notification::servicesStateChanged, nullptr, this);
    const ServicesSessionState now = account->state;
    if (now == Announced) NotificationCenter::notify(notification::loggedIn, nullptr, this);
    if (now == LoggedOut) NotificationCenter::notify(notification::loggedOut, nullptr, this);
}

bool OrbelkServicesController::isLoggedIn(bool strict) {
    const ServicesSessionState state = getState();
    return strict ? state == Announced : state > LoggedOut;
}

void OrbelkServicesController::setCredentials(BaseString* login, BaseString* password) {
    BaseAutoreleaseInstance pool;
    const bool isOther = BaseString::getLength(login) > 0 && !account()->fits(login, password);
    if (isOther) leaveAccount();
    UserAccount* account = this->account();
    account->login.set(login);
    account->password.set(password);
    if (isOther) OrbelkCloudController::sharedInstance()->closeSession();
    if (login) return;
    account->answeredName.set(nullptr);
    account->email.set(nullptr);
    account->fullName.set(nullptr);
}

void OrbelkServicesController::setToken(BaseString* token) {
    BaseAutoreleaseInstance pool;
    const bool isOther = token && !objectsAreEqual(token, account()->token.get());
    if (isOther && !account()->isNameAlone()) leaveAccount();
    account()->token.set(token);
    if (isOther) OrbelkCloudController::sharedInstance()->closeSession();
}

void OrbelkServicesController::setAccessToken(BaseString* accessToken, BaseString* method) {
    BaseAutoreleaseInstance pool;
    if (accessToken && !account()->isNameAlone()) leaveAccount();
    account()->setAccessToken(accessToken, method);
    if (accessToken) OrbelkCloudController::sharedInstance()->closeSession();
}

/// Call before taking the credentials of another user.
void OrbelkServicesController::leaveAccount() {
    if (UserAccount* account = this->account(); !account->isFree()) endSession(account, LoggedOut);
    // Who hears of that may log somebody in at once. The user to come has the last word, and nobody hears of it again.
    if (UserAccount* account = this->account(); !account->isFree()) endSession(account, NoCredentials);
}

// Logging in and out

bool OrbelkServicesController::login() {
    BaseAutoreleaseInstance pool;
    UserAccount* account = this->account();
    if (!account->hasCredentials()) {
        changeState(account, NoCredentials);
        return false;
    }
    const bool isByName = !account->accessToken.get() && !account->token.get();
    const uint32_t number = ++account->logins;
    changeState(account, LoggedIn);
    OrbelkCloudController* cloud = OrbelkCloudController::sharedInstance();
    cloud->hideForeignGroups();
    BaseDictionary* reply = sendLogin(account);
    const bool isAccepted = hasResult(reply, "ok"_S);
    if (account != this->account() || (!isAccepted && number != account->logins)) {
        logInfo("A login has ended after another one was begun, and doesn't count");
        return false;
    }
    account->lastLoginReply.set(reply);
    if (!reply) {
        cloud->recallGroups();
        changeState(account, Unreachable);
        return false;
    }
    if (isAccepted) {
        beginSession(account, reply, isByName);
        return account == this->account();
    }
    lastError_.set(reply->stringForKey("error"_S));
    logWarning("The login was refused: %S", lastError_.get());
    endSession(account, Refused);
    return false;
}

BaseDictionary* OrbelkServicesController::sendLogin(UserAccount* account) {
    if (BaseString* accessToken = account->accessToken.get()) {
        BaseString* url = urlOfMethod(account->accessTokenMethod.get());
        account->setAccessToken(nullptr, nullptr);
        BaseString* form = BaseURL::queryStringFromDictionary(Dict("access_token"_S, accessToken));
        return serviceRequests::replyIn(serviceRequests::post(url, form, "application/x-www-form-urlencoded"_S), url);
    }
    if (account->token.get())
        logDebug("Trying to login with a token on server %S", baseURL());
    else
        logDebug("Trying to login with user %S on server %S", account->login.get(), baseURL());
    return postJSONToMethod("auth/login"_S, account->sessionRequest());
}

void OrbelkServicesController::beginSession(UserAccount* account, BaseDictionary* reply, bool isByName) {
    account->sessionId.set(reply->stringForKey("sessionid"_S));
    account->answeredName.set(reply->stringForKey("username"_S));
    account->email.set(reply->stringForKey("email"_S));
    account->renewToken(reply->stringForKey("token"_S));
    account->fullName.set(
        formatted("%S %S", reply->stringForKey("first_name"_S, ""_S), reply->stringForKey("last_name"_S, ""_S))
            ->trim());
    if (!isByName) account->forgetNameOfAnother();
    account->learnNames();
    OrbelkCloudController::sharedInstance()->renewSession();
    if (account != this->account()) return;
    const bool isAdministrator = objectsAreEqual(reply->objectForKey("web_admin_version"_S), "data_package_admin"_S);
    ConfigurationManager::sharedInstance()->setValue("account.admin"_S, isAdministrator);
}

/// Forgets the old session before it posts the new state, since a subscriber may log in again at once.
void OrbelkServicesController::endSession(UserAccount* account, ServicesSessionState state) {
    const auto next = makeRetained<UserAccount>(state, state == Refused ? account->lastLoginReply.get() : nullptr);
    {
        const std::lock_guard lock(accountLock_);
        if (account_ != account) return;
        account_ = next;
    }
    OrbelkCloudController::sharedInstance()->closeSession();
    ConfigurationManager::sharedInstance()->setValue("account.admin"_S, false);
    changeState(next, state);
}

bool OrbelkServicesController::logout() {
    BaseAutoreleaseInstance pool;
    UserAccount* account = this->account();
    BaseString* sessionId = account->sessionId.get();
    BaseDictionary* reply = postJSONToMethod("auth/logout"_S, Dict("sessionID"_S, sessionId));
    const bool wasOver =
        hasResult(reply, "nok"_S) && objectsAreEqual(reply->objectForKey("error"_S), "not_authenticated"_S);
    const bool isSameSession = objectsAreEqual(sessionId, account->sessionId.get());
    const bool isOpen = sessionId && account->hasSession();
    if ((hasResult(reply, "ok"_S) || wasOver || !isOpen) && isSameSession) endSession(account, LoggedOut);
    return account != this->account() || !account->hasSession();
}

// Methods

BaseString* OrbelkServicesController::baseURL() {
    BaseString* url = baseURL_.get();
    return url ? url : URLHelper::sharedInstance()->getMainServicesURL();
}

BaseString* OrbelkServicesController::urlOfMethod(BaseString* method) {
    return formatted("%S%P%P", baseURL(), "WS", orEmpty(method));
}

BaseDictionary* OrbelkServicesController::postJSONToMethod(BaseString* method, BaseDictionary* params) {
    return serviceRequests::postJSON(urlOfMethod(method), params, describe::JSON);
}

BaseObject* OrbelkServicesController::getDataWithSession(BaseString* method) {
    BaseString* url =
        formatted("%S?sessionid=%S", urlOfMethod(method), orEmpty(account()->sessionId.get())->stringByEncodingURL());
    return orEmpty(serviceRequests::replyIn(serviceRequests::get(url), url))->objectForKey("data"_S);
}

BaseObject* OrbelkServicesController::callMethodWithParams(BaseString* method, BaseDictionary* params,
                                                           BaseString* resultKey, BaseString** outError,
                                                           bool requireLogin) {
    const auto fail = [outError](BaseString* error) -> BaseObject* {
        if (outError) *outError = error;
        return nullptr;
    };
    UserAccount* account = this->account();
    if (requireLogin && !account->hasSession()) return fail(localizedText("error_not_logged_in"_S));
    if (!params) params = make<BaseDictionary>();
    if (BaseString* sessionId = account->sessionId.get()) params->setObjectForKey(sessionId, "sessionID"_S);

    BaseDictionary* reply = postJSONToMethod(method, params);
    if (!reply) return fail(localizedText("response_error_server"_S));
    if (isLogged(LogLevel::Debug)) logDebug("%S", toString(reply, describe::JSON));
    if (hasResult(reply, "ok"_S)) return resultKey ? reply->objectForKey(resultKey) : reply;
    if (!hasResult(reply, "nok"_S)) return nullptr;
    BaseString* error = reply->stringForKey("error"_S);
    return fail(error ? error : localizedText("server_returned_error"_S));
}

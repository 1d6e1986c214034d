#include "addon/services/OrbelkServicesController.h"

#include "addon/cloud/OrbelkCloudController.h"
#include "addon/services/serviceRequests.h"
#include "communication/URLHelper.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseURL.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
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

// The state

void OrbelkServicesController::setState(ServicesSessionState state) {
    state_ = state;
    NotificationCenter::notifyOnMainThread(notification::servicesStateChanged, nullptr, this);
    const ServicesSessionState now = state_;
    if (now == Announced) NotificationCenter::notify(notification::loggedIn, nullptr, this);
    if (now == LoggedOut) NotificationCenter::notify(notification::loggedOut, nullptr, this);
}

bool OrbelkServicesController::isLoggedIn(bool strict) const {
    return strict ? state_ == Announced : state_ > LoggedOut;
}

bool OrbelkServicesController::hasSession() const {
    const ServicesSessionState state = state_;
    return state == LoggedIn || state >= Announced;
}

// Logging in and out

void OrbelkServicesController::setCredentials(BaseString* login, BaseString* password) {
    if (isOfAnotherUser(login)) endSession(LoggedOut);
    login_.set(login);
    password_.set(password);
    if (login) return;
    userName_.set(nullptr);
    email_.set(nullptr);
    fullName_.set(nullptr);
}

bool OrbelkServicesController::isOfAnotherUser(BaseString* login) {
    if (BaseString::getLength(login) == 0) return false;
    const bool isAnyoneKnown = login_.get() || hasAccount();
    return isAnyoneKnown && !Array(login_.get(), userName_.get(), email_.get())->containsObject(login);
}

BaseArray* OrbelkServicesController::getAccountNames() {
    return hasAccount() ? Array(login_.get(), userName_.get(), email_.get()) : Array();
}

void OrbelkServicesController::setToken(BaseString* token) {
    if (token && hasAccount() && !objectsAreEqual(token, token_.get())) setCredentials(nullptr, nullptr);
    token_.set(token);
}

void OrbelkServicesController::setAccessToken(BaseString* accessToken, BaseString* method) {
    if (accessToken && hasAccount()) setCredentials(nullptr, nullptr);
    accessTokenMethod_.set(method);
    accessToken_.set(accessToken);
}

bool OrbelkServicesController::hasCredentials() {
    return accessToken_.get() || token_.get() ||
           (!orEmpty(login_.get())->isEmpty() && !orEmpty(password_.get())->isEmpty());
}

bool OrbelkServicesController::login() {
    BaseAutoreleaseInstance pool;
    if (!hasCredentials()) {
        setState(NoCredentials);
        return false;
    }
    setState(LoggedIn);
    BaseDictionary* reply = sendLogin();
    lastLoginReply_.set(reply);
    if (!reply) {
        setState(Unreachable);
        return false;
    }
    if (hasResult(reply, "ok"_S)) {
        beginSession(reply);
        return true;
    }
    lastError_.set(reply->stringForKey("error"_S));
    logWarning("The login was refused: %S", lastError_.get());
    endSession(Refused);
    return false;
}

BaseDictionary* OrbelkServicesController::sendLogin() {
    if (BaseString* accessToken = accessToken_.get()) {
        BaseString* url = urlOfMethod(accessTokenMethod_.get());
        setAccessToken(nullptr, nullptr);
        BaseString* form = BaseURL::queryStringFromDictionary(Dict("access_token"_S, accessToken));
        return serviceRequests::replyIn(serviceRequests::post(url, form, "application/x-www-form-urlencoded"_S), url);
    }
    if (BaseString* token = token_.get()) {
        logDebug("Trying to login with a token on server %S", baseURL());
        return postJSONToMethod("auth/login"_S, Dict("token"_S, token));
    }
    logDebug("Trying to login with user %S on server %S", login_.get(), baseURL());
    return postJSONToMethod("auth/login"_S,
                            Dict("login"_S, login_.get(), "password"_S, BaseMD5::md5HexOfString(password_.get())));
}

void OrbelkServicesController::beginSession(BaseDictionary* reply) {
    replaceSession(reply->stringForKey("sessionid"_S));
    userName_.set(reply->stringForKey("username"_S));
    email_.set(reply->stringForKey("email"_S));
    token_.set(reply->stringForKey("token"_S));
    fullName_.set(
        formatted("%S %S", reply->stringForKey("first_name"_S, ""_S), reply->stringForKey("last_name"_S, ""_S))
            ->trim());
    OrbelkCloudController::sharedInstance()->getCloudSession();
    const bool isAdministrator = objectsAreEqual(reply->objectForKey("web_admin_version"_S), "data_package_admin"_S);
    ConfigurationManager::sharedInstance()->setValue("account.admin"_S, isAdministrator);
}

/// Who hears of the new state may log in again at once: all is forgotten before.
void OrbelkServicesController::endSession(ServicesSessionState state) {
    setCredentials(nullptr, nullptr);
    token_.set(nullptr);
    if (state == LoggedOut) lastLoginReply_.set(nullptr);
    replaceSession(nullptr);
    ConfigurationManager::sharedInstance()->setValue("account.admin"_S, false);
    setState(state);
}

/// The cloud session ends with the one that it was opened in: nobody acts in the name of the user before.
void OrbelkServicesController::replaceSession(BaseString* sessionId) {
    BaseString* before = sessionId_.get();
    sessionId_.set(sessionId);
    if (before && !objectsAreEqual(before, sessionId)) OrbelkCloudController::sharedInstance()->closeSession();
}

bool OrbelkServicesController::logout() {
    BaseAutoreleaseInstance pool;
    BaseDictionary* reply = postJSONToMethod("auth/logout"_S, Dict("sessionID"_S, sessionId_.get()));
    const bool wasOver =
        hasResult(reply, "nok"_S) && objectsAreEqual(reply->objectForKey("error"_S), "not_authenticated"_S);
    if (hasResult(reply, "ok"_S) || wasOver) endSession(LoggedOut);
    return !hasSession();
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
        formatted("%S?sessionid=%S", urlOfMethod(method), orEmpty(sessionId_.get())->stringByEncodingURL());
    return orEmpty(serviceRequests::replyIn(serviceRequests::get(url), url))->objectForKey("data"_S);
}

BaseObject* OrbelkServicesController::callMethodWithParams(BaseString* method, BaseDictionary* params,
                                                           BaseString* resultKey, BaseString** outError,
                                                           bool requireLogin) {
    const auto fail = [outError](BaseString* error) -> BaseObject* {
        if (outError) *outError = error;
        return nullptr;
    };
    if (requireLogin && !hasSession()) return fail(localizedText("error_not_logged_in"_S));
    if (!params) params = make<BaseDictionary>();
    if (BaseString* sessionId = sessionId_.get()) params->setObjectForKey(sessionId, "sessionID"_S);

    BaseDictionary* reply = postJSONToMethod(method, params);
    if (!reply) return fail(localizedText("response_error_server"_S));
    if (isLogged(LogLevel::Debug)) logDebug("%S", toString(reply, describe::JSON));
    if (hasResult(reply, "ok"_S)) return resultKey ? reply->objectForKey(resultKey) : reply;
    if (!hasResult(reply, "nok"_S)) return nullptr;
    BaseString* error = reply->stringForKey("error"_S);
    return fail(error ? error : localizedText("server_returned_error"_S));
}

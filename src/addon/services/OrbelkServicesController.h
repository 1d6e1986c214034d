#pragma once

#include <atomic>

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"

namespace notification {
/// On the main thread. The sender of this and the next two is the controller.
inline constexpr BaseString* servicesStateChanged = "OVStateDidChange"_S;
/// The session is there.
inline constexpr BaseString* loggedIn = "kLoggedInToServices"_S;
/// The session is over.
inline constexpr BaseString* loggedOut = "kLoggedOutFromServices"_S;
/// The host asks for the end of the session.
inline constexpr BaseString* logoutRequested = "OV_Request_logout"_S;
}  // namespace notification

class BaseOperationQueue;

enum class ServicesSessionState : int32_t {
    NoCredentials = 0,
    LoggedIn = 1,  ///< already while the login is on its way
    Refused = 2,
    Unreachable = 4,
    LoggedOut = 5,
    Announced = 6,  ///< logged in, and the host has said so
};

/// The client of the web services: holds the user's one session and calls methods in it.
///
/// The host gives the credentials and calls `login`. Any thread may call, and is blocked for up to a minute by each
/// request: so is the one that posts `notification::logoutRequested`. Every change of the state is posted as
/// `notification::servicesStateChanged`.
class OrbelkServicesController : public Object<"OrbelkServicesController"> {
public:
    static OrbelkServicesController* sharedInstance();
    OrbelkServicesController();
    ~OrbelkServicesController() override;

    /// Until it is set, the setting "VoskelServicesMainURL".
    void setBaseURL(BaseString* url) { baseURL_.set(url); }
    /// Without a login name, the user's names and address are forgotten too. Those of another user than before end the
    /// session here and forget the token, so a token of theirs is set afterwards.
    void setCredentials(BaseString* login, BaseString* password);
    /// Another token than before may be another user's: the credentials are forgotten.
    void setToken(BaseString* token);
    /// The next login hands it to that method, and forgets both. The credentials are forgotten as with a token.
    void setAccessToken(BaseString* accessToken, BaseString* method);

    /// By the access token, else the token, else name and password. Opens the cloud session as well.
    virtual bool login();
    /// Closes the cloud session as well. False while the session goes on.
    bool logout();

    ServicesSessionState getState() const { return state_; }
    void setState(ServicesSessionState state);
    /// Only once the host has announced the login.
    bool isLoggedIn(bool strict) const;

    /// The reply if its result is "ok", or its member `resultKey`; else null, mostly with a text in `outError`. The
    /// session's id is added to the parameters.
    BaseObject* callMethodWithParams(BaseString* method, BaseDictionary* params, BaseString* resultKey = nullptr,
                                     BaseString** outError = nullptr, bool requireLogin = true);
    /// Null unless a JSON object comes back.
    virtual BaseDictionary* postJSONToMethod(BaseString* method, BaseDictionary* params);
    /// The "data" of the reply, or null.
    BaseObject* getDataWithSession(BaseString* method);

    // As the last login left them
    BaseString* getUserName() { return userName_.get(); }
    /// All by which the user of the token or the session is known: what was typed, the name and the address.
    BaseArray* getAccountNames();
    BaseString* getEmail() { return email_.get(); }
    BaseString* getFullName() { return fullName_.get(); }
    BaseString* getToken() { return token_.get(); }
    BaseString* getLastError() { return lastError_.get(); }
    BaseDictionary* getLastLoginReply() { return lastLoginReply_.get(); }

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    /// For the host's work in the session; stops for good when a logout is requested by notification.
    const Retained<BaseOperationQueue> eventQueue;

private:
    BaseString* baseURL();
    BaseString* urlOfMethod(BaseString* method);
    bool hasAccount() { return token_.get() || sessionId_.get(); }
    bool isOfAnotherUser(BaseString* login);
    bool hasCredentials();
    bool hasSession() const;
    BaseDictionary* sendLogin();
    void beginSession(BaseDictionary* reply);
    void endSession(ServicesSessionState state);
    void replaceSession(BaseString* sessionId);
    void stopEventQueue();

    LockedObjectSlot<BaseString> baseURL_, login_, password_, token_, accessToken_, accessTokenMethod_;
    LockedObjectSlot<BaseString> sessionId_, userName_, email_, fullName_, lastError_;
    LockedObjectSlot<BaseDictionary> lastLoginReply_;
    std::atomic<ServicesSessionState> state_ = ServicesSessionState::NoCredentials;
};

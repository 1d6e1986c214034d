#pragma once

#include <mutex>

#include "addon/services/UserAccount.h"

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

    // Setting the credentials of another user ends the session on this device at once, and discards all that is known
    // of the user before.

    /// Another password counts as another user, since several users may share an address. Without a login name, the
    /// user's names and address are forgotten too. Set a token of the same user after this.
    void setCredentials(BaseString* login, BaseString* password);
    /// Another token than before counts as another user's, unless it is set between a name and the login.
    void setToken(BaseString* token);
    /// The next login hands it to that method, and forgets both. It counts as another user's in the same way as a
    /// token.
    void setAccessToken(BaseString* accessToken, BaseString* method);

    /// By the access token, else the token, else name and password. Opens the cloud session as well. False also when
    /// other credentials were set before the answer came: it is dropped then.
    virtual bool login();
    /// Closes the cloud session as well. False while the session goes on, which only the server can end. Without one
    /// the user is forgotten on this device, whatever the server says.
    bool logout();

    ServicesSessionState getState() { return account()->state; }
    void setState(ServicesSessionState state);
    /// Only once the host has announced the login.
    bool isLoggedIn(bool strict);

    /// The reply if its result is "ok", or its member `resultKey`; else null, mostly with a text in `outError`. The
    /// session's id is added to the parameters.
    BaseObject* callMethodWithParams(BaseString* method, BaseDictionary* params, BaseString* resultKey = nullptr,
                                     BaseString** outError = nullptr, bool requireLogin = true);
    /// Null unless a JSON object comes back.
    virtual BaseDictionary* postJSONToMethod(BaseString* method, BaseDictionary* params);
    /// The "data" of the reply, or null.
    BaseObject* getDataWithSession(BaseString* method);

    /// Whose credentials and session these are. Never null, and another one after a logout.
    UserAccount* account();

    // As the last login left them
    BaseString* getUserName() { return account()->answeredName.get(); }
    BaseString* getEmail() { return account()->email.get(); }
    BaseString* getFullName() { return account()->fullName.get(); }
    BaseString* getToken() { return account()->token.get(); }
    BaseString* getLastError() { return lastError_.get(); }
    BaseDictionary* getLastLoginReply() { return account()->lastLoginReply.get(); }

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    /// For the host's work in the session; stops for good when a logout is requested by notification.
    const Retained<BaseOperationQueue> eventQueue;

private:
    BaseString* baseURL();
    BaseString* urlOfMethod(BaseString* method);
    void changeState(UserAccount* account, ServicesSessionState state);
    void leaveAccount();
    BaseDictionary* sendLogin(UserAccount* account);
    void beginSession(UserAccount* account, BaseDictionary* reply, bool isByName);
    void endSession(UserAccount* account, ServicesSessionState state);
    void stopEventQueue();

    LockedObjectSlot<BaseString> baseURL_, lastError_;
    std::mutex accountLock_;
    Retained<UserAccount> account_ = makeRetained<UserAccount>();
};

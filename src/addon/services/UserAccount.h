#pragma once

#include <atomic>

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"

enum class ServicesSessionState : int32_t {
    NoCredentials = 0,
    LoggedIn = 1,  ///< already while the login is on its way
    Refused = 2,
    Unreachable = 4,
    LoggedOut = 5,
    Announced = 6,  ///< logged in, and the host has said so
};

/// One user of the web services: what they log in with, and what the answers said of them.
///
/// Each user gets a new account object, so that a late answer can only change the account that asked for it.
class UserAccount final : public Object<"UserAccount"> {
public:
    UserAccount() = default;
    /// For a user who comes after another one.
    UserAccount(ServicesSessionState state, BaseDictionary* lastLoginReply)
        : state(state), lastLoginReply(lastLoginReply), isPerhapsTheLast_(false) {}

    bool hasCredentials();
    bool hasSession() const;
    /// Nobody has given credentials yet.
    bool isFree() { return logins == 0 && !login.get() && !token.get() && !accessToken.get(); }
    /// A name was given, and nothing has been done with it: a token that follows is of the same user.
    bool isNameAlone() { return logins == 0 && login.get() && !token.get() && !accessToken.get(); }
    /// By the name that was typed or the one that the service has given; an address may be that of several users.
    bool isNamed(BaseString* name);
    /// The name is this user's, and the password, if one is given, no other than before.
    bool fits(BaseString* name, BaseString* givenPassword);
    /// The name that identifies the user, see `userNamed`. While none is known, null if this may be the one who used
    /// the device last, else empty.
    BaseString* userName();
    /// It may be anybody's who signs on.
    void setAccessToken(BaseString* token, BaseString* method);
    /// After a login, with the token for the next one. From then on both are known to be those of the last user.
    void renewToken(BaseString* next);
    /// What opens a session: the token, else name and password. Null without.
    BaseDictionary* sessionRequest();
    static BaseDictionary* requestByName(BaseString* login, BaseString* password);
    /// After a login by a token: forgets the name and password that were set before it if they are another user's.
    void forgetNameOfAnother();
    /// After a login: stores by which names and address `userNamed` will find this user.
    void learnNames();

    std::atomic<ServicesSessionState> state = ServicesSessionState::NoCredentials;
    std::atomic<uint32_t> logins = 0;  ///< that were sent: only the last one may still fail
    LockedObjectSlot<BaseString> login, password, token, accessToken, accessTokenMethod;
    // From the answer to the last login
    LockedObjectSlot<BaseString> sessionId, answeredName, email, fullName;
    LockedObjectSlot<BaseDictionary> lastLoginReply;

private:
    bool hasTokenOfAnother();

    std::atomic<bool> isPerhapsTheLast_ = true;  ///< the first user of this process, with nothing or a kept token
};

/// The user name that belongs to a name or address, in lower case, as earlier logins on this device have shown: the
/// settings keep it for times without a network. The given name itself if no login has shown more, and empty for one
/// that several users share.
BaseString* userNamed(BaseString* name);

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
/// Another user gets another account. So an answer that comes late finds nobody but who has asked for it.
class UserAccount final : public Object<"UserAccount"> {
public:
    UserAccount() = default;
    /// For who comes after another user.
    UserAccount(ServicesSessionState state, BaseDictionary* lastLoginReply)
        : state(state), lastLoginReply(lastLoginReply), isFirst_(false) {}

    bool hasCredentials();
    bool hasSession() const;
    /// Nobody has given credentials yet.
    bool isFree() { return logins == 0 && !login.get() && !token.get() && !accessToken.get(); }
    /// A name was given, and nothing has been done with it: a token that follows is of the same user.
    bool isNameAlone() { return logins == 0 && login.get() && !token.get() && !accessToken.get(); }
    /// By the name that was typed or the one that the service has given; an address may be that of several users.
    bool isNamed(BaseString* name);
    /// The name is this user's, and the password no other than before.
    bool fits(BaseString* name, BaseString* givenPassword);
    /// As `userNamed` has it. Empty for somebody else than before of whom no name is known, and null for who is
    /// the first.
    BaseString* userName();
    /// What opens a session: the token, else name and password. Null without.
    BaseDictionary* sessionRequest();
    static BaseDictionary* requestByName(BaseString* login, BaseString* password);
    /// Notes by which names the user is known, once a login has told.
    void learnNames();

    std::atomic<ServicesSessionState> state = ServicesSessionState::NoCredentials;
    std::atomic<uint32_t> logins = 0;  ///< that were sent: only the last one may still fail
    LockedObjectSlot<BaseString> login, password, token, accessToken, accessTokenMethod;
    // From the answer to the last login
    LockedObjectSlot<BaseString> sessionId, answeredName, email, fullName;
    LockedObjectSlot<BaseDictionary> lastLoginReply;

private:
    const bool isFirst_ = true;
};

/// Whose name or address that is, as far as logins on this device have told: the settings keep it for times without a
/// network. In lower case. The name itself while no login has told more, and empty for one that several users have.
BaseString* userNamed(BaseString* name);

#include "addon/services/UserAccount.h"

#include "core/formats/BaseMD5.h"
#include "core/settings/ConfigurationManager.h"

using enum ServicesSessionState;

namespace {

/// The setting with what `userNamed` knows.
constexpr BaseString* usersByName = "usersByName"_S;
/// The setting with the checksums of the tokens that the last login has sent and brought.
constexpr BaseString* tokensOfLastUser = "tokensOfLastUser"_S;

bool isEmpty(BaseString* text) { return BaseString::getLength(text) == 0; }

BaseDictionary* knownUsers() {
    return orEmpty(castToBaseDictionary(ConfigurationManager::sharedInstance()->getValue(usersByName)));
}

}  // namespace

bool UserAccount::hasCredentials() { return accessToken.get() || sessionRequest(); }

bool UserAccount::hasSession() const {
    const ServicesSessionState now = state;
    return now == LoggedIn || now >= Announced;
}

bool UserAccount::isNamed(BaseString* name) {
    for (BaseString* known : {login.get(), answeredName.get()})
        if (!isEmpty(known) && known->lowercaseString()->isEqual(orEmpty(name)->lowercaseString())) return true;
    return false;
}

bool UserAccount::fits(BaseString* name, BaseString* givenPassword) {
    BaseString* known = password.get();
    return isNamed(name) &&
           (isEmpty(givenPassword) || (isEmpty(known) ? isNameAlone() : known->isEqual(givenPassword)));
}

BaseString* UserAccount::userName() {
    if (BaseString* name = answeredName.get(); !isEmpty(name)) return name->lowercaseString();
    if (BaseString* name = login.get(); !isEmpty(name)) return userNamed(name);
    return isPerhapsTheLast_ && !hasTokenOfAnother() ? nullptr : ""_S;
}

/// A host may keep a token for each of several users.
bool UserAccount::hasTokenOfAnother() {
    BaseString* known = token.get();
    BaseArray* last = castToBaseArray(ConfigurationManager::sharedInstance()->getValue(tokensOfLastUser));
    return known && last && !last->containsObject(BaseMD5::md5HexOfString(known));
}

void UserAccount::renewToken(BaseString* next) {
    auto* checksums = make<BaseArray>();
    for (BaseString* known : {token.get(), next})
        if (known) checksums->addObject(BaseMD5::md5HexOfString(known));
    ConfigurationManager::sharedInstance()->setValue(tokensOfLastUser, checksums);
    token.set(next);
}

void UserAccount::setAccessToken(BaseString* newToken, BaseString* method) {
    if (newToken) isPerhapsTheLast_ = false;
    accessTokenMethod.set(method);
    accessToken.set(newToken);
}

BaseDictionary* UserAccount::sessionRequest() {
    BaseString* known = token.get();
    return known ? Dict("token"_S, known) : requestByName(login.get(), password.get());
}

BaseDictionary* UserAccount::requestByName(BaseString* login, BaseString* password) {
    if (isEmpty(login) || isEmpty(password)) return nullptr;
    return Dict("login"_S, login, "password"_S, BaseMD5::md5HexOfString(password));
}

void UserAccount::forgetNameOfAnother() {
    if (isEmpty(login.get()) || isEmpty(answeredName.get())) return;
    BaseString* user = userNamed(login.get());
    for (BaseString* own : {answeredName.get(), email.get()})
        if (!isEmpty(own) && user->isEqual(own->lowercaseString())) return;
    login.set(nullptr);
    password.set(nullptr);
}

void UserAccount::learnNames() {
    BaseString* user = userName();
    if (isEmpty(user)) return;
    auto* users = static_cast<BaseDictionary*>(knownUsers()->copy(ShareValues));
    for (BaseString* name : {login.get(), answeredName.get(), email.get()}) {
        if (isEmpty(name)) continue;
        BaseString* key = name->lowercaseString();
        const bool isOfSeveral = !users->stringForKey(key, user)->isEqual(user);
        users->setObjectForKey(isOfSeveral ? ""_S : user, key);
    }
    ConfigurationManager::sharedInstance()->setValue(usersByName, users);
}

BaseString* userNamed(BaseString* name) {
    BaseString* key = name->lowercaseString();
    return knownUsers()->stringForKey(key, key);
}

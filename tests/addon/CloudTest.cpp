/*
 * Drives the services controller and the cloud controller through logins, cloud sessions, group
 * packages and logouts, and judges them by the requests that reach the scripted server, the files
 * on disk and the notifications. A login at the services leads to a cloud session; its groups lead
 * to an updater, which compares a published package with the local files; applying that updater
 * downloads, removes and finally reports the package as held. The settings are shared by both
 * controllers and outlive them, which lets a test play a restart by building the controllers anew.
 * Several tests change the user halfway, to see that nothing of one pilot reaches the next.
 */
#include <gmock/gmock.h>

#include "addon/BackEnd.h"
#include "addon/cloud/OrbelkCloudController.h"
#include "addon/cloud/OrbelkCloudDataPackageUpdater.h"
#include "addon/services/OrbelkServicesController.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "core/settings/BaseDeviceIdentifier.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using State = ServicesSessionState;

namespace {

/// A platform that keeps each kind of data in a folder of its name.
class FoldersByKind final : public CloudFoldersManager {
public:
    explicit FoldersByKind(const std::string& root) : root_(root) {}
    BaseString* baseFolderOfKind(BaseString* kind, BaseString*) override { return formatted("%s%P", root_, kind); }
    BaseArray* localFilesOfKind(BaseString* kind, BaseString* selector, bool includeBase) override {
        return filesInFolders(baseFolderOfKind(kind, selector), selector, includeBase, nullptr);
    }
    BaseArray* extensionsOfKind(BaseString*) override {
        // Emptied before it is called, so a callback that itself sets off a comparison doesn't run
        // a second time.
        if (whileComparing) std::exchange(whileComparing, nullptr)();
        return nullptr;
    }

    std::function<void()> whileComparing;  ///< happens once, while an updater looks at the documents

private:
    const std::string root_;
};

// Each test starts with the cloud enabled, fresh controllers and answers for a pilot with user id
// 7 and the one group "club", but logged out.
class Cloud : public BackEnd {
protected:
    Cloud() {
        settings->setValue("VoskelServicesCloudURL"_S, server.url("/cloud"));
        settings->setValue("cloudEnabled"_S, true);
        start();
        // The blanks are on purpose: the name has to be trimmed to "Ada", and the session id has
        // to be encoded where it goes into a URL.
        answer("/WS/auth/login",
               R"({"result": "ok", "sessionid": "secret session", "token": "secret-token", "first_name": " Ada",
            "web_admin_version": "data_package_admin"})");
        // The string among the groups is no group at all; a login has to get past it and still
        // find "club".
        answer("/cloud/getCloudSession",
               R"({"result": "ok", "sessionid": "secret-cloud", "userid": 7, "cloud_profiles": true,
            "groups": [{"id": 3, "name": "club"}, "damaged"]})");
        for (const char* method : {"/WS/auth/logout", "/cloud/setMemberDataPackage", "/cloud/setDeviceOutOfSync"})
            answer(method, R"({"result": "ok"})");
    }
    ~Cloud() override {
        sharedInstanceHolder<OrbelkServicesController>().releaseInstance();
        sharedInstanceHolder<OrbelkCloudController>().releaseInstance();
        // The settings belong to the whole process, so a user or group that a login leaves there
        // would reach the next test.
        for (const char* key : {"VoskelServicesCloudURL", "cloudEnabled", "kUserGroupsProd", "kUserGroupsTest",
                                "currentCloudGroup", "userid", "cloudUserNames", "usersByName", "tokensOfLastUser",
                                "account.admin", "OSD_Username_key", "OSD_Password_key"})
            settings->removeValue(str(key));
        // One test sets a device id, while others expect "Unknown".
        BaseDeviceIdentifier::sharedInstance()->identity->removeAllObjects();
        // The passwords, tokens and session ids of these tests contain "secret", so one search
        // finds any that was logged. The MD5 is searched too, as a login sends the password in
        // that form.
        EXPECT_EQ(log.count("secret") + log.count(md5("secret")), 0);
    }

    /// Also after a run before.
    void start() {
        // Only the controllers are replaced. The settings stay, so this stands for a restart of
        // the app with what it had stored.
        sharedInstanceHolder<OrbelkServicesController>().releaseInstance();
        services = OrbelkServicesController::sharedInstance();
        services->setBaseURL(server.url(""));
        folders->setManagerId(nullptr);
        cloud = make<OrbelkCloudController>(folders.get());
        sharedInstanceHolder<OrbelkCloudController>().setInstance(cloud);
    }
    bool logIn(BaseString* name = "ada"_S) {
        services->setCredentials(name, "secret"_S);
        return services->login();
    }
    /// In which the current group keeps its routes, without the folders around it.
    std::string groupFolder() {
        // The folder is named after user id and group, such as "7-club", so the result tells whose
        // files are in use; "none" means that there is no current group.
        BaseString* path = cloud->folders->folderPath("routes"_S, nullptr);
        return path ? path->lastPathComponent()->utf8() : "none";
    }

    /// An entry of a package, whose file the server has.
    BaseDictionary* entry(const char* name, const std::string& content, const char* subfolder = nullptr) {
        // The content is also the last part of the URL. Entries with equal content therefore share
        // one URL, and one download has to serve them all.
        answer("/files/" + content, content);
        return Dict("url"_S, server.url("/files/" + content), "metadata"_S,
                    Dict("filename"_S, name, "md5"_S, md5(content), "filepath"_S, subfolder));
    }
    void publish(BaseDictionary* package) {
        package->setObjectForKey("p1"_S, "id"_S);
        answer("/cloud/getGroupDataPackage",
               BaseObject::toString(Dict("result"_S, "ok"_S, "data_package"_S, package), describe::JSON)->utf8());
    }

    /// What a host does with an updater.
    void apply(OrbelkCloudDataPackageUpdater* updater) {
        // Shared with the handler, because the subscription belongs to the fixture's host and
        // outlives this call; a plain local would dangle.
        const auto isOver = std::make_shared<bool>(false);
        hear(notification::cloudPackageInstalled, [=](NotificationMessage&) { *isOver = true; });
        NotificationCenter::subscribeLambda(retain(updater), notification::cloudItemDownloaded, {});
        // The host deletes the files itself; the updater only lists them.
        updater->removals->removeAllObjectsCalling(
            [](BaseObject* item) { BaseFile::deleteFile(cast<OrbelkCloudDataItem>(item)->getLocalPath()); });
        // `downloads` is keyed by URL, and each request carries the MD5 and the group along to
        // whoever hears of its arrival.
        for (BaseString* url : *updater->downloads->allKeysAsStrings())
            queue->addDownloadRequest(url, url->lastPathComponent(), updater->downloads->objectForKey(url)->md5,
                                      Dict("cloudGroup"_S, "club"_S));
        // Without a download no arrival would ever be announced, so the host gives the word that
        // ends the update.
        if (updater->downloads->count() == 0) updater->receiveMessage(nullptr, nullptr, nullptr);
        // A fatal failure leaves only this helper; the calling test goes on.
        ASSERT_TRUE(runsUntil([&] { return *isOver; }));
    }

    // Declared before `cloud`, which is built with a pointer to it, and so destroyed after it.
    const Retained<FoldersByKind> folders = makeRetained<FoldersByKind>(folder.path());
    Retained<OrbelkServicesController> services;
    Retained<OrbelkCloudController> cloud;
};

}  // namespace

TEST_F(Cloud, FromLoginOverAGroupsPackageToLogout) {
    // One file that stays, one whose content differs and one that the package doesn't name, for
    // each of the three outcomes of a comparison.
    writeFile("routes/.cloud/7-club/same.rte", "same");
    writeFile("routes/.cloud/7-club/changed.rte", "before");
    writeFile("documents/.cloud/7-club/old/gone.pdf", "gone");
    publish(Dict("routes"_S, Array(entry("same.rte", "same"), entry("changed.rte", "after")), "waypoints"_S,
                 entry("club.db", "points"), "documents"_S,
                 Array(entry("a: b.pdf", "manual", "deep/er"), entry("copy.pdf", "manual")), "profiles"_S,
                 Array(entry("ada.zip", "profile"))));

    ASSERT_TRUE(logIn());
    // The password goes out as its MD5; the cloud session is then opened with the token from the
    // login's answer.
    EXPECT_THAT(requests("/WS/auth/login"), ElementsAre(HasSubstr(md5("secret"))));
    EXPECT_THAT(requests("/cloud/getCloudSession"), ElementsAre(R"({"token":"secret-token"})"));
    EXPECT_STREQ(services->getFullName()->utf8(), "Ada");
    EXPECT_TRUE(settings->getBoolValue("account.admin"_S));
    // Nobody has chosen a group: the only one is taken.
    EXPECT_STREQ(settings->getStringValue("currentCloudGroup"_S)->utf8(), "club");
    // The login alone has led to this report, before the test asks for an updater.
    EXPECT_THAT(requests("/cloud/setDeviceOutOfSync"),
                ElementsAre(R"({"device_id":"Unknown","group_id":3,"sessionid":"secret-cloud"})"));

    OrbelkCloudDataPackageUpdater* updater = cloud->updateAllGroups(true, false, true)->objectForKey("club"_S);
    ASSERT_TRUE(updater);
    // Four downloads, for "after", "points", "manual" and "profile", and the removal of gone.pdf.
    // The two documents with the content "manual" count once, and same.rte not at all.
    EXPECT_EQ(updater->pendingChangesCount(), 5);
    Retained<BaseString> toUnpack;
    // A profile isn't unpacked by the updater: its path is handed on in the message. It is
    // retained to be read after the message is gone.
    hear(notification::cloudProfilesArrived, [&](NotificationMessage& message) {
        toUnpack = message.data->arrayForKey("profilesToUnpack"_S)->stringAtIndex(0);
    });
    apply(updater);
    EXPECT_EQ(contentOf("routes/.cloud/7-club/changed.rte"), "after");
    EXPECT_EQ(contentOf("waypoints/.cloud/7-club/club.db"), "points");
    EXPECT_EQ(contentOf("documents/.cloud/7-club/deep/er/a: b.pdf") + contentOf("documents/.cloud/7-club/copy.pdf"),
              "manualmanual");
    EXPECT_EQ(contentOf("documents/.cloud/7-club/old/gone.pdf"), "(missing)");
    EXPECT_EQ(orEmpty(toUnpack.get())->view(), folder.path("profiles/.cloud/7-club/ada.zip"));
    // An equal MD5 is enough to leave the file alone.
    EXPECT_TRUE(requests("/files/same").empty());
    // The report may reach the server after the update is announced as installed, so it is waited
    // for.
    ASSERT_TRUE(eventually([&] { return !requests("/cloud/setMemberDataPackage").empty(); }));
    EXPECT_THAT(requests("/cloud/setMemberDataPackage"), ElementsAre(HasSubstr(R"("package_id":"p1")")));
    EXPECT_EQ(cloud->updaterForGroup("club"_S, true, false, false)->pendingChangesCount(), 0);

    bool hasHeard = false;
    hear(notification::loggedOut, [&](NotificationMessage&) { hasHeard = true; });
    NotificationCenter::notify(notification::logoutRequested);
    // The logout is complete when `notify` returns; nothing is waited for here.
    EXPECT_TRUE(hasHeard);
    EXPECT_FALSE(services->login()) << "all credentials are forgotten";
    EXPECT_EQ(services->getState(), State::NoCredentials);
}

TEST_F(Cloud, APackageWithAFileThatLeavesItsFolderIsNotReportedAsHeld) {
    // From routes/.cloud/7-club three steps up lead to the root of the test's folder, where
    // out.rte would appear. The document tries the same through its subfolder, with backslashes.
    publish(Dict("routes"_S, Array(entry("../../../out.rte", "one"), entry("fine.rte", "two")), "documents"_S,
                 Array(entry("out.pdf", "three", "..\\..\\.."))));
    ASSERT_TRUE(logIn());
    apply(cloud->updaterForGroup("club"_S, true, false, true));
    EXPECT_EQ(contentOf("routes/.cloud/7-club/fine.rte"), "two");
    EXPECT_EQ(contentOf("out.rte") + contentOf("out.pdf"), "(missing)(missing)");
    EXPECT_EQ(log.count("can't be installed"), 2);
    // The two refused files stay pending, so the package is incomplete and must not be reported,
    // though fine.rte was installed.
    EXPECT_EQ(cloud->updaterForGroup("club"_S, true, false, true)->pendingChangesCount(), 2);
    EXPECT_TRUE(requests("/cloud/setMemberDataPackage").empty());
}

TEST_F(Cloud, AnUpdateWithoutDownloadsEndsOnceAtTheHostsWord) {
    writeFile("routes/.cloud/7-club/gone.rte", "gone");
    // A string where a list belongs counts as no routes, which leaves gone.rte as a removal and
    // nothing to download.
    publish(Dict("routes"_S, "of the wrong shape"_S));
    ASSERT_TRUE(logIn());
    OrbelkCloudDataPackageUpdater* updater = cloud->updaterForGroup("club"_S, true, true, true);
    apply(updater);
    // The update is over by now. A second word must neither release the updater once more nor send
    // a second report.
    const int32_t references = updater->referenceCount();
    {
        // Drained before the count is compared, so that a release put off to the pool would show
        // as well.
        BaseAutoreleaseInstance pool;
        updater->receiveMessage(nullptr, nullptr, nullptr);
    }
    EXPECT_EQ(updater->referenceCount(), references);
    EXPECT_TRUE(eventually([&] { return requests("/cloud/setMemberDataPackage").size() == 1; }));
}

TEST_F(Cloud, LoginsThatFailEndInTheirState) {
    // A reply that isn't a JSON object says nothing about the pilot, so the credentials are kept
    // for another try. An object without "ok" is a refusal and drops them.
    const struct {
        const char* reply;
        State state;
        bool keepsCredentials;
    } cases[] = {
        {"<html>", State::Unreachable, true},
        {"[]", State::Unreachable, true},
        {"{}", State::Refused, false},
        {R"({"result": "nok", "error": "locked"})", State::Refused, false},
    };
    for (const auto& c : cases) {
        answer("/WS/auth/login", c.reply);
        EXPECT_FALSE(logIn()) << c.reply;
        EXPECT_EQ(services->getState(), c.state) << c.reply;
        // Tried again without setting credentials: the state becomes `NoCredentials` only if the
        // first failure has dropped them.
        services->login();
        EXPECT_EQ(services->getState() != State::NoCredentials, c.keepsCredentials) << c.reply;
    }
    // The error of the last refusal outlasts the attempt without credentials that followed it.
    EXPECT_STREQ(services->getLastError()->utf8(), "locked");
    EXPECT_TRUE(requests("/cloud/getCloudSession").empty());
}

TEST_F(Cloud, ALoginCountsOnceTheHostHasAnnouncedIt) {
    int announcements = 0;
    hear(notification::loggedIn, [&](NotificationMessage&) { ++announcements; });
    ASSERT_TRUE(logIn());
    // The session is open on the server, but with `false` it doesn't count until the state is
    // `Announced`.
    EXPECT_FALSE(services->isLoggedIn(false));
    services->setState(State::Announced);
    EXPECT_TRUE(services->isLoggedIn(true) && services->isLoggedIn(false));
    EXPECT_TRUE(services->logout());
    EXPECT_FALSE(services->isLoggedIn(false));
    EXPECT_EQ(announcements, 1);
}

TEST_F(Cloud, WithoutASessionALogoutForgetsTheUserThoughNobodyAnswers) {
    for (const char* path : {"/WS/auth/login", "/WS/auth/logout"}) answer(path, "");
    EXPECT_FALSE(logIn());
    // No session was opened, so there is nothing for the server to end and its silence doesn't
    // matter. With an open session the same silence makes the logout fail.
    EXPECT_TRUE(services->logout());
    EXPECT_FALSE(services->login());
    EXPECT_EQ(services->getState(), State::NoCredentials);
}

TEST_F(Cloud, APasswordThatIsTypedIsCheckedAlsoWhereATokenIsKnown) {
    answer("/WS/auth/login", R"({"result": "ok", "sessionid": "secret", "token": "secret", "username": "ada"})");
    services->setToken("secret-of ada"_S);
    ASSERT_TRUE(services->login());
    answer("/WS/auth/logout", "");
    // The session stays open, which lets the next lines tell a bare name from a typed password.
    EXPECT_FALSE(services->logout());
    services->setCredentials("ada"_S, nullptr);
    EXPECT_EQ(services->getState(), State::LoggedIn) << "only her name";
    EXPECT_TRUE(logIn());
    // The session was opened with a token, yet the password that has now been typed goes to the
    // server to be checked.
    EXPECT_THAT(requests("/WS/auth/login").back(), HasSubstr(md5("secret")));
}

TEST_F(Cloud, WhoComesNextGetsInWhateverListenersOfTheLogoutDo) {
    ASSERT_TRUE(logIn());
    int logouts = 0;
    // The listener runs amid the change of user and logs in with a token of its own. Bob's name
    // must still be what the last request carries.
    hear(notification::loggedOut, [&](NotificationMessage&) {
        ++logouts;
        services->setToken("secret-of the club"_S);
        EXPECT_TRUE(services->login());
    });
    EXPECT_TRUE(logIn("bob"_S));
    EXPECT_THAT(requests("/WS/auth/login").back(), HasSubstr(R"("login":"bob")"));
    // The second argument names the method, here the path /WS/exchange. That request has a form
    // body, where a login sends JSON.
    services->setAccessToken("secret-carl"_S, "exchange"_S);
    services->login();
    EXPECT_THAT(requests("/WS/exchange"), ElementsAre("access_token=secret-carl"));
    // One for Ada, who makes way for Bob, and one for the session that ends when Carl's access
    // token is set.
    EXPECT_EQ(logouts, 2);
}

TEST_F(Cloud, AnAccessTokenIsUsedOnceAndBeforeAToken) {
    answer("/WS/exchange", R"({"result": "ok", "token": "secret-next"})");
    services->setCredentials("ada"_S, "secret"_S);
    // The "&" would end the value in a form body, so it has to go out as %26.
    services->setAccessToken("secret&more"_S, "exchange"_S);
    EXPECT_TRUE(services->login());
    // The access token is spent. The exchange has returned a token, and since name and password
    // are the same as before, that token is sent instead of them.
    EXPECT_TRUE(logIn());
    EXPECT_THAT(requests("/WS/exchange"), ElementsAre("access_token=secret%26more"));
    EXPECT_THAT(requests("/WS/auth/login"), ElementsAre(R"({"token":"secret-next"})"));
}

TEST_F(Cloud, ANameOpensNoSessionForTheOwnerOfATokenThatIsSetAfterIt) {
    // The answer names Bob but gives no token. The only name and password at hand are Ada's, and a
    // cloud session opened with them would be hers, so none is asked for.
    answer("/WS/exchange", R"({"result": "ok", "username": "bob", "email": "bob@x.org"})");
    services->setCredentials("ada"_S, "secret"_S);
    services->setAccessToken("secret-bob"_S, "exchange"_S);
    EXPECT_TRUE(services->login());
    EXPECT_TRUE(requests("/cloud/getCloudSession").empty());
}

TEST_F(Cloud, ALogoutThatFailsSaysSo) {
    ASSERT_TRUE(logIn());
    answer("/WS/auth/logout", R"({"result": "nok", "error": "busy"})");
    EXPECT_FALSE(services->logout());
    EXPECT_EQ(services->getState(), State::LoggedIn);
    // The server no longer knows the session, which is all that a logout is meant to reach, so
    // this refusal counts as success.
    answer("/WS/auth/logout", R"({"result": "nok", "error": "not_authenticated"})");
    EXPECT_TRUE(services->logout());
}

TEST_F(Cloud, TheNextUserDoesNotInheritTheCloudSession) {
    ASSERT_TRUE(logIn());
    ASSERT_TRUE(services->logout());
    EXPECT_FALSE(cloud->isSessionOpen());
    ASSERT_TRUE(logIn());

    answer("/WS/auth/login", R"({"result": "ok", "sessionid": "secret-bob", "token": "secret-bob"})");
    answer("/cloud/getCloudSession", R"({"result": "ok", "sessionid": "secret-bob", "userid": 8})");
    services->setToken("secret-bob"_S);
    ASSERT_TRUE(services->login());
    // Two for Ada's logins and one for Bob's: a session left from before would have saved a
    // request.
    EXPECT_EQ(requests("/cloud/getCloudSession").size(), 3u);
    cloud->setDeviceOutOfSync("club"_S, true);
    // Bob's answer lists no groups, so "club" has no id to send, and the session id is his own.
    EXPECT_THAT(requests("/cloud/setDeviceOutOfSync"),
                ElementsAre(R"({"device_id":"Unknown","sessionid":"secret-bob"})"));
}

TEST_F(Cloud, TheNextPilotComesInByNameAndFindsNothingOfTheOneBefore) {
    ASSERT_TRUE(logIn());
    EXPECT_EQ(groupFolder(), "7-club");
    // From here on the cloud is silent, and the groups can only come from what was stored.
    answer("/cloud/getCloudSession", "");
    ASSERT_TRUE(services->logout() && logIn());
    EXPECT_EQ(groupFolder(), "7-club") << "the same pilot, without an answer of the cloud";

    answer("/WS/auth/logout", "");
    // The server never confirms the logout, and Ada's session is still there when Bob types his
    // name. He must get in, but without her group.
    EXPECT_FALSE(services->logout());
    ASSERT_TRUE(logIn("bob"_S));
    EXPECT_THAT(requests("/WS/auth/login").back(), HasSubstr(R"("login":"bob")"));
    EXPECT_EQ(groupFolder(), "none");
}

TEST_F(Cloud, ATokenIsSentForItsOwnUserAlone) {
    // Of the four requests below, the first goes by name because this token isn't known to be
    // Ada's. Bob's token is sent by the plain `login`, and after it both pilots come in by name
    // again.
    services->setToken("secret-of somebody"_S);
    EXPECT_TRUE(logIn());
    services->setToken("secret-bob"_S);
    EXPECT_EQ(services->getState(), State::LoggedOut) << "the session before was somebody else's";
    EXPECT_TRUE(services->login() && logIn());
    services->setCredentials(nullptr, nullptr);
    EXPECT_TRUE(logIn("bob"_S));
    EXPECT_THAT(requests("/WS/auth/login"), ElementsAre(HasSubstr(R"("login":"ada")"), R"({"token":"secret-bob"})",
                                                        HasSubstr(R"("login":"ada")"), HasSubstr(R"("login":"bob")")));
}

TEST_F(Cloud, APilotKeepsTheGroupsWithoutAnAnswerByWhicheverName) {
    answer("/WS/auth/login",
           R"({"result": "ok", "sessionid": "secret", "token": "secret", "username": "ada", "email": "ada@x.org"})");
    settings->setValue("OSD_Password_key"_S, "secret"_S);
    ASSERT_TRUE(logIn());
    answer("/cloud/getCloudSession", "");
    for (BaseString* name : {"ada@x.org"_S, "ada"_S, "bob"_S}) {
        ASSERT_TRUE(services->logout());
        // The logout has dropped the credentials, so the cloud session falls back on the name and
        // password in the settings. Ada's address and user name both came with her login; Bob's
        // name did not.
        settings->setValue("OSD_Username_key"_S, name);
        EXPECT_FALSE(cloud->getCloudSession());
        EXPECT_EQ(groupFolder(), name->isEqual("bob"_S) ? "none" : "7-club") << name->view();
    }
}

/// The back end sends no tokens, and all pilots have their club's address.
TEST_F(Cloud, OnASharedTabletNobodyGetsIntoTheAccountOfAnother) {
    const std::string login = "/WS/auth/login", logout = "/WS/auth/logout", exchange = "/WS/exchange",
                      session = "/cloud/getCloudSession";
    // The server answers as if there were a single pilot, whatever name is sent. The address is
    // the same for all of them.
    const auto knowOnly = [&](const std::string& name, const std::string& userId) {
        for (const std::string& path : {login, exchange})
            answer(path, R"({"result": "ok", "sessionid": "secret-)" + name + R"(", "username": ")" + name +
                             R"(", "email": "club@x.org"})");
        answer(session, R"({"result": "ok", "sessionid": "secret-cloud", "userid": )" + userId +
                            R"(, "groups": [{"id": 3, "name": "club"}]})");
    };
    // Both answers are emptied, so the login fails and the folder can only come from what is
    // stored for that name.
    const auto groupWithoutNetwork = [&](BaseString* name) {
        for (const std::string& path : {login, session}) answer(path, "");
        EXPECT_FALSE(logIn(name));
        return groupFolder();
    };
    knowOnly("ada", "7");
    ASSERT_TRUE(logIn());
    settings->setValue("OSD_Username_key"_S, "ada"_S);  // as hosts do once a pilot is in
    settings->setValue("OSD_Password_key"_S, "secret"_S);
    // Upper and lower case make no difference to whose groups these are.
    EXPECT_EQ(groupWithoutNetwork("ADA"_S), "7-club");
    EXPECT_EQ(groupWithoutNetwork("bob"_S), "none");
    EXPECT_EQ(groupWithoutNetwork("ada"_S), "7-club") << "hidden, not deleted";
    settings->removeValue("cloudUserNames"_S);
    start();
    // A refusal, unlike silence, hides the groups even from the name they belong to. They come
    // back once the server is merely silent.
    answer(login, R"({"result": "nok", "error": "wrong password"})");
    EXPECT_FALSE(logIn());
    EXPECT_EQ(groupFolder(), "none");
    EXPECT_EQ(groupWithoutNetwork("ada"_S), "7-club") << "the settings are those of an earlier version";

    // Ada gives up while a server is slow, and Bob gets the tablet.
    for (const std::string& slow : {login, exchange, logout, session}) {
        knowOnly("ada", "7");
        setSlow(slow, true);
        // Earlier rounds have already asked this path, so her request shows as a growing count.
        const std::size_t before = requests(slow).size();
        std::atomic<bool> isOver = false;
        std::thread adas([&] {
            // A thread of its own needs its own pool for autoreleased objects.
            const BaseAutoreleaseInstance pool;
            if (slow == exchange) services->setAccessToken("secret-ada"_S, "exchange"_S);
            // Only where the logout is slow has her login ended before Bob comes, and it succeeds.
            // In the other rounds he overtakes it, and it must return false.
            EXPECT_EQ(slow == exchange ? services->login() : logIn(), slow == logout) << slow;
            if (slow == logout) services->logout();
            isOver = true;
        });
        // EXPECT and not ASSERT up to the join: returning with a joinable thread would end the
        // process.
        EXPECT_TRUE(eventually([&] { return requests(slow).size() > before; }));
        // Her answer was picked when her request came, and she goes on waiting for it. Bob's
        // requests to the same path are answered at once, and as his.
        setSlow(slow, false);
        knowOnly("bob", "8");
        EXPECT_TRUE(logIn("bob"_S));
        // Checked before her wait is ended: he got in while she was still hanging.
        EXPECT_FALSE(isOver) << "Bob has waited for Ada's answer";
        endWaiting();
        // Her late answer has been dealt with after this, so the checks below show that it changed
        // nothing of Bob's.
        adas.join();
        EXPECT_STREQ(orEmpty(services->getUserName())->utf8(), "bob") << slow;
        EXPECT_EQ(services->getState(), State::LoggedIn);
        EXPECT_THAT(requests(session).back(), HasSubstr(R"("login":"bob")"));
        EXPECT_EQ(groupFolder(), "8-club");
    }

    EXPECT_EQ(groupWithoutNetwork("club@x.org"_S), "none") << "an address that is not Bob's alone";
    EXPECT_EQ(groupWithoutNetwork("bob"_S), "8-club");
    knowOnly("ada", "7");
    // Ada gets into the services, but the stored groups are Bob's since his session, and the cloud
    // doesn't give her own.
    answer(session, "");
    EXPECT_TRUE(logIn("ada"_S));
    EXPECT_EQ(groupFolder(), "none");

    for (const std::string& path : {logout, exchange}) answer(path, "");
    EXPECT_FALSE(services->logout());
    const std::size_t logins = requests(login).size();
    services->setAccessToken("secret-carl"_S, "exchange"_S);
    // Setting Carl's access token ends her session, although the server never confirmed the
    // logout; the call fails without a request.
    EXPECT_EQ(services->callMethodWithParams("m"_S, nullptr), nullptr);
    EXPECT_TRUE(requests("/WS/m").empty()) << "Ada's session has ended at once";
    // Twice, because the second attempt no longer has an access token to try and could fall back
    // on her name.
    EXPECT_FALSE(services->login() || services->login());
    EXPECT_EQ(requests(login).size(), logins) << "nothing of Ada's was sent";
}

TEST_F(Cloud, AfterARestartWithoutANetworkNobodyGetsTheGroupsOfAnother) {
    ASSERT_TRUE(logIn());
    for (const char* path : {"/WS/auth/login", "/WS/exchange", "/cloud/getCloudSession"}) answer(path, "");
    start();
    // Bob's name alone hides Ada's groups; no server has confirmed who he is.
    services->setCredentials("bob"_S, "secret"_S);
    cloud->setCloudEnabled(true, true);
    EXPECT_EQ(groupFolder(), "none");
    // Bob never got in, so after another restart the stored user is still Ada.
    start();
    cloud->setCloudEnabled(true, true);
    EXPECT_EQ(groupFolder(), "7-club") << "nobody else has come";
    start();
    services->setAccessToken("secret-of somebody"_S, "exchange"_S);
    EXPECT_FALSE(services->login());
    EXPECT_EQ(groupFolder(), "none");
    // "secret-token" came with Ada's login, so it is recognised as hers without a network; the
    // other token belongs to nobody known.
    for (BaseString* kept : {"secret-of somebody"_S, "secret-token"_S}) {
        start();
        services->setToken(kept);
        EXPECT_FALSE(services->login());
        EXPECT_EQ(groupFolder(), kept->isEqual("secret-token"_S) ? "7-club" : "none");
    }
}

TEST_F(Cloud, AChosenGroupCountsWhileTheUserHasIt) {
    const auto logInWithGroups = [this](const char* groups) {
        answer("/cloud/getCloudSession",
               R"({"result": "ok", "sessionid": "secret", "userid": 7, "groups": [)" + std::string(groups) + "]}");
        // The first logout succeeds without a session, so the helper also serves for the first
        // login.
        return services->logout() && logIn() ? groupFolder() : "not logged in";
    };
    constexpr char both[] = R"({"id": 3, "name": "club"}, {"id": 4, "name": "school"})";
    // With two groups and no choice none is current. A single one is taken by itself, as "school"
    // is below.
    EXPECT_EQ(logInWithGroups(both), "none");
    cloud->setCurrentCloudGroup("club"_S, true);
    EXPECT_EQ(logInWithGroups(both), "7-club");
    EXPECT_EQ(logInWithGroups(R"({"id": 4, "name": "school"})"), "7-school");
    EXPECT_EQ(logInWithGroups(""), "none");
    // The choice of "club" has outlasted two logins without that group.
    EXPECT_EQ(logInWithGroups(both), "7-club");
}

TEST_F(Cloud, AnUpdateEndsWhenAnotherPilotLogsIn) {
    publish(Dict("routes"_S, Array(entry("ada.rte", "hers"))));
    ASSERT_TRUE(logIn());
    // Ada's updater is retained and already listens for downloads when Bob logs in.
    const Retained updater = cloud->updaterForGroup("club"_S, true, false, true);
    NotificationCenter::subscribeLambda(retain(updater.get()), notification::cloudItemDownloaded, {});
    // An empty package for Bob, so that his own login has nothing to fetch or remove.
    publish(Dict());
    answer("/cloud/getCloudSession",
           R"({"result": "ok", "sessionid": "secret-bob", "userid": 8, "groups": [{"id": 3, "name": "club"}]})");
    ASSERT_TRUE(logIn("bob"_S));
    // Bob's login may have sent a report of its own, so only a further one would count against
    // Ada's updater.
    const std::size_t reports = requests("/cloud/setMemberDataPackage").size();

    bool hasArrived = false;
    hear(notification::cloudItemDownloaded, [&](NotificationMessage&) { hasArrived = true; });
    queue->addDownloadRequest(server.url("/files/hers"), "hers"_S, str(md5("hers")), Dict("cloudGroup"_S, "club"_S));
    ASSERT_TRUE(runsUntil([&] { return hasArrived; }));
    // Her file must go neither into the folder that is current now nor into the one she had.
    EXPECT_EQ(contentOf("routes/.cloud/8-club/ada.rte") + contentOf("routes/.cloud/7-club/ada.rte"),
              "(missing)(missing)");
    EXPECT_EQ(requests("/cloud/setMemberDataPackage").size(), reports);
}

TEST_F(Cloud, APackageIsNotComparedWithTheFilesOfTheNextPilot) {
    writeFile("routes/.cloud/8-club/bobs.rte", "his");
    publish(Dict());
    ASSERT_TRUE(logIn());
    answer("/cloud/getCloudSession",
           R"({"result": "ok", "sessionid": "secret-bob", "userid": 8, "groups": [{"id": 3, "name": "club"}]})");
    // Set after Ada's login, so that the change of pilot falls into the comparison below. Against
    // her empty package Bob's route would look like a file to remove.
    folders->whileComparing = [this] { EXPECT_TRUE(logIn("bob"_S)); };
    EXPECT_EQ(cloud->updaterForGroup("club"_S, true, false, true), nullptr);
}

TEST_F(Cloud, ASessionThatHasExpiredIsOpenedAnew) {
    ASSERT_TRUE(logIn());
    publish(Dict("routes"_S, Array(entry("new.rte", "new"))));
    // Refused once: the cloud opens a second session and repeats its question, which then gets the
    // package.
    answerOnce("/cloud/getGroupDataPackage", R"({"result": "nok", "error": "not_authenticated"})");
    EXPECT_EQ(cloud->updateAllGroups(false, false, false)->count(), 1u) << "the question was asked again";
    EXPECT_TRUE(cloud->isSessionOpen());
    EXPECT_EQ(requests("/cloud/getCloudSession").size(), 2u);

    // Refused every time: one more session is opened, the third, and then the call gives up and
    // leaves the session closed.
    answer("/cloud/setDeviceOutOfSync", R"({"result": "nok", "error": "not_authenticated"})");
    EXPECT_FALSE(cloud->setDeviceOutOfSync("club"_S, true));
    EXPECT_FALSE(cloud->isSessionOpen());
    EXPECT_EQ(requests("/cloud/getCloudSession").size(), 3u);
    EXPECT_TRUE(cloud->getCloudSession());
}

TEST_F(Cloud, APackageIsInStepWithItsNewestUploadsAndWithoutFolders) {
    // The route in the subfolder is named by no package, yet the removals must stay empty.
    for (const char* path : {"documents/.cloud/7-club/Agadir/1.pdf", "routes/.cloud/7-club/Nadir/mine.rte"})
        writeFile(path, "1");
    BaseDictionary *former = entry("a.rte", "old"), *latest = entry("a.rte", "new");
    former->dictionaryForKey("metadata"_S)->setObjectForKey(1000, "timestamp"_S);
    latest->dictionaryForKey("metadata"_S)->setObjectForKey(2000, "timestamp"_S);
    // Both orders of the list, so that the timestamp decides and not the place: 2000 beats 1000,
    // and a.rte holds "new".
    for (BaseArray* routes : {Array(former, latest), Array(latest, former)}) {
        // Two documents of one name in different folders are two files, of which only the one in
        // Agadir is there at first.
        publish(Dict("routes"_S, routes, "documents"_S, Array(entry("1.pdf", "1", "Agadir"), entry("1.pdf", "1"))));
        ASSERT_TRUE(logIn());
        OrbelkCloudDataPackageUpdater* updater = cloud->updaterForGroup("club"_S, true, false, false);
        ASSERT_TRUE(updater);
        EXPECT_EQ(updater->removals->count(), 0u);
        if (updater->downloads->count() > 0) apply(updater);
        EXPECT_EQ(contentOf("routes/.cloud/7-club/a.rte"), "new");
        EXPECT_EQ(cloud->updaterForGroup("club"_S, true, false, false)->pendingChangesCount(), 0);
    }
}

TEST_F(Cloud, AnInstalledDocumentIsFoundAgainHoweverItsFolderIsSpelled) {
    // Five spellings of a folder: the root, slashes around it, a leading dot, a doubled slash and
    // a backslash.
    publish(Dict("documents"_S, Array(entry("1.pdf", "1", "/"), entry("2.pdf", "2", "/a/"), entry("3.pdf", "3", "./b"),
                                      entry("4.pdf", "4", "c//d"), entry("5.pdf", "5", "e\\f"))));
    ASSERT_TRUE(logIn());
    apply(cloud->updaterForGroup("club"_S, true, false, false));
    OrbelkCloudDataPackageUpdater* again = cloud->updaterForGroup("club"_S, true, false, false);
    // If the stored path and the package's spelling were compared as they stand, an installed file
    // could look both superfluous and absent. All five are recognised, so nothing is pending.
    EXPECT_EQ(again->localItems->count(), 5u);
    EXPECT_EQ(again->pendingChangesCount(), 0);
    EXPECT_TRUE(eventually([&] { return !requests("/cloud/setMemberDataPackage").empty(); }));
}

TEST_F(Cloud, MethodsGiveTheirResultOrAnError) {
    const auto call = [&] {
        // Shows whether a call has set an error at all: the reply "{}" yields neither a value nor
        // an error.
        BaseString* error = "untouched"_S;
        BaseObject* result = services->callMethodWithParams("m"_S, Dict(), "value"_S, &error);
        return std::string((result ? castToBaseString(result) : error)->view());
    };
    EXPECT_EQ(call(), "error_not_logged_in");
    ASSERT_TRUE(logIn());
    // The last reply starts with a UTF-8 byte order mark, which must not keep the JSON after it
    // from being read.
    const struct {
        const char *reply, *outcome;
    } cases[] = {
        {R"({"result": "ok", "value": "v", "token": "secret"})", "v"},
        {R"({"result": "nok", "error": "expired"})", "expired"},
        {R"({"result": "nok"})", "server_returned_error"},
        {"{}", "untouched"},
        {"?", "response_error_server"},
        {"\xEF\xBB\xBF{\"result\": \"ok\", \"value\": \"marked\"}", "marked"},
    };
    for (const auto& c : cases) {
        answer("/WS/m", c.reply);
        EXPECT_EQ(call(), c.outcome);
    }
    // The session id is "secret session"; the server's record drops the blank. An error such as
    // "expired" has not cost the session, as the calls after it still carry the id.
    EXPECT_THAT(requests("/WS/m"), testing::Each(R"({"sessionID":"secretsession"})"));
    // In a URL the same blank goes out as %20, and the path is matched together with its query.
    answer("/WS/list/?sessionid=secret%20session", R"({"data": 5})");
    EXPECT_EQ(intValueOfObject(services->getDataWithSession("list/"_S)), 5);
    EXPECT_EQ(services->getDataWithSession("missing"_S), nullptr);
}

TEST_F(Cloud, TheSessionIsAskedForByNameAlsoAfterANetworkFailure) {
    // The services never log in here. The cloud session is asked for with the name and password
    // from the settings, which are still empty at this point.
    EXPECT_FALSE(cloud->getCloudSession());
    EXPECT_EQ(cloud->getState(), CloudSessionState::NoCredentials);
    BaseDeviceIdentifier::sharedInstance()->identity->setObjectForKey("d1"_S,
                                                                      "app_uniqueId"_S);  // or no password is kept
    settings->setValue("OSD_Username_key"_S, "ada"_S);
    settings->setValue("OSD_Password_key"_S, "secret"_S);
    settings->setValue("userid"_S, 7);
    // First silence, then a refusal, then success: neither failure may keep the next attempt from
    // sending the name again.
    answer("/cloud/getCloudSession", "");
    EXPECT_FALSE(cloud->getCloudSession());
    EXPECT_EQ(cloud->getState(), CloudSessionState::Unreachable);
    answer("/cloud/getCloudSession", R"({"result": "nok"})");
    EXPECT_FALSE(cloud->getCloudSession());
    EXPECT_EQ(cloud->getState(), CloudSessionState::Refused);
    answer("/cloud/getCloudSession", R"({"result": "ok", "groups": [{"id": 3, "name": "club", "test_dp_id": 9}]})");
    EXPECT_TRUE(cloud->getCloudSession());
    EXPECT_THAT(requests("/cloud/getCloudSession"), testing::Each(HasSubstr(R"("login":"ada")")));

    // The group's "test_dp_id" gives it a second package under the name "club - TEST". It is asked
    // for with the id 3 of the group itself and "test" as the kind.
    EXPECT_FALSE(cloud->getGroupDataPackage("club - TEST"_S, false)->hasData());
    EXPECT_THAT(requests("/cloud/getGroupDataPackage"),
                Contains(R"({"data_package":"test","device_id":"d1","group_id":3})"));
    // Switching the cloud off reports the device alone, without a group or a session.
    cloud->setCloudEnabled(false, true);
    EXPECT_THAT(requests("/cloud/setDeviceOutOfSync"), ElementsAre(R"({"device_id":"d1"})"));
}

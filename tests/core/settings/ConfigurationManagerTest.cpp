#include "core/settings/ConfigurationManager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/settings/BaseDeviceIdentifier.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"
#include "fixtures/killWhileWriting.h"
#include "platform/file_lock.h"

namespace {

class ConfigurationManagerTest : public testing::Test {
protected:
    Retained<ConfigurationManager> open() { return makeRetained<ConfigurationManager>(str(folder.path())); }
    BaseDictionary* fileOf(std::string_view name) {
        BaseBuffer* bytes = BaseFile::contentsAtPath(str(folder.path(name)));
        return orEmpty(castToBaseDictionary(JSONParser::parseJSON(bytes, false)));
    }
    /// Stores settings for another level, as the administrator's tool does.
    void prepare(const char* level, BaseString* key, BaseObject* value, bool allowOverride) {
        BaseFile::createDirectoryAtPath(str(folder.path(level)), true);
        const auto group = makeRetained<SettingsGroup>(str(folder.path(level) + std::string("/camera.json")), [] {});
        group->setValue(value, key, allowOverride);
        ASSERT_TRUE(group->saveIfModified());
    }

    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
};

class Observer : public Object<"Observer"> {
public:
    void changed(ConfigurationMessage& message) { record(message.keyPath, message.value, int(message.changeType)); }
    void configurationChanged(BaseString* key, BaseObject* value, int change) override { record(key, value, change); }
    void record(BaseString* key, BaseObject* value, int change) {
        changes.push_back(formatted("%S=%@ (%d)", key, value, change)->utf8());
        ++count;
    }
    std::vector<std::string> changes;
    std::atomic<int> count = 0;
};

}  // namespace

TEST_F(ConfigurationManagerTest, SettingsAreThereAtTheNextStart) {
    open()->setValue("camera.distance"_S, 1.5);
    auto settings = open();
    settings->setValue("elevationGraph"_S, false);
    settings->setValue("a.b.c"_S, "last part"_S);
    settings->setValue("routes/alps.color"_S, "red"_S);
    EXPECT_EQ(settings->getDoubleValue("camera.distance"_S), 1.5);
    EXPECT_TRUE(settings->saveChanges());
    EXPECT_EQ(fileOf("user/camera.json")->dictionaryForKey("distance"_S)->doubleForKey("value"_S), 1.5);
    EXPECT_TRUE(fileOf("user/default.json")->containsKey("elevationGraph"_S));
    EXPECT_TRUE(fileOf("user/default.json")->containsKey("c"_S));
    EXPECT_TRUE(fileOf("user/routes/alps.json")->containsKey("color"_S));
}

TEST_F(ConfigurationManagerTest, ListsTheRecordsOfTheUsersGroups) {
    prepare("admin", "tilt"_S, boxed(30), true);
    open()->setValue("camera.distance"_S, 1.5);
    auto settings = open();
    settings->setValue("map.maptype"_S, 2);
    EXPECT_EQ(settings->getIntValue("camera.tilt"_S), 30);
    EXPECT_EQ(settings->getAllSettings()->dictionaryForKey("distance"_S)->doubleForKey("value"_S), 1.5);
    BaseArray* keys = settings->getAllKeyPaths();
    EXPECT_LT(keys->indexOfObject("distance"_S), keys->indexOfObject("maptype"_S));
    EXPECT_TRUE(keys->containsObject("maptype"_S));
    EXPECT_FALSE(keys->containsObject("tilt"_S) || keys->containsObject("checksum"_S));
}

TEST_F(ConfigurationManagerTest, ChangesReachTheDiskByThemselves) {
    auto settings = open();
    settings->setValue("camera.distance"_S, 2);
    EXPECT_TRUE(eventually([&] { return fileOf("user/camera.json")->containsKey("distance"_S); }));
}

TEST_F(ConfigurationManagerTest, NoChangeIsLostWhileOthersAreSaved) {
    constexpr int changes = 200;
    const auto keyOf = [](int thread) { return formatted("camera.%d", thread); };
    {
        auto settings = open();
        inParallel(4, [&](int thread) {
            for (int i = 1; i <= changes; ++i) {
                BaseAutoreleaseInstance turn;
                settings->setValue(keyOf(thread), i);
                EXPECT_EQ(settings->getIntValue(keyOf(thread)), i);
                EXPECT_TRUE(i % 20 != thread || settings->saveChanges());
            }
        });
    }
    auto settings = open();
    for (int thread = 0; thread < 4; ++thread) EXPECT_EQ(settings->getIntValue(keyOf(thread)), changes);
}

TEST_F(ConfigurationManagerTest, MissingSettingsHaveDefaults) {
    auto settings = open();
    EXPECT_TRUE(settings->getBoolValue("notamsOnMap"_S));
    EXPECT_FALSE(settings->hasValue("notamsOnMap"_S));
    EXPECT_EQ(settings->getIntegerValue("zonesFilteredMask"_S), 2998861854);
    EXPECT_TRUE(std::isnan(settings->getDoubleValue("kQNHLatKey"_S)));
    EXPECT_FALSE(settings->getBoolValue("unheard.of"_S));
    EXPECT_EQ(settings->getDoubleValue("unheard.of"_S, 7), 7);
    ConfigurationManager::setDefaultValue("service.url"_S, "https://example.invalid"_S);
    EXPECT_TRUE(settings->getStringValue("service.url"_S));
}

TEST_F(ConfigurationManagerTest, StringsAreNoNumbers) {
    auto settings = open();
    settings->setValue("a"_S, "12"_S);
    EXPECT_EQ(settings->getIntValue("a"_S), 0);
    EXPECT_STREQ(settings->getStringValue("a"_S)->utf8(), "12");
    EXPECT_FALSE(settings->setDoubleValue("a"_S, std::numeric_limits<double>::quiet_NaN()));
    EXPECT_TRUE(settings->getStringValue("a"_S));

    LoggedMessages log;
    settings->setValue("notamsOnMap"_S, "yes"_S);
    EXPECT_TRUE(settings->getBoolValue("notamsOnMap"_S)) << "as before";
    settings->setValue("pilotInCommand"_S, 7);
    settings->setValue("pilotInCommand"_S, "Bob"_S);
    EXPECT_THAT(log.messages(),
                testing::ElementsAre("The setting notamsOnMap stays as it is: it must be a number",
                                     "The setting pilotInCommand counts as missing: it must be a text"));
}

TEST_F(ConfigurationManagerTest, AHostMayWriteANumberInQuotationMarksOrWithAUnit) {
    auto settings = open();
    constexpr BaseString *limit = "auto_cached_size_limit"_S, *altitude = "zonesAlt"_S;
    EXPECT_TRUE(settings->setValue(limit, "20000000000"_S));
    for (BaseObject* wrong : {boxed(-1), boxed(true)})
        EXPECT_FALSE(settings->setValue(limit, wrong)) << "it would delete all tiles";
    EXPECT_EQ(settings->getIntegerValue(limit), 20'000'000'000);
    settings->setValue(altitude, BaseNumber::numberWithDouble(1524, unitKind::Distance));
    EXPECT_EQ(settings->getIntValue(altitude), 5000);
    settings->setValue(altitude, -1);
    EXPECT_EQ(settings->getIntValue(altitude), -1);
    settings->setValue("darkMode"_S, "true"_S);
    EXPECT_TRUE(settings->getBoolValue("darkMode"_S));
    settings->setValue("hosts.own"_S, "0042"_S);
    EXPECT_STREQ(settings->getStringValue("hosts.own"_S)->utf8(), "0042");
}

TEST_F(ConfigurationManagerTest, TheAdministratorMayForbidChanges) {
    prepare("admin", "distance"_S, "far"_S, false);
    prepare("system", "tilt"_S, "flat"_S, true);
    auto settings = open();
    EXPECT_FALSE(settings->setValue("camera.distance"_S, "near"_S));
    EXPECT_STREQ(settings->getStringValue("camera.distance"_S)->utf8(), "far");
    EXPECT_TRUE(settings->setValue("view.distance"_S, "near"_S));

    EXPECT_TRUE(settings->setValue("camera.tilt"_S, "steep"_S));
    EXPECT_STREQ(settings->getStringValue("camera.tilt"_S)->utf8(), "steep");
    settings->removeValue("camera.tilt"_S);
    EXPECT_STREQ(settings->getStringValue("camera.tilt"_S)->utf8(), "flat");
}

TEST_F(ConfigurationManagerTest, ObserversHearOfEveryChange) {
    auto settings = open();
    const auto observer = makeRetained<Observer>(), silent = makeRetained<Observer>();
    settings->addObserver(observer.get(), "camera.distance"_S, &Observer::changed);
    settings->addObserver(silent.get(), "camera.distance"_S);
    {
        const auto shortLived = makeRetained<Observer>();
        settings->addObserver(shortLived.get(), "camera.distance"_S);
    }
    settings->setValue("camera.distance"_S, 1);
    settings->setValue("camera.distance"_S, 1);
    settings->setValue("camera.tilt"_S, 5);
    settings->setValue("camera.distance"_S, 2);
    settings->removeObserver(silent, "camera.distance"_S);
    settings->removeValue("camera.distance"_S);
    settings->removeValue("camera.distance"_S);
    EXPECT_THAT(observer->changes, testing::ElementsAre("distance=1 (1)", "distance=2 (4)", "distance=(null) (2)"));
    EXPECT_THAT(silent->changes, testing::ElementsAre("distance=1 (1)", "distance=2 (4)"));
}

TEST_F(ConfigurationManagerTest, AnObserverThatIsRemovedHearsNothingOfWhatStillWaits) {
    setMainThread();
    auto settings = open();
    const auto observer = makeRetained<Observer>();
    settings->addObserver(observer.get(), "camera.distance"_S, &Observer::changed, NotifyMainThread);
    std::thread([&] { settings->setValue("camera.distance"_S, 1); }).join();
    settings->removeObserver(observer, "camera.distance"_S);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_TRUE(observer->changes.empty());
}

TEST_F(ConfigurationManagerTest, AnObserverThatThrowsKeepsNobodyElseFromHearing) {
    auto settings = open();
    const auto broken = makeRetained<Observer>(), observer = makeRetained<Observer>();
    settings->addObserver(broken.get(), "camera.distance"_S, [](ConfigurationMessage&) { throw 1; });
    settings->addObserver(observer.get(), "camera.distance"_S);
    EXPECT_THROW(settings->setValue("camera.distance"_S, 1), int);
    EXPECT_THAT(observer->changes, testing::ElementsAre("distance=1 (1)"));
}

TEST_F(ConfigurationManagerTest, ProgramsThatShareAFolderKeepEachOthersSettings) {
    auto one = open(), other = open();
    const auto observer = makeRetained<Observer>();
    one->addObserver(observer.get(), "camera.tilt"_S);
    for (auto* settings : {one.get(), other.get()}) settings->setValue("camera.distance"_S, 1);
    EXPECT_TRUE(one->saveChanges() && other->saveChanges());
    other->setValue("camera.tilt"_S, 5);
    other->removeValue("camera.distance"_S);
    EXPECT_TRUE(other->saveChanges());

    one->setValue("camera.zoom"_S, 7);
    EXPECT_TRUE(one->saveChanges());
    EXPECT_TRUE(eventually([&] { return observer->count == 1; }));
    EXPECT_THAT(observer->changes, testing::ElementsAre("tilt=5 (1)"));
    for (const auto& settings : {one, open()}) {
        EXPECT_EQ(settings->getIntValue("camera.tilt"_S), 5);
        EXPECT_EQ(settings->getIntValue("camera.zoom"_S), 7);
        EXPECT_FALSE(settings->hasValue("camera.distance"_S));
    }
}

TEST_F(ConfigurationManagerTest, SettingsThatCannotBeReadAtTheStartComeLater) {
    open()->setValue("map.server"_S, "https://example.invalid"_S);
    BaseString *file = str(folder.path("user/map.json")), *aside = str(folder.path("aside"));
    ASSERT_TRUE(BaseFile::movePath(file, aside));
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(file, false)) << "what can't be read either";

    auto settings = open();
    EXPECT_FALSE(settings->getStringValue("map.server"_S));
    settings->setValue("map.night"_S, true);
    EXPECT_FALSE(settings->saveChanges());
    ASSERT_TRUE(BaseFile::deleteFile(file) && BaseFile::movePath(aside, file));
    EXPECT_TRUE(eventually([&] { return settings->getStringValue("map.server"_S) != nullptr; }));
    EXPECT_TRUE(settings->saveChanges());
    EXPECT_TRUE(fileOf("user/map.json")->containsKey("server"_S));
    EXPECT_TRUE(fileOf("user/map.json")->containsKey("night"_S));
}

TEST_F(ConfigurationManagerTest, AFileThatIsLostWhileProgramsShareItCostsNoneOfThemWhatItKnows) {
    const auto keyOf = [](int number) { return formatted("map.%d", number); };
    constexpr int count = 50;
    for (const bool isDeleted : {false, true}) {
        auto one = open(), other = open();
        for (int i = 0; i < count; ++i) one->setValue(keyOf(i), 1);
        ASSERT_TRUE(one->saveChanges());
        other->setValue("map.other"_S, 1);
        ASSERT_TRUE(other->saveChanges());
        one->setValue(keyOf(0), 2);
        ASSERT_TRUE(one->saveChanges());

        BaseString* file = str(folder.path("user/map.json"));
        if (isDeleted)
            BaseFile::deleteFile(file);
        else
            BaseFile::writeStringToFile(file, "{"_S);
        auto later = open();
        later->setValue("map.later"_S, 1);
        EXPECT_TRUE(later->saveChanges());
        other->setValue("map.other"_S, 3);
        EXPECT_TRUE(other->saveChanges());
        one->setValue("map.one"_S, 1);
        EXPECT_TRUE(one->saveChanges());

        for (const auto& settings : {one, open()}) {
            EXPECT_EQ(settings->getIntValue(keyOf(0)), 2) << "the newest value, which the other hadn't seen";
            for (int i = 1; i < count; ++i) EXPECT_EQ(settings->getIntValue(keyOf(i)), 1);
            EXPECT_EQ(settings->getIntValue("map.other"_S), 3);
            for (BaseString* key : {"map.later"_S, "map.one"_S}) EXPECT_EQ(settings->getIntValue(key), 1);
        }
        BaseFile::deleteFile(file);
    }
}

TEST_F(ConfigurationManagerTest, OneFileThatCannotBeWrittenKeepsNoOtherWaiting) {
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(str(folder.path("user/map.json")), true)) << "which no file replaces";
    auto settings = open();
    settings->setValue("map.night"_S, true);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 1; i <= 6; ++i) {
        settings->setValue("camera.distance"_S, i);
        ASSERT_TRUE(eventually([&] {
            const BaseAutoreleaseInstance turn;
            return fileOf("user/camera.json")->dictionaryForKey("distance"_S)->intForKey("value"_S) == i;
        }));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST_F(ConfigurationManagerTest, AProgramThatHangsWithTheLockKeepsAllSettingsWaitingOnlyOnce) {
    auto settings = open();
    const platform::FileLock ofAnotherProgram(folder.path("user/.lock"));
    for (int i = 0; i < 6; ++i) settings->setValue(formatted("group%d.key", i), 1);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(settings->saveChanges());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    EXPECT_TRUE(fileOf("user/group5.json")->containsKey("key"_S));
}

TEST_F(ConfigurationManagerTest, WhatAnObserverOwnsMayTurnToTheSettingsWhenItDies) {
    class Guest : public Object<"Guest"> {
    public:
        explicit Guest(ConfigurationManager* settings) : settings(settings) {}
        ~Guest() override { settings->removeObserver(settings, "camera.distance"_S); }
        ConfigurationManager* const settings;
    };
    auto settings = open();
    const auto observe = [&](Observer* observer) {
        settings->addObserver(observer, "camera.distance"_S,
                              [guest = makeRetained<Guest>(settings.get())](ConfigurationMessage&) {});
    };
    const auto observer = makeRetained<Observer>();
    observe(observer);
    settings->removeObserver(observer, "camera.distance"_S);
    observe(makeRetained<Observer>().get());
    EXPECT_TRUE(settings->setValue("camera.distance"_S, 1)) << "which forgets the observer that died";
}

TEST_F(ConfigurationManagerTest, AFileEditedByHandIsDiscardedUnlessItIsMeantToBe) {
    const std::string record = "{\"ip\": {\"value\": \"10.0.0.1\"}}";
    BaseFile::createDirectoryAtPath(str(folder.path("user")), false);
    BaseFile::writeStringToFile(str(folder.path("user/xplane.json")), str(record));
    BaseFile::writeStringToFile(str(folder.path("user/sensors.json")), str(record));
    auto settings = open();
    EXPECT_TRUE(settings->getStringValue("xplane.ip"_S));
    EXPECT_FALSE(settings->getStringValue("sensors.ip"_S));
}

TEST_F(ConfigurationManagerTest, PasswordsAreNeverStoredInTheClear) {
    auto settings = open();
    settings->setValue("cloud.PasswordOld"_S, "geheim"_S);
    EXPECT_STREQ(settings->getStringValue("cloud.PasswordOld"_S)->utf8(), "") << "nobody told who the application is";

    auto* identity = BaseDeviceIdentifier::sharedInstance()->identity.get();
    identity->setObjectForKey("app 1"_S, "app_uniqueId"_S);
    settings->setValue("cloud.PasswordNew"_S, "geheim"_S);
    EXPECT_STREQ(settings->getStringValue("cloud.PasswordNew"_S)->utf8(), "geheim");
    EXPECT_TRUE(settings->saveChanges());
    EXPECT_FALSE(fileOf("user/cloud.json")->dictionaryForKey("PasswordOld"_S)->containsKey("value"_S));
    EXPECT_STRNE(fileOf("user/cloud.json")->dictionaryForKey("PasswordNew"_S)->stringForKey("value"_S)->utf8(),
                 "geheim");
    identity->removeAllObjects();
}

TEST(KilledWriter, LeavesSettingsReadable) {
    killWhileWriting(
        [](const std::string& folder) {
            static int count = 0;
            static const auto settings = makeRetained<ConfigurationManager>(str(folder));
            BaseAutoreleaseInstance pool;
            ++count;
            // Both settings always change together; the group must never come back empty or half.
            settings->setValue("flight.text"_S, std::string(static_cast<std::size_t>(count % 5000), 'x'));
            settings->setValue("flight.started"_S, true);
            settings->saveChanges();
        },
        [](const std::string& folder) {
            BaseAutoreleaseInstance pool;
            const auto settings = makeRetained<ConfigurationManager>(str(folder));
            EXPECT_TRUE(settings->getBoolValue("flight.started"_S));
            EXPECT_TRUE(settings->getStringValue("flight.text"_S));
            EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder + "/user/flight.json.damaged")));
        });
}

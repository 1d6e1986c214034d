#include "core/remote/BaseRPC.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseAsyncLambda.h"
#include "fixtures/eventually.h"

namespace {

class Lamp : public Object<"Lamp"> {
public:
    explicit Lamp(int brightness) : brightness(brightness) {}
    int getBrightness() const { return brightness; }
    bool dim(int steps, bool gently, BaseArray* colours) {
        brightness -= steps;
        colours->addObject("changed"_S);
        return gently && colours->count() == 1;
    }
    void label(BaseString*) {}

    int brightness;
};

class Torch : public Object<"Torch"> {
public:
    double getBrightness(double distance) const { return 1 / distance; }
};

const RemoteClass<Lamp> remoteLamp{
    {"Lamp(int brightness)", [](int brightness) { return make<Lamp>(brightness); }, describe::ByReference},
    {"int getBrightness()", &Lamp::getBrightness},
    {"bool dim(int steps, bool gently=true, BaseArray* colours=[])", &Lamp::dim},
    {"void label(BaseString* text)", &Lamp::label},
    {"static Lamp* broken()", []() -> Lamp* { throwException("no current"_S); }},
};
const RemoteClass<Torch> remoteTorch{{"double getBrightness(double distance)", &Torch::getBrightness}};

std::string call(std::string_view target, std::string_view method, std::string_view arguments = "") {
    return BaseRPC::callRPC(str(target), str(method), str(arguments))->utf8();
}

}  // namespace

TEST(BaseRPC, APeerMakesAnObjectUsesItAndGivesItBack) {
    BaseAutoreleaseInstance pool;
    const std::string lamp = call("", "new Lamp", "[70]");
    EXPECT_THAT(lamp, testing::StartsWith("\"\\u001BOBJ(0x"));
    EXPECT_EQ(call(lamp, "getBrightness"), "70");
    EXPECT_EQ(call(lamp, "Lamp::getBrightness", "[]"), "70");
    EXPECT_EQ(call(lamp, "getClass"), "\"Lamp\"");
    EXPECT_EQ(call(lamp, "isEqual", lamp), "true");

    EXPECT_EQ(call(lamp, "retain"), "null");
    EXPECT_EQ(call(lamp, "release"), "null");
    EXPECT_EQ(call(lamp, "release"), "null");
    EXPECT_THAT(call(lamp, "release"), testing::StartsWith("ERROR: "));
    EXPECT_EQ(call(lamp, "getBrightness"), "ERROR: No matching method 'getBrightness' out of 2 candidates");
}

TEST(BaseRPC, MissingArgumentsHaveTheirDeclaredValue) {
    BaseAutoreleaseInstance pool;
    const std::string lamp = call("null", "new Lamp", "70");
    EXPECT_EQ(call(lamp, "dim", "5"), "true");
    EXPECT_EQ(call(lamp, "dim", "[5]"), "true") << "an earlier call changed the default array";
    EXPECT_EQ(call(lamp, "dim", "[5, false]"), "false");
    EXPECT_EQ(call(lamp, "getBrightness"), "55");
    call(lamp, "release");
}

TEST(BaseRPC, FaultsAreTold) {
    BaseAutoreleaseInstance pool;
    const std::string lamp = call("", "new Lamp", "[70]");
    const struct {
        std::string target;
        const char *method, *arguments, *result;
    } cases[] = {
        {lamp, "explode", "", "ERROR: Method 'explode' not found"},
        {lamp, "explode(\"secret\")", "", "ERROR: Method 'explode' not found"},
        {lamp, "Foo::label", "", "ERROR: Method 'void label(BaseString* text)' belongs to Lamp class, not Foo"},
        {"", "label", "[null]", "ERROR: Method 'void label(BaseString* text)' is not static and requires an object"},
        {"", "new Lamp", "[1, 2]", "ERROR: Method 'Lamp(int brightness)' called with 2 argument instead of 1"},
        {lamp, "dim", "",
         "ERROR: Method 'bool dim(int steps, bool gently=true, BaseArray* colours=[])' called with 0 "
         "argument instead of between 1 to 3"},
        {lamp, "dim", "[5", "ERROR: Malformed arguments '[5'"},
        {lamp, "label", "[null]", "null"},
    };
    for (const auto& c : cases) EXPECT_EQ(call(c.target, c.method, c.arguments), c.result);
    EXPECT_THAT(
        call("{}", "label", "[null]"),
        testing::StartsWith("ERROR: Object reference is not the correct type: expected Lamp, got BaseDictionary"));
    EXPECT_THAT(call(lamp, "label", "[5]"), testing::AllOf(testing::StartsWith("ERROR: "), testing::HasSubstr("cast")));
    EXPECT_THAT(call("", "broken"), testing::AllOf(testing::StartsWith("ERROR: "), testing::HasSubstr("no current")));
    call(lamp, "release");
}

TEST(BaseRPC, PeersReachTheClassesOfTheFoundation) {
    std::vector<std::string_view> names;
    for (const auto& info : rpc::registeredClasses()) names.push_back(info.name);
    EXPECT_THAT(names,
                testing::IsSupersetOf({"BaseDate", "BaseDeviceIdentifier", "BaseFile", "BaseMD5", "BaseMutableBuffer",
                                       "BaseObject", "ConfigurationManager", "NotificationCenter", "StoragePaths"}));
}

TEST(BaseRPC, APeerPostsANotificationAndWaits) {
    BaseAutoreleaseInstance pool;
    const auto lamp = makeRetained<Lamp>(1);
    NotificationCenter::subscribe(
        lamp.get(), "kLampTest"_S,
        [lamp = lamp.get()](NotificationMessage& message) { lamp->brightness = message.data->intForKey("to"_S); },
        NotifyNewThread);
    const std::string center = call("", "NotificationCenter::sharedInstance");
    EXPECT_EQ(call(center, "notify", R"(["kLampTest", {"to": 9}, null, true])"), "null");
    EXPECT_EQ(lamp->brightness, 9);
    EXPECT_EQ(call(center, "notify", R"(["kNobodyListens", null, null, true])"), "null");

    NotificationCenter::subscribe(
        lamp.get(), "kNextFrame"_S, [](NotificationMessage&) {}, NotifyMainThreadNextFrame);
    std::atomic<bool> hasPosted = false;
    const Retained<BaseAsyncLambda> server = BaseAsyncLambda::runAsync([&] {
        hasPosted = true;
        call(center, "notify", R"(["kNextFrame", null, null, true])");
        ADD_FAILURE() << "no frame has come";
    });
    EXPECT_TRUE(eventually([&] { return hasPosted.load(); }));
    EXPECT_TRUE(server->stopThread()) << "who waits can be stopped";
    call(center, "release");
}

/*
 * Checks the life of a sheet in the engine: choosing a theme, loading, failing, watching the file
 * and answering look-ups while another thread reloads. A change to the settings or the path is
 * announced at once but takes effect with the next loadStyle, which reports its outcome in a
 * second notification. Posts records both kinds as short lines, so that a test can compare the
 * exact sequence. Other tests cover the globals given to a sheet, the section cache, the layers
 * and the texture styles.
 */
#include <filesystem>
#include <mutex>

#include "StyleSheetFixture.h"
#include "core/notifications/NotificationCenter.h"
#include "core/text/Format.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/bytesOf.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

using VectorEngineLuaStyleTest = StyleSheetFixture;
using Lines = std::vector<std::string>;

/// What one engine has posted.
class Posts final : public Object<"Posts"> {
public:
    explicit Posts(VectorEngineLuaStyle* engine) {
        NotificationCenter::subscribeLambdaToNames(
            this, {notification::mapStyleChanged, notification::mapStyleReloaded},
            [this, engine](NotificationMessage& message) {
                // The notification centre is shared, so posts from other engines have to be left
                // out.
                if (message.sender() != engine) return;
                // A post without the key announces a change, and one with it reports how a load
                // ended.
                const char* what = !message.data->containsKey("success"_S) ? "changed"
                                   : message.data->boolForKey("success"_S) ? "loaded"
                                                                           : "failed";
                const std::lock_guard lock(mutex);
                lines.push_back(formatted("%s %s", what, message.data->stringForKey("theme"_S))->utf8());
            });
    }
    /// All since the last call.
    Lines take() {
        const std::lock_guard lock(mutex);
        // Leaves the list empty, so the next call starts afresh.
        return std::exchange(lines, {});
    }

private:
    // Guards lines, which the subscription appends to and take empties, possibly on different
    // threads.
    std::mutex mutex;
    Lines lines;
};

// The theme is handed back as the file of each section, so a test can read through file() which
// theme the sheet was given. It is nil until setTheme has run.
constexpr const char* themedSheet = R"(
    local M, theme = {}
    function M.setTheme(name, isLightVE) assert(isLightVE == false); theme = name end
    function M.getSectionStyle() return {file = theme} end
    return M)";

}  // namespace

TEST_F(VectorEngineLuaStyleTest, TheSettingsChooseTheThemeOfTheNextLoad) {
    loadSheet(themedSheet);
    auto* posts = make<Posts>(engine);
    const auto theme = [&] { return engine->firstStyle("any"_S)->file()->view(); };
    // Nothing has changed since the sheet was loaded, so this succeeds without a post.
    EXPECT_TRUE(engine->loadStyle());
    EXPECT_EQ(posts->take(), Lines{});

    settings->setValue(setting::darkMode, true);
    // The setting is already dark, but the styles remain those of the last load.
    EXPECT_EQ(theme(), "light");
    EXPECT_TRUE(engine->loadStyle());
    EXPECT_EQ(theme(), "dark");
    settings->setValue("map.maptype"_S, 2);
    EXPECT_TRUE(engine->loadStyle());
    // Map type 2 takes precedence over the dark mode that is still set.
    EXPECT_EQ(theme(), "satellite");
    EXPECT_EQ(posts->take(), (Lines{"changed dark", "loaded dark", "changed satellite", "loaded satellite"}));
}

TEST_F(VectorEngineLuaStyleTest, AFailedLoadLeavesNoStylesAndStaysFailed) {
    // The sheets fail at different points: while being parsed, by returning nothing, by an error
    // in setTheme, and by layers that are no table.
    for (const char* broken :
         {"return {", "return", "return {setTheme = error}", "return {getLayers = function() return 1 end}"}) {
        loadSheet(themedSheet);
        auto* posts = make<Posts>(engine);
        BaseCache* before = engine->currentStyles();
        LoggedMessages log;
        engine->setStylePath(str(broken));
        EXPECT_FALSE(engine->loadStyle()) << broken;
        // The second call must repeat the answer without running the sheet again, as the single
        // "failed" post and the single logged error below show.
        EXPECT_FALSE(engine->loadStyle()) << broken;
        EXPECT_EQ(posts->take(), (Lines{"changed light", "failed light"}));
        EXPECT_EQ(log.count("Lua error: "), 1);
        EXPECT_EQ(engine->stylesForClass("any"_S), nullptr);
        EXPECT_EQ(engine->getLayers(), nullptr);
        // The cache taken before the failure still answers from the old sheet, even for a name
        // that was not asked for earlier. Whoever holds it is not disturbed by the failed load.
        EXPECT_NE(before->objectForKey("any"_S), nullptr);
    }
}

TEST_F(VectorEngineLuaStyleTest, WithoutAPathNothingIsLoaded) {
    loadSheet(themedSheet);
    auto* posts = make<Posts>(engine);
    engine->setStylePath(nullptr);
    EXPECT_FALSE(engine->loadStyle());
    EXPECT_FALSE(engine->loadStyle());
    // With no path there is no attempt to load, so the change is announced but no failure follows.
    EXPECT_EQ(posts->take(), Lines{"changed light"});
    EXPECT_EQ(engine->firstStyle("any"_S), nullptr);
}

TEST_F(VectorEngineLuaStyleTest, AWatchedFileRestylesWhenItIsBrokenMendedOrEditedDuringTheLoad) {
    TemporaryFolder folder;
    BaseString* path = str(folder.path("map_base_style.lua"));
    // The text is written to a draft and moved into place, so the watched path never holds a
    // half-written sheet.
    auto edit = [&](std::string_view text) {
        writeBytesToFile(bytesOf(text), str(folder.path("draft")));
        std::filesystem::rename(folder.path("draft"), path->utf8());
    };
    edit(themedSheet);
    loadSheet("return {}");
    engine->setStylePath(path);
    engine->setWatchesStyleFile(true);
    ASSERT_TRUE(engine->loadStyle());

    LoggedMessages log;
    edit("local a\n\nlocal = 1");
    // The watcher reports in its own time, so the load is repeated until it fails. The error must
    // still be logged once, however many tries that takes.
    ASSERT_TRUE(eventually([&] { return !engine->loadStyle(); }));
    EXPECT_EQ(log.count("map_base_style.lua:3:"), 1);

    // The sheet touches its own file while it is being loaded, which counts as an edit and calls
    // for a second run. That run sets the same fixed time again, so the file looks unchanged and
    // the reloading comes to an end.
    edit(std::string("assert(lfs.touch([[") + path->utf8() + "]], 1e9, 1e9)); print 'ran'\n" + themedSheet);
    ASSERT_TRUE(eventually([&] { return engine->loadStyle() && log.count("Lua output: \"ran\"") == 2; }));
    EXPECT_NE(engine->firstStyle("any"_S), nullptr);
}

TEST_F(VectorEngineLuaStyleTest, SheetsGetTheirGlobals) {
    LoggedMessages log;
    loadSheet(R"(
        assert(NaN == nil and type(null) == "userdata")
        assert(parseUnit "20 km" == 20000 and parseUnit "160km" == 160000 and math.type(parseUnit "7") == "integer")
        assert(parseUnit "3 cubits" == nil and parseUnit "km" == nil and select("#", parseUnit()) == 0)
        print(1, true, null)
        return {setTheme = function() assert(NaN ~= NaN) end})");
    EXPECT_TRUE(engine->loadStyle());
    EXPECT_EQ(log.count("Lua output: 1, true, nil"), 1);
}

TEST_F(VectorEngineLuaStyleTest, SectionsAreCompiledOnceHoweverSmallTheCache) {
    // The order counts the calls of getSectionStyle. If the negative size led to sections being
    // dropped, the second round would find 3 and 4 instead of 1 and 2.
    loadSheet(R"(return {getCacheSize = function() return {sections = -3} end,
                         getSectionStyle = function() calls = (calls or 0) + 1; return {order = calls} end})");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(engine->firstStyle("a"_S)->order(), 1);
        EXPECT_EQ(engine->firstStyle("b"_S)->order(), 2);
    }
}

TEST_F(VectorEngineLuaStyleTest, AnOrderBelongsToTheNearestLayerBelowIt) {
    loadSheet("return {getLayers = function() return {{7, 7000, 'kNone'}, {3, 3000, 'kNone'}} end}");
    engine->setStylePath("return {}"_S);  // one that says nothing keeps them
    engine->loadStyle();
    // The sheet lists the higher layer first, so the result must not depend on its order. A layer
    // begins exactly at its own number, and what lies below the lowest one, including negative
    // orders, falls to layer 1.
    const struct {
        int32_t order, layer;
    } cases[] = {{-1, 1}, {0, 1}, {2999, 1}, {3000, 3}, {6999, 3}, {7000, 7}, {INT32_MAX, 7}};
    for (const auto& c : cases) EXPECT_EQ(engine->layerForOrder(c.order), c.layer) << c.order;
}

TEST_F(VectorEngineLuaStyleTest, TextureStylesAreWrittenOnlyWhereTheSheetHasOne) {
    loadSheet("return {getTextureStyle = function(file) if file == 'a' then return {enable = 1} end end}");
    ColorRGBA color{1, 1, 1, 1};
    bool enable = false;
    // The sheet returns nothing for "b", so the colour must keep the value it had before the call.
    EXPECT_FALSE(engine->getTextureStyle("b"_S, color, enable));
    EXPECT_EQ(color, (ColorRGBA{1, 1, 1, 1}));
    EXPECT_TRUE(engine->getTextureStyle("a"_S, color, enable));
    // The table for "a" has no colour, and the old one is overwritten with an empty colour rather
    // than kept. The number 1 counts as true for enable.
    EXPECT_EQ(color, ColorRGBA{});
    EXPECT_TRUE(enable);
}

TEST_F(VectorEngineLuaStyleTest, LookUpsNeverMissWhileAnotherThreadReloads) {
    // The start of layer 3 varies between loads but never drops to 2500, so the right answer is
    // layer 2 throughout. The style has both a criterion and a callback, so a look-up depends on
    // the sections, the layers and the callbacks at once.
    loadSheet(R"(return {getLayers = function() return {{2, 2000}, {3, math.random(3000, 3003)}} end,
                         getSectionStyle = function() return {order = 2500, filtmap = {type = 'VOR'}, filtfct = 'yes'} end})");
    const auto sayYes = [&] { engine->registerCallback("Aero.Waypoint", "yes", [](BaseBuffer*) { return true; }); };
    sayYes();
    std::atomic<int> reloadsLeft = 20;
    inParallel(4, [&](int thread) {
        while (reloadsLeft > 0) {
            BaseAutoreleaseInstance turn;
            // One thread replaces the callback and reloads until the counter reaches zero, while
            // the others keep looking up.
            if (thread == 0) {
                sayYes();
                engine->postStyleChanged();
                EXPECT_TRUE(engine->loadStyle());
                --reloadsLeft;
            }
            const auto found = stylesOf("Aero.Waypoint"_S, Dict("type"_S, "VOR"_S));
            // Both checks are joined with &&, so that found[0] is not read when a look-up came
            // back empty.
            EXPECT_TRUE(found.size() == 1 && engine->layerForOrder(static_cast<int32_t>(found[0]->order())) == 2);
        }
    });
}

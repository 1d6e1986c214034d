/*
 * Puts the C library into a locale with a decimal comma and hardly any letters, then checks that
 * formatting, parsing, Lua and resource lookup go on as before. The locale is compiled on the spot
 * with localedef, and the test is skipped where that doesn't work. It applies to the whole
 * process, so ForeignLocale sets it back when it goes.
 */
#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <fstream>

#include "core/text/Format.h"
#include "core/values/BaseNumber.h"
#include "core/values/UnitText.h"
#include "corelua/LuaWrapper.h"
#include "fixtures/TemporaryFolder.h"
#include "platform/module_resources.h"

namespace {

/// While it lives, the C library writes 1.5 as "1,5" and knows "A" as the only capital, as a host may ask it to. In
/// Turkish the capital of "i" isn't "I".
class ForeignLocale {
public:
    ForeignLocale() {
        // The temporary stream is closed at the end of this statement, so localedef reads a
        // complete file.
        std::ofstream(folder_.path("source"))
            << "escape_char /\ncomment_char %\nLC_NUMERIC\n"
               "decimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n"
               "LC_CTYPE\nupper <U0041>\nlower <U0061>\ntoupper (<U0061>,<U0041>)\nEND LC_CTYPE\n";
        const std::string compile = "localedef -c -i " + folder_.path("source") + " -f ANSI_X3.4-1968 " +
                                    folder_.path("foreign") + " 2>/dev/null";
        // localedef may report failure for mere warnings although -c makes it write the locale, so
        // only setlocale tells whether it worked. LOCPATH must be set before, as it leads to the
        // name "foreign".
        isSet = std::system(compile.c_str()) >= 0 && setenv("LOCPATH", folder_.path().c_str(), 1) == 0 &&
                std::setlocale(LC_NUMERIC, "foreign") && std::setlocale(LC_CTYPE, "foreign");
    }
    ~ForeignLocale() {
        std::setlocale(LC_ALL, "C");
        unsetenv("LOCPATH");
    }
    bool isSet;

private:
    const TemporaryFolder folder_;
};

}  // namespace

TEST(HostLocale, NeverChangesHowNumbersAreWrittenAndReadNorWhichResourcesAreFound) {
    const ForeignLocale foreign;
    if (!foreign.isSet) GTEST_SKIP() << "no means to make a locale here";
    char text[8];
    std::snprintf(text, sizeof text, "%.1f", 1.5);
    ASSERT_STREQ(text, "1,5");

    EXPECT_STREQ(formatted("%.1f %g %s %.1k", 1.5, 1.5, 1.5, 1500)->utf8(), "1.5 1.5 1.5 1.5k");
    // Lengths are in metres: 2778 / 1852 = 1.5 nautical miles.
    EXPECT_STREQ(formatDoubleWithUnits("%.1f [NM]"_S, 2778, unitKind::Distance)->utf8(), "1.5 NM");
    EXPECT_STREQ(BaseObject::toString(BaseNumber::numberWithDouble(1.5), 1)->utf8(), "1.5");
    EXPECT_EQ(BaseString::doubleValue("1.5 km"_S), 1500);

    BaseString* written = nullptr;
    const auto lua = makeRetained<LuaWrapper>(false);
    // Converts both ways: the addition reads '0.5' as a number, and joining writes 1.5 as text.
    // Addition binds more tightly, so the parts are 1.5, a space and 1.5.
    EXPECT_TRUE(LuaWrapper::execute(lua, "return 1.5 .. ' ' .. '0.5' + 1"_S, {&written}));
    EXPECT_STREQ(BaseString::getCString(written), "1.5 1.5");
    std::snprintf(text, sizeof text, "%.1f", 1.5);
    EXPECT_STREQ(text, "1,5") << "the host's locale stays";

    // The name has a capital "U", which this locale doesn't count as one.
    EXPECT_TRUE(platform::moduleResource("Utilities.lua").data());
}

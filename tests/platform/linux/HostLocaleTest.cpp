#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <fstream>

#include "core/text/Format.h"
#include "core/values/BaseNumber.h"
#include "core/values/UnitText.h"
#include "fixtures/TemporaryFolder.h"

namespace {

/// While it lives, the C library writes 1.5 as "1,5", as a host may ask it to.
class DecimalComma {
public:
    DecimalComma() {
        std::ofstream(folder_.path("source"))
            << "escape_char /\ncomment_char %\nLC_NUMERIC\n"
               "decimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n";
        const std::string compile = "localedef -c -i " + folder_.path("source") + " -f ANSI_X3.4-1968 " +
                                    folder_.path("comma") + " 2>/dev/null";
        isSet = std::system(compile.c_str()) >= 0 && setenv("LOCPATH", folder_.path().c_str(), 1) == 0 &&
                std::setlocale(LC_NUMERIC, "comma");
    }
    ~DecimalComma() {
        std::setlocale(LC_NUMERIC, "C");
        unsetenv("LOCPATH");
    }
    bool isSet;

private:
    const TemporaryFolder folder_;
};

}  // namespace

TEST(HostLocale, NeverChangesHowNumbersAreWrittenAndRead) {
    const DecimalComma comma;
    if (!comma.isSet) GTEST_SKIP() << "no means to make a locale here";
    char text[8];
    std::snprintf(text, sizeof text, "%.1f", 1.5);
    ASSERT_STREQ(text, "1,5");

    EXPECT_STREQ(formatted("%.1f %g %s %.1k", 1.5, 1.5, 1.5, 1500)->utf8(), "1.5 1.5 1.5 1.5k");
    EXPECT_STREQ(formatDoubleWithUnits("%.1f [NM]"_S, 2778, unitKind::Distance)->utf8(), "1.5 NM");
    EXPECT_STREQ(BaseObject::toString(BaseNumber::numberWithDouble(1.5), 1)->utf8(), "1.5");
    EXPECT_EQ(BaseString::doubleValue("1.5 km"_S), 1500);
}

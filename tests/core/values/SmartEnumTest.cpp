#include "core/values/SmartEnum.h"

#include <gtest/gtest.h>

#include "core/logging/BaseException.h"

namespace {

constexpr SmartEnumBase logLevels("error, warning, info, debug, DEFAULT=3, verbose,U8");
constexpr SmartEnumBase layerKinds("kAny = -1, kNone = 0, kUser, kOSM,S8");
constexpr SmartEnumBase withGap("a,,b,U8");

}  // namespace

TEST(SmartEnum, CountsOnFromTheLastValue) {
    BaseAutoreleaseInstance pool;
    const struct {
        const SmartEnumBase& enumeration;
        BaseString* name;
        int64_t value;
    } cases[] = {
        {logLevels, "error"_S, 0},  {logLevels, "DEFAULT"_S, 3}, {logLevels, "verbose"_S, 4},
        {layerKinds, "kAny"_S, -1}, {layerKinds, "kUser"_S, 1},  {withGap, "b"_S, 2},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.enumeration.convert(c.name), c.value) << c.name->view();
        EXPECT_EQ(c.enumeration.convert(c.value, 1)->view(), c.name->view());
    }
}

TEST(SmartEnum, AValueMayHaveSeveralNames) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(logLevels.convert(0)->view(), "error");
    EXPECT_EQ(logLevels.convert(3)->view(), "debug");
    EXPECT_EQ(logLevels.convert(3, 1)->view(), "DEFAULT");
    EXPECT_EQ(logLevels.convert(3, 5)->view(), "DEFAULT");
}

TEST(SmartEnum, RefusesWhatIsNotDeclared) {
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(logLevels.numberForName("default"_S), nullptr);
    EXPECT_THROW(logLevels.convert("default"_S), BaseException);
    try {
        logLevels.convert(9);
        FAIL();
    } catch (const BaseException& exception) {
        EXPECT_EQ(exception.info->stringForKey("error"_S)->view(), "unknown value for enum");
        EXPECT_EQ(exception.info->intForKey("value"_S), 9);
    }
}

TEST(SmartEnum, PacksEveryValueOnce) {
    BaseAutoreleaseInstance pool;
    auto* packed = SmartEnumBase::valuesForDeclaration("a=-1, b=-1, c=300,S16"_S)->packedValues.get();
    int first = 0, second = 0;
    ASSERT_TRUE(packed->readStructure("S16 S16 $", first, second));
    EXPECT_EQ(first + second, 299);
}

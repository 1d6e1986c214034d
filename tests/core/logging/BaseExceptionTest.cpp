#include "core/logging/BaseException.h"

#include <gtest/gtest.h>

#include "core/text/Format.h"

namespace {

[[gnu::noinline]] std::source_location throwOne() {
    const auto here = std::source_location::current();
    throwException<IOException>(Dict("error"_S, "no space"_S, "path"_S, "a/b"_S), here);
}

}  // namespace

TEST(BaseException, TellsWhatWentWrongAndWhere) {
    try {
        throwOne();
        FAIL();
    } catch (const BaseException& exception) {
        const auto line = exception.location->intForKey("line"_S);
        const std::string text(exception.getDescription()->view());
        EXPECT_EQ(
            text.find(
                formatted("IOException thrown at logging/BaseExceptionTest.cpp:%d in throwOne: DICTIONARY (", line)
                    ->view()),
            0u)
            << text;
        EXPECT_NE(text.find("\"no space\""), std::string::npos) << text;
        EXPECT_NE(exception.getStackTrace()->indexOfString("TestBody"_S), -1) << exception.getStackTrace()->view();
    }
}

TEST(BaseException, DescribesItselfWithoutAPlace) {
    EXPECT_STREQ(BaseException(nullptr).getDescription()->utf8(), "BaseException thrown at ?:0 in ?: DICTIONARY (  )");
}

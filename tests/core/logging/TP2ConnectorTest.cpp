/*
 * Checks that the end of a block is logged with its name and its duration rounded to three
 * decimals, as 1.23456 becomes 1.235.
 */
#include "core/logging/TP2Connector.h"

#include <gtest/gtest.h>

#include "fixtures/LoggedMessages.h"

TEST(TP2Connector, LogsHowLongABlockTook) {
    LoggedMessages log;
    DefaultTP2Connector connector;
    connector.blockStart("terrain"_S);
    connector.blockEnd("terrain"_S, 1.23456);
    EXPECT_EQ(log.count("(tp2) terrain 1.235 ms"), 1);
}

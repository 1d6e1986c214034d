#include "core/sql/SQLCursor.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/io/BaseFile.h"
#include "core/sql/ReadEncryptedFileLayer.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"

namespace {

SQLWrapper* numbersUpTo3(uint8_t mode = SQLMode::ReadWrite) {
    return SQLWrapper::openWithCreationQuery(":memory:"_S, mode,
                                             "CREATE TABLE t(a); INSERT INTO t VALUES(1), (2), (3);"_S);
}

}  // namespace

TEST(SQLCursor, WalksRowByRow) {
    BaseAutoreleaseInstance pool;
    auto* database = numbersUpTo3();
    int a = 0, sum = 0;
    BaseString* text = nullptr;
    // The input dies with the first row, but was copied.
    for (SQLCursor row(database, "SELECT a, ? || a FROM t WHERE a < ?"_S, std::string("no. ").c_str(), 3, &a, &text);
         row.hasRow; ++row) {
        EXPECT_EQ(text->view(), "no. " + std::to_string(a));
        sum += a;
    }
    EXPECT_EQ(sum, 3);

    std::vector<Retained<BaseDictionary>> rows;
    BaseDictionary* each = nullptr;
    for (SQLCursor row(database, "SELECT a FROM t"_S, &each); row.hasRow; ++row) rows.push_back(each);
    ASSERT_EQ(rows.size(), 3u);
    EXPECT_EQ(rows[0]->intForKey("a"_S), 1);
    EXPECT_EQ(rows[2]->intForKey("a"_S), 3);

    SQLCursor none(database, "SELECT a FROM t WHERE a > 9"_S, &a);
    EXPECT_FALSE(none.hasRow);
    EXPECT_FALSE((++none).hasRow);
    EXPECT_FALSE(SQLCursor(nullptr, "SELECT 1"_S, &a).hasRow);
}

TEST(SQLCursor, TheLoopMayRunTheSameQuery) {
    BaseAutoreleaseInstance pool;
    auto* database = numbersUpTo3();
    int outer = 0, inner = 0, pairs = 0;
    for (SQLCursor row(database, "SELECT a FROM t"_S, &outer); row.hasRow; ++row)
        for (SQLCursor other(database, "SELECT a FROM t"_S, &inner); other.hasRow; ++other) ++pairs;
    EXPECT_EQ(pairs, 9);
}

TEST(SQLCursor, AFailureEndsTheWalkAndFreesTheDatabase) {
    BaseAutoreleaseInstance pool;
    LoggedMessages log;
    int a = 0;
    EXPECT_FALSE(SQLCursor(numbersUpTo3(), "SELECT 1; SELECT 2"_S, &a).hasRow);
    EXPECT_EQ(log.count("Single SQL instruction only for SQLCursor"), 1);
    EXPECT_FALSE(SQLCursor(numbersUpTo3(), "SELECT abs(-9223372036854775808)"_S, &a).hasRow);
    EXPECT_EQ(log.count("step error: integer overflow"), 1);
    EXPECT_THROW(SQLCursor(numbersUpTo3(), "SELECT ?"_S), SQLException);

    auto* database = numbersUpTo3(SQLMode::ThrowErrors);
    SQLCursor row(database);
    EXPECT_THROW(row.init("SELECT abs(-9223372036854775808)"_S, &a), SQLException);
    std::thread([=] {
        int count = 0;
        EXPECT_TRUE(database->executeQuery("SELECT count(*) FROM t"_S, &count));
    }).join();
}

TEST(SQLFunctions, QueriesCallThem) {
    BaseAutoreleaseInstance pool;
    auto* database = numbersUpTo3(SQLMode::ThrowErrors);
    const auto times = [](double factor) {
        return [=](SQLCallbackContext& call) {
            call.setResult(BaseNumberValue::fromDouble(factor * call.doubleArgument(0)));
        };
    };
    double sum = 0;
    EXPECT_TRUE(database->registerLambda(times(2), "scaled"_S, 1));
    EXPECT_TRUE(database->executeQuery("SELECT sum(scaled(a)) FROM t"_S, &sum));
    EXPECT_EQ(sum, 12);
    EXPECT_TRUE(database->registerLambda(times(3), "scaled"_S, 1));
    EXPECT_TRUE(database->executeQuery("SELECT sum(scaled(a)) FROM t"_S, &sum));
    EXPECT_EQ(sum, 18);
    EXPECT_THROW(database->registerLambda(times(1), str(std::string(300, 'x')), 1), SQLException);
}

TEST(SQLFunctions, WhatTheyThrowFailsTheQuery) {
    BaseAutoreleaseInstance pool;
    auto* database = numbersUpTo3(SQLMode::ThrowErrors);
    database->registerLambda([](SQLCallbackContext& call) { call.doubleArgument(1); }, "greedy"_S, 1);
    database->registerLambda([](SQLCallbackContext&) { throw 1; }, "strange"_S, 0);
    for (const auto& [sql, error] :
         {std::pair("SELECT greedy(1)"_S, "step error: Trying to access argument index 2 / 1"),
          {"SELECT strange()"_S, "step error: An unknown exception was thrown"}}) {
        try {
            double result = 0;
            database->executeQuery(sql, &result);
            FAIL();
        } catch (const SQLException& exception) {
            EXPECT_EQ(exception.info->stringForKey("error"_S)->view(), error);
        }
    }
}

namespace {

/// Each byte is scrambled with its position and a value of the file.
class TestDescrambler final : public SQLDescrambler {
public:
    explicit TestDescrambler(uint8_t fileValue) : fileValue_(fileValue) {}
    void descramble(std::span<uint8_t> bytes, int64_t position) override {
        for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(byte ^ fileValue_ ^ position++);
    }

private:
    const uint8_t fileValue_;
};

}  // namespace

TEST(ReadEncryptedFileLayer, OpensScrambledDatabasesForReading) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("scrambled.db"));
    {
        BaseAutoreleaseInstance inner;
        ASSERT_TRUE(SQLWrapper::openWithCreationQuery(path, 0, "CREATE TABLE t(a); INSERT INTO t VALUES(7);"_S));
    }
    auto* content = BaseFile::contentsAtPath(path);
    content->appendRepeatedByte(8, 0x5A);
    TestDescrambler(0x5A).descramble({content->mutableBytes(), content->length() - 8}, 0);
    ASSERT_TRUE(writeBytesToFile(content, path));

    EXPECT_EQ(SQLWrapper::open(path, SQLMode::ReadOnly), nullptr);
    ReadEncryptedFileLayer::setDescrambler(
        [](std::span<const uint8_t, 8> fileValue) { return std::make_unique<TestDescrambler>(fileValue[0]); });
    auto* database = SQLWrapper::open(path, SQLMode::ReadOnly);
    ReadEncryptedFileLayer::setDescrambler({});
    ASSERT_TRUE(database);
    int a = 0;
    EXPECT_TRUE(database->executeQuery("SELECT a FROM t"_S, &a));
    EXPECT_EQ(a, 7);
}

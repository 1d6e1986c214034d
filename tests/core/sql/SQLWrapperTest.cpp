/*
 * Exercises SQLWrapper on databases in memory and on files in temporary folders: how values pass
 * through executeQuery, how failures show, and how connections to one file are shared, refused or
 * begun anew. Arguments of a query are taken in order, inputs for the placeholders first and then
 * output pointers for the columns. By default inMemory asks for SQLMode::ThrowErrors, so a bad
 * query throws there, while with SQLMode::ReadWrite it returns false. Several tests open an inner
 * autorelease pool to let go of a connection early, since a connection that is still alive would
 * be handed out again instead of the file being opened anew.
 */
#include "core/sql/SQLWrapper.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <barrier>
#include <future>
#include <thread>

#include "core/io/BaseFile.h"
#include "core/sql/SQLCursor.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"
#include "fixtures/killWhileWriting.h"

namespace {

// SQLite keeps a database with this path in memory, so no file is left behind. The result is null
// when the creation query fails, so callers that use it unchecked depend on valid SQL.
SQLWrapper* inMemory(std::string_view creation, uint8_t mode = SQLMode::ThrowErrors) {
    return SQLWrapper::openWithCreationQuery(":memory:"_S, mode, str(creation));
}

/// The "error" of the exception that a query throws.
template <class... A>
std::string errorOf(SQLWrapper* database, BaseString* sql, const A&... arguments) {
    try {
        // The result is dropped, so the database has to be one that throws. If it merely returned
        // false, this would report "none" just as for a query that worked.
        database->executeQuery(sql, arguments...);
        return "none";
    } catch (const SQLException& exception) {
        EXPECT_TRUE(exception.info->objectForKey("query"_S));
        // A missing "error" entry comes out as "?", which makes the comparison in the test fail
        // with a readable difference instead of a null access.
        return std::string(exception.info->stringForKey("error"_S, "?"_S)->view());
    }
}

std::string joined(BaseArray* names) { return std::string(BaseString::componentsJoinedByString(names, " "_S)->view()); }

}  // namespace

TEST(SQLWrapper, EveryKindOfValueGoesInAndComesOut) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(i, r, s, b, d, n)");
    // The length is given because the first byte is NUL. The blob is the two bytes 00 and 78, and
    // it would come back empty if any step treated it as a C string.
    auto* blob = BaseBuffer::bufferWithBytes("\0x", 2);
    // 0xFFFFFFFF does not fit a signed 32-bit integer, so this also checks that it is stored as
    // 4294967295 and not as -1.
    ASSERT_TRUE(database->executeQuery("INSERT INTO t VALUES(?, ?, ?, ?, ?, ?)"_S, uint32_t{0xFFFFFFFF}, 1.5, "text",
                                       blob, make<BaseDate>(86400.0), nullptr));

    // The type of each output variable picks the conversion for its column. The same stored number
    // 86400.0 becomes a BaseDate here and a plain number in the dictionary below.
    uint32_t integer = 0;
    float real = 0;
    BaseString* string = nullptr;
    Retained<BaseBuffer> bytes;
    BaseDate* date = nullptr;
    // Starts at 0 so that the NaN checked below must have been written by the query: NULL read
    // into a double becomes NaN.
    double null = 0;
    ASSERT_TRUE(database->executeQuery("SELECT * FROM t"_S, &integer, &real, &string, &bytes, &date, &null));
    EXPECT_EQ(integer, 0xFFFFFFFF);
    EXPECT_EQ(real, 1.5f);
    EXPECT_EQ(string->view(), "text");
    EXPECT_TRUE(bytes->isEqual(blob));
    EXPECT_EQ(date->getDay(), 2);
    EXPECT_TRUE(std::isnan(null));

    // A dictionary takes the whole row, keyed by column name. Column n is NULL and gets no key, so
    // six columns give five entries.
    BaseDictionary* row = nullptr;
    ASSERT_TRUE(database->executeQuery("SELECT * FROM t"_S, &row));
    EXPECT_TRUE(row->isEqual(Dict("i"_S, 4294967295, "r"_S, 1.5, "s"_S, "text"_S, "b"_S, blob, "d"_S, 86400.0)));

    BaseObject* const values[] = {"text"_S, BaseNumber::numberWithDouble(1.5), blob, BaseNumber::numberWithBool(true)};
    for (BaseObject* value : values) {
        // A BaseObject pointer asks for no particular type, so the stored value decides what is
        // made. SQLite has no boolean storage class, hence the last value comes back as a number
        // that must still equal true.
        BaseObject* same = nullptr;
        ASSERT_TRUE(database->executeQuery("SELECT ?"_S, value, &same));
        EXPECT_TRUE(objectsAreEqual(value, same));
    }
    // The reverse of reading NULL as NaN: a NaN that goes in is NULL to SQL. Starting with false
    // makes sure that the answer came from the query.
    bool isNull = false;
    EXPECT_TRUE(database->executeQuery("SELECT ? IS NULL"_S, NAN, &isNull) && isNull);
}

TEST(SQLWrapper, CollectionsTakeManyRows) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("BEGIN; CREATE TABLE t(a); INSERT INTO t VALUES(1), (NULL), (3); COMMIT;");
    BaseArray* rows = nullptr;
    EXPECT_TRUE(database->executeQuery("SELECT a, 2 AS b FROM t"_S, &rows));
    // The NULL in the second row leaves that dictionary without "a", but the row itself still
    // counts.
    EXPECT_TRUE(rows->isEqual(Array(Dict("a"_S, 1, "b"_S, 2), Dict("b"_S, 2), Dict("a"_S, 3, "b"_S, 2))));

    // A typed array can be passed in to be filled, or its pointer can be passed by address, in
    // which case the query makes the array. Both take a single column and skip NULL, so 1, NULL, 3
    // gives the two strings "1" and "3".
    auto* strings = make<BaseTypedArray<BaseString>>();
    BaseTypedArray<BaseNumber>* numbers = nullptr;
    EXPECT_TRUE(database->executeQuery("SELECT a FROM t"_S, strings));
    // With an array as output, finding no rows is a success and gives an empty array, not a null
    // pointer.
    EXPECT_TRUE(database->executeQuery("SELECT a FROM t WHERE a > 9"_S, &numbers));
    EXPECT_EQ(strings->count(), 2u);
    EXPECT_EQ(strings->objectAtIndex(1)->view(), "3");
    EXPECT_EQ(numbers->count(), 0u);

    // Outputs for a single row report false when there is no row. The number keeps its 7, but the
    // object pointer is reset to null, so a caller cannot keep a default in it.
    int value = 7;
    BaseDictionary* row = Dict("old"_S, 1);
    EXPECT_FALSE(database->executeQuery("SELECT a FROM t WHERE a > 9"_S, &value));
    EXPECT_FALSE(database->executeQuery("SELECT a FROM t WHERE a > 9"_S, &row));
    EXPECT_EQ(value, 7);
    EXPECT_EQ(row, nullptr);
}

TEST(SQLWrapper, TellsWhatWasInsertedAndChanged) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(id INTEGER PRIMARY KEY, a)");
    int64_t id = 0;
    int32_t changed = 0;
    // SQLInsertedRowId stands for neither a placeholder nor a column. The explicit key 41 makes
    // SQLite give 42 to the next row, one more than the largest key so far.
    EXPECT_TRUE(database->executeQuery("INSERT INTO t VALUES(?, 0)"_S, 41, SQLInsertedRowId{&id}));
    EXPECT_TRUE(database->executeQuery("INSERT INTO t(a) VALUES(0)"_S, SQLInsertedRowId{&id}));
    EXPECT_EQ(id, 42);
    EXPECT_TRUE(database->executeQuery("UPDATE t SET a = 1"_S, SQLChangedRows{&changed}));
    EXPECT_EQ(changed, 2);
}

TEST(SQLWrapper, SaysWhatIsWrongWithAQuery) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a); INSERT INTO t VALUES(1), (2);");
    int a = 0, b = 0;
    BaseArray* rows = nullptr;
    BaseTypedArray<BaseString>* strings = nullptr;
    EXPECT_EQ(errorOf(database, nullptr), "Received NULL SQL request");
    EXPECT_EQ(errorOf(database, "SELECT ?, ?"_S, 1), "Not enough input arguments");
    // Arguments are matched by position: the second placeholder is still waiting for a value when
    // the output pointer turns up. In the next case the only placeholder is served by 1, so the 2
    // comes where outputs are due.
    EXPECT_EQ(errorOf(database, "SELECT ?, ?"_S, 1, &a), "Output argument found while expecting input one");
    EXPECT_EQ(errorOf(database, "SELECT ?"_S, 1, 2), "Intput argument found while expecting output one");
    // The table has two rows, and the first is already written to its output when the second is
    // noticed. A query that throws can therefore leave outputs changed, here a with the value 1.
    EXPECT_EQ(errorOf(database, "SELECT a FROM t"_S, &a), "Multiple row output require an output array");
    EXPECT_EQ(a, 1);
    EXPECT_EQ(errorOf(database, "SELECT 1"_S, &a, &b), "Wrong number of output arguments: expected 1, given 2");
    EXPECT_EQ(errorOf(database, "SELECT 1, 2"_S, &a, &rows), "Only one BaseArray or BaseDictionary allowed");
    EXPECT_EQ(errorOf(database, "SELECT 1, 2"_S, &strings), "Only single column supported for output typed array");
    EXPECT_EQ(errorOf(database, "SELECT 1; SELECT 2"_S, &a),
              "Multiple SQL instructions only supported without input or output");
    EXPECT_EQ(errorOf(database, "SELECT x FROM missing"_S, &a), "SQLite error: no such table: missing");
    // The smallest 64-bit integer has no positive counterpart, so abs overflows. SQLite finds this
    // while it runs the statement, not while it prepares it, hence the different prefix of the
    // message.
    EXPECT_EQ(errorOf(database, "INSERT INTO t VALUES(abs(-9223372036854775808))"_S), "step error: integer overflow");

    // Without ThrowErrors the same kind of failure shows as a plain false.
    auto* logging = inMemory("CREATE TABLE t(a)", SQLMode::ReadWrite);
    EXPECT_FALSE(logging->executeQuery("SELECT x FROM missing"_S, &a));
}

TEST(SQLWrapper, LogsQueryPlansOnDemand) {
    BaseAutoreleaseInstance pool;
    LoggedMessages log;
    auto* database = inMemory("CREATE TABLE t(a)", SQLMode::LogQueryPlans);
    BaseArray* rows = nullptr;
    // The query text is the same in both turns and the value alone changes, so its plan is
    // expected in the log once, not once per run.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(database->executeQuery("SELECT a FROM t WHERE a = ?"_S, i, &rows));
    EXPECT_EQ(log.count("SELECT a FROM t WHERE a = ?: "), 1);
    EXPECT_EQ(log.count("SCAN t"), 1);
}

TEST(SQLWrapper, AQueryWorksOnceItsTableExists) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a)", SQLMode::ReadWrite);
    int count = -1;
    // A failed attempt must not be remembered for this text, because the very same query has to
    // work below once the table exists.
    EXPECT_FALSE(database->executeQuery("SELECT count(*) FROM later"_S, &count));
    EXPECT_TRUE(database->executeQuery("CREATE TABLE later(a)"_S));
    EXPECT_TRUE(database->executeQuery("SELECT count(*) FROM later"_S, &count));
    EXPECT_EQ(count, 0);
}

TEST(SQLWrapper, AFailedScriptRollsBackOnlyItsOwnTransaction) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a)", SQLMode::ReadWrite);
    int count = -1;
    // The script fails after its own BEGIN and INSERT have run, so both must be undone. Otherwise
    // the row would be counted, and the BEGIN further down would fail, since SQLite does not nest
    // transactions.
    EXPECT_FALSE(database->executeQuery("BEGIN; INSERT INTO t VALUES(1); nonsense; COMMIT;"_S));
    EXPECT_TRUE(database->executeQuery("SELECT count(*) FROM t"_S, &count));
    EXPECT_EQ(count, 0);

    EXPECT_TRUE(database->executeQuery("BEGIN"_S));
    EXPECT_TRUE(database->executeQuery("INSERT INTO t VALUES(1)"_S));
    // This time an earlier call began the transaction, so the failing script must leave it open.
    // The row inserted before the error stays too: COMMIT succeeds and both 1 and 2 are counted.
    EXPECT_FALSE(database->executeQuery("INSERT INTO t VALUES(2); nonsense;"_S));
    EXPECT_TRUE(database->executeQuery("COMMIT"_S));
    EXPECT_TRUE(database->executeQuery("SELECT count(*) FROM t"_S, &count));
    EXPECT_EQ(count, 2);
}

TEST(SQLWrapper, NumbersKnowTheUnitOfTheirColumn) {
    BaseAutoreleaseInstance pool;
    // The unit comes from the declared type of the column, REAL_NM for d. The blank and the
    // parenthesis in the table name check that finding the declaration copes with quoted names.
    auto* database = inMemory(
        "CREATE TABLE `odd name)`(d REAL_NM, r REAL, x REAL_nonsense); "
        "INSERT INTO `odd name)` VALUES(3, 3, 3);");
    BaseNumber *distance, *plain, *unknown;
    // The variable unknown is passed for the first and the last column, so a single value of the
    // two is left for the check below. The sum d + 0.5 is an expression and has no declared type
    // at all.
    ASSERT_TRUE(
        database->executeQuery("SELECT d + 0.5, d, r, x FROM `odd name)`"_S, &unknown, &distance, &plain, &unknown));
    EXPECT_EQ(distance->value().typeId, unitKind::Distance);
    // The unit is attached without converting the number, which stays 3 as stored.
    EXPECT_EQ(distance->doubleValue(), 3);
    EXPECT_EQ(plain->value().typeId, 0);
    EXPECT_EQ(unknown->value().typeId, 0);
}

TEST(SQLWrapper, AKeptQuerySeesNewColumns) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a); INSERT INTO t VALUES(1);");
    BaseDictionary* row = nullptr;
    ASSERT_TRUE(database->executeQuery("SELECT * FROM t"_S, &row));
    ASSERT_TRUE(database->executeQuery("ALTER TABLE t ADD COLUMN b DEFAULT 2"_S));
    // The text is the same as before the ALTER, so a statement kept from the first run has to
    // notice the new column. The old row gets its b from the DEFAULT.
    ASSERT_TRUE(database->executeQuery("SELECT * FROM t"_S, &row));
    EXPECT_TRUE(row->isEqual(Dict("a"_S, 1, "b"_S, 2)));
}

TEST(SQLWrapper, KnowsItsTablesAndColumns) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a, b); CREATE VIRTUAL TABLE boxes USING rtree(id, x0, x1);");
    EXPECT_EQ(joined(database->getTableNames()), "t boxes");
    // An rtree keeps its content in three tables of its own. With true they are listed as well: t,
    // boxes and those three make 5, while the plain call above hides them.
    EXPECT_EQ(database->getTableNames(true)->count(), 5u);
    EXPECT_EQ(joined(database->getColumnNames("t"_S)), "a b");
    EXPECT_TRUE(database->hasColumn("t"_S, "b"_S));
    EXPECT_FALSE(database->hasColumn("t"_S, "c"_S));
    // Inside a quoted SQL identifier a double quote is written twice.
    EXPECT_EQ(SQLWrapper::quotedIdentifier("a\"b"_S)->view(), "\"a\"\"b\"");
}

TEST(SQLWrapper, UsersOfOneFileShareItsConnection) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    // The colon and the blank check that the name is used as an ordinary file name.
    BaseString* path = str(folder.path("Paris: Lyon.db"));
    // Opening for reading must neither succeed on a missing file nor create it.
    EXPECT_EQ(SQLWrapper::open(path, SQLMode::ReadOnly), nullptr);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(path));
    {
        // This pool releases the first connection at the end of the block. Otherwise the opens
        // below would get that one, which can write, and reader and writer would be the same.
        BaseAutoreleaseInstance inner;
        auto* database = SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE t(a)"_S);
        ASSERT_TRUE(database);
        EXPECT_EQ(SQLWrapper::open(path, SQLMode::ReadOnly), database);
        // The check can refuse a database even when its connection is already open and shared. The
        // caller then gets null.
        EXPECT_EQ(SQLWrapper::open(path, 0, {}, [](SQLWrapper*) { return false; }), nullptr);
    }
    auto* reader = SQLWrapper::open(path, SQLMode::ReadOnly);
    ASSERT_TRUE(reader);
    // The open connection can merely read, so it cannot serve a writer and a second one is made.
    // From then on a request for reading gets the writer, as the last line of the test expects.
    auto* writer = SQLWrapper::open(path, SQLMode::ReadWrite);
    ASSERT_TRUE(writer);
    EXPECT_NE(writer, reader);
    EXPECT_TRUE(writer->executeQuery("INSERT INTO t VALUES(1)"_S));
    EXPECT_EQ(SQLWrapper::open(path, SQLMode::ReadOnly), writer);
}

TEST(SQLWrapper, AClosedDatabaseRefusesWorkAndIsOpenedAnew) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("shared.db"));
    auto* closed = SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE t(a)"_S);
    ASSERT_TRUE(closed);
    // The object lives on in the pool after this, so the calls below test a closed database and
    // not a released one.
    closed->close();
    LoggedMessages log;
    // One query has no arguments and the other has one, so both ways into executeQuery must refuse
    // and log.
    EXPECT_FALSE(closed->executeQuery("DELETE FROM t"_S));
    EXPECT_FALSE(closed->executeQuery("INSERT INTO t VALUES(?)"_S, 1));
    EXPECT_EQ(log.count("The database is closed"), 2);
    EXPECT_FALSE(closed->registerLambda([](SQLCallbackContext&) {}, "f"_S, 0));

    // The closed object is still alive at this point, and open must not hand it out for the same
    // path.
    auto* opened = SQLWrapper::open(path, SQLMode::ReadWrite);
    ASSERT_TRUE(opened);
    EXPECT_TRUE(opened->executeQuery("DELETE FROM t"_S));
}

TEST(SQLWrapper, WhoWalksADatabaseMayOpenItWhileAnotherThreadWaitsToCheckIt) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("shared.db"));
    auto* database = SQLWrapper::openWithCreationQuery(path, 0, "CREATE TABLE t(a); INSERT INTO t VALUES(1);"_S);
    std::promise<void> isChecking;
    int a = 0;
    std::thread other;
    {
        // The cursor stays on its row until the end of the block and keeps the database in use by
        // this thread. The query in the other thread's check has to wait for that.
        const SQLCursor row(database, "SELECT a FROM t"_S, &a);
        other = std::thread([&] {
            BaseAutoreleaseInstance threadPool;
            EXPECT_EQ(SQLWrapper::open(path, 0, {},
                                       [&](SQLWrapper* opened) {
                                           isChecking.set_value();
                                           return opened->executeQuery("SELECT a FROM t"_S);
                                       }),
                      database);
        });
        // Makes sure that the other thread is already inside its check. The open below would hang
        // if the check ran under a lock that every open of the path needs.
        isChecking.get_future().wait();
        EXPECT_EQ(SQLWrapper::open(path, 0), database);
    }
    // Joined after the block, because the other thread may not finish before the cursor is gone.
    other.join();
}

TEST(SQLWrapper, BeginsAnewWhatIsDamagedOrRefused) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* creation = "CREATE TABLE fresh(a)"_S;
    // 5000 times "x" has no SQLite header, so the file cannot be read as a database.
    BaseString *damaged = str(folder.path("damaged.db")), *noise = str(std::string(5000, 'x'));
    ASSERT_TRUE(BaseFile::writeStringToFile(damaged, noise));
    // Without a creation query there is nothing to replace the file with, so it must keep its
    // bytes. The call with one may begin the file anew.
    EXPECT_EQ(SQLWrapper::open(damaged, SQLMode::ReadWrite), nullptr);
    EXPECT_EQ(BaseFile::contentsAtPath(damaged)->view(), noise->view());
    ASSERT_TRUE(SQLWrapper::openWithCreationQuery(damaged, SQLMode::ReadWrite, creation));

    // LIMIT 0 reads no rows, so the query succeeds on an empty table and fails just when the table
    // or its column is missing.
    const auto isFresh = [](SQLWrapper* database) { return database->executeQuery("SELECT a FROM fresh LIMIT 0"_S); };
    BaseString* old = str(folder.path("old.db"));
    {
        // Releases the first connection, so that the open below meets the file on disk.
        BaseAutoreleaseInstance inner;
        ASSERT_TRUE(SQLWrapper::openWithCreationQuery(old, SQLMode::ReadWrite, "CREATE TABLE stale(a)"_S));
    }
    auto* database = SQLWrapper::openWithCreationQuery(old, SQLMode::ReadWrite, creation, isFresh);
    ASSERT_TRUE(database);
    EXPECT_EQ(joined(database->getTableNames()), "fresh");
}

TEST(SQLWrapper, LeavesAFileAloneThatSomebodyElseHasLocked) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("locked.db"));
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path->utf8(), &other), SQLITE_OK);
    // A connection made directly with SQLite takes the exclusive lock, which stands for another
    // program at work on the file.
    ASSERT_EQ(sqlite3_exec(other, "CREATE TABLE precious(a); BEGIN EXCLUSIVE", nullptr, nullptr, nullptr), SQLITE_OK);
    const BaseBuffer* content = BaseFile::contentsAtPath(path);

    // A locked file must not be mistaken for a damaged one and replaced. The result is null and
    // the bytes stay as they were.
    EXPECT_EQ(SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE t(a)"_S), nullptr);
    EXPECT_EQ(BaseFile::contentsAtPath(path)->view(), content->view());
    sqlite3_close(other);
}

TEST(SQLWrapper, ReadsForThoseWhoMustNotWaitUnlessSomebodyWrites) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("shared.db"));
    SQLWrapper* database = SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE t(a)"_S);
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path->utf8(), &other), SQLITE_OK);
    const auto runElsewhere = [=](const char* sql) { return sqlite3_exec(other, sql, nullptr, nullptr, nullptr); };
    ASSERT_EQ(runElsewhere("BEGIN EXCLUSIVE"), SQLITE_OK);
    // While somebody else holds the exclusive lock, tryReading must return false without calling
    // the function, which would record a failure.
    EXPECT_FALSE(database->tryReading([] { ADD_FAILURE(); }));
    ASSERT_EQ(runElsewhere("COMMIT"), SQLITE_OK);

    int32_t count = -1;
    EXPECT_TRUE(database->tryReading([&] {
        EXPECT_TRUE(database->executeQuery("SELECT count(*) FROM t"_S, &count));
        // The query before this line is finished, yet the write is still refused, so the read lock
        // lasts for the whole function. The same INSERT works after tryReading has returned, which
        // shows that the lock is gone.
        EXPECT_EQ(runElsewhere("INSERT INTO t VALUES(1)"), SQLITE_BUSY);
    }));
    EXPECT_EQ(count, 0);
    EXPECT_EQ(runElsewhere("INSERT INTO t VALUES(1)"), SQLITE_OK);
    sqlite3_close(other);
}

TEST(SQLWrapper, AStepThatThrowsCountsAsRefusal) {
    BaseAutoreleaseInstance pool;
    // An exception from the check must not reach the caller of open. It has the same effect as
    // returning false.
    EXPECT_EQ(SQLWrapper::open(":memory:"_S, 0, {}, [](SQLWrapper*) -> bool { throwException("no"_S); }), nullptr);
    EXPECT_EQ(inMemory("nonsense"), nullptr);
    // A script of nothing but a comment contains no statement and counts as success.
    EXPECT_NE(inMemory("-- nothing"), nullptr);
}

TEST(SQLWrapper, ServesThreadsInTurn) {
    BaseAutoreleaseInstance pool;
    auto* database = inMemory("CREATE TABLE t(a)");
    // Both threads use one connection, and SQLite keeps the last row id per connection. If the id
    // were fetched after the other thread's insert, the SELECT would find the wrong row or value.
    const auto work = [=] {
        for (int i = 0; i < 500; ++i) {
            // Releases the objects of each turn instead of gathering them for all 500.
            BaseAutoreleaseInstance turn;
            int64_t id = 0, found = 0;
            ASSERT_TRUE(database->executeQuery("INSERT INTO t VALUES(?)"_S, i, SQLInsertedRowId{&id}));
            ASSERT_TRUE(database->executeQuery("SELECT a FROM t WHERE rowid = ?"_S, id, &found));
            ASSERT_EQ(found, i);
        }
    };
    std::thread other(work);
    work();
    other.join();
}

TEST(SQLFiles, CloseLetsGoOfTheFileWhileThePoolLivesOn) {
    const TemporaryFolder folder;
    const auto open = [&] {
        return SQLWrapper::openWithCreationQuery(str(folder.path("a.db")), 0, "CREATE TABLE t(a)"_S);
    };
    SQLWrapper* first = open();
    ASSERT_TRUE(first->executeQuery("BEGIN"_S) && first->executeQuery("INSERT INTO t VALUES (?)"_S, 1));
    // The transaction is still open here. Closing has to drop the inserted 1 and the lock on the
    // file, so that the second connection can write and the sum is 2, not 3.
    first->close();

    SQLWrapper* second = open();
    ASSERT_TRUE(second && second->executeQuery("INSERT INTO t VALUES (?)"_S, 2));
    int32_t sum = 0;
    EXPECT_TRUE(second->executeQuery("SELECT sum(a) FROM t"_S, &sum));
    EXPECT_EQ(sum, 2);
}

TEST(SQLFiles, ProgramsThatMakeOneAtTheSameMomentAllHaveIt) {
    const TemporaryFolder folder;
    // Each way to write the path has a connection of its own, as each program has.
    constexpr const char* spellings[] = {"", "./", "././"};
    constexpr int programs = std::size(spellings);
    // Whether the programs collide depends on timing, so one round would prove little.
    for (int round = 0; round < 40; ++round) {
        const BaseAutoreleaseInstance pool;
        const std::string name = std::to_string(round);
        BaseString* path = str(folder.path(name));
        // Even rounds start from an empty file and odd ones from a database that the check below
        // refuses, so both reasons for creating the tables are raced.
        if (round % 2 == 0)
            BaseFile::fileAtPath(path, BaseFile::CreateEmpty);
        else
            SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE ofAnEarlierVersion(x)"_S)
                ->close();

        // Lets the openings start together once every thread has arrived.
        std::barrier start(programs);
        inParallel(programs, [&](int program) {
            const BaseAutoreleaseInstance turn;
            start.arrive_and_wait();
            SQLWrapper* database = SQLWrapper::openWithCreationQuery(
                str(folder.path(spellings[program] + name)), SQLMode::ReadWrite, "CREATE TABLE runs(program)"_S,
                [](SQLWrapper* found) { return found->hasColumn("runs"_S, "program"_S); });
            ASSERT_TRUE(database);
            EXPECT_TRUE(database->executeQuery("INSERT INTO runs VALUES(?)"_S, program));
        });
        int32_t runs = 0;
        EXPECT_TRUE(SQLWrapper::open(path, SQLMode::ReadOnly)->executeQuery("SELECT count(*) FROM runs"_S, &runs));
        // Each program adds one row. If one of them replaced the file after another had written to
        // it, a row would be missing.
        EXPECT_EQ(runs, programs);
    }
}

TEST(SQLFiles, AKillDuringCreationLeavesAllTablesOrNone) {
    // The script has a transaction of its own in the middle. Its COMMIT must not make a, b and c
    // permanent while d is still missing.
    const auto open = [](const std::string& folder) {
        return SQLWrapper::openWithCreationQuery(
            str(folder + "/a.db"), 0,
            "CREATE TABLE a(x); CREATE TABLE b(x); BEGIN; CREATE TABLE c(x); COMMIT; CREATE TABLE d(x);"_S);
    };
    killWhileWriting(
        [&](const std::string& folder) {
            BaseAutoreleaseInstance pool;
            // Removes the finished database, so that each run goes through the creation again.
            BaseFile::deleteFile(str(folder + "/a.db"));
            open(folder);
        },
        [&](const std::string& folder) {
            BaseAutoreleaseInstance pool;
            SQLWrapper* database = open(folder);
            ASSERT_TRUE(database);
            // Opening either finds the complete database or creates it anew, so four tables are
            // expected wherever the kill struck.
            EXPECT_EQ(database->getTableNames()->count(), 4u);
        });
}

TEST(SQLFiles, WhoHoldsTheLockKeepsOthersOutOfItsTransaction) {
    // Held by a Retained, since this test has no pool of its own and the reader thread uses the
    // database too.
    const Retained database = inMemory("CREATE TABLE t(a); INSERT INTO t VALUES (1);");
    auto lock = database->scopedLock();
    database->executeQuery("BEGIN; DELETE FROM t;"_S);
    int32_t rows = 0;
    std::thread reader([&] {
        BaseAutoreleaseInstance pool;
        database->executeQuery("SELECT count(*) FROM t"_S, &rows);
    });
    // Gives the reader time to reach its query while the rows are deleted but not committed. Both
    // threads share one connection, which sees its own uncommitted changes, so without the lock
    // the reader could count 0.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    database->executeQuery("INSERT INTO t VALUES (1), (2); COMMIT;"_S);
    // Has to come before the join: the reader waits for this lock, and the join waits for the
    // reader.
    lock.unlock();
    reader.join();
    EXPECT_EQ(rows, 2);
}

TEST(SQLFiles, ALargeCacheBeginsAnewOnceAQueryHasMetItsDamage) {
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("a.db"));
    const auto lengthOfItsRow = [&] {
        BaseAutoreleaseInstance pool;
        int32_t length = -1;
        // Appending an empty string makes SQLite read the whole value. An empty table gives 0
        // through coalesce, while a failed query leaves the -1.
        SQLWrapper::openWithCreationQuery(path, SQLMode::Replaceable, "CREATE TABLE t(a)"_S)
            ->executeQuery("SELECT coalesce(max(length(a || '')), 0) FROM t"_S, &length);
        return length;
    };
    // One million zero bytes become two million hex digits, so the row spreads over many pages of
    // the file.
    SQLWrapper::openWithCreationQuery(path, 0, "CREATE TABLE t(a); INSERT INTO t VALUES(hex(zeroblob(1e6)))"_S)
        ->close();
    ASSERT_EQ(lengthOfItsRow(), 2'000'000);

    const std::string noise(4096, '\x7F');
    BaseFile* file = BaseFile::fileAtPath(path, BaseFile::OpenForAppending);
    // Overwrites bytes 4096 to 8191 and leaves the start of the file with its header intact, so
    // the damage shows when a query reads the table and not on opening.
    ASSERT_TRUE(file->setOffset(4096) && file->writeIO(noise.data(), noise.size()) && file->commitAtomicWrite());
    // This query meets the damage. Its result does not matter, and the file keeps its size until
    // the next opening, which begins anew with an empty table.
    lengthOfItsRow();
    EXPECT_GT(BaseFile::fileSizeAtPath(path), 2'000'000) << "so large a file is not searched";
    EXPECT_EQ(lengthOfItsRow(), 0);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("a.db-damaged"))));
}

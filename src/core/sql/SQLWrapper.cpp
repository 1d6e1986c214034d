/*
 * Opens, fills and queries SQLite databases. openFile holds a mutex per file while it hands out
 * the connection that is already shared, or opens the file, tests it and, given a creation step,
 * makes its content anew. Queries pass through run, which gets a compiled statement from the cache
 * and lets SQLRun bind, step and store. Failures end in error, which notes the code and then
 * throws; those notes decide whether a file may be discarded. run, close and replaceContent take
 * the same scopedLock, which has to be recursive, as closeIfReplaced calls close under it.
 */
#include "core/sql/SQLWrapper.h"

#include <sqlite3.h>

#include <algorithm>

#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/objects/WeakRefObject.h"
#include "core/sql/ReadEncryptedFileLayer.h"
#include "core/sql/writeAheadLog.h"
#include "core/threads/BaseThread.h"
#include "core/threads/StartsAgain.h"
#include "core/values/UnitText.h"
#include "platform/file_lock.h"

namespace {

constexpr std::string_view inMemory = ":memory:";

/// Called by SQLite while another program holds the file: waits for a moment, or gives up with 0.
int waitForLock(void*, int waitsBefore) {
    constexpr int longestWait = 50, mostWaits = 125;  // 5 seconds: a slow disk takes that long for one commit
    const auto* thread = dynamic_cast<const StartsAgain*>(BaseThread::getCurrentThread());
    if (waitsBefore == mostWaits || (thread && thread->isOver())) return 0;
    // The waits grow by a millisecond each: 1 to 50 ms make 1275 ms, and 75 more of 50 ms make
    // 3750 ms, together about 5 seconds.
    std::this_thread::sleep_for(std::chrono::milliseconds(std::min(waitsBefore + 1, longestWait)));
    return 1;
}

/// Keeps other programs from writing as long as it lives. Doesn't wait for one that does so.
struct ReadTransaction {
    explicit ReadTransaction(sqlite3* connection)
        : connection_(connection && sqlite3_get_autocommit(connection) ? connection : nullptr) {
        if (!connection_) return;  // it is closed, or nobody else can write during its transaction
        // Without a handler a lock held elsewhere gives SQLITE_BUSY at once.
        sqlite3_busy_handler(connection_, nullptr, nullptr);
        // BEGIN alone locks nothing yet; it is the SELECT that starts reading and so meets the
        // other program's lock.
        isBegun = execute("BEGIN; SELECT 1 FROM sqlite_master") != SQLITE_BUSY;
        sqlite3_busy_handler(connection_, waitForLock, nullptr);
    }
    ~ReadTransaction() {
        // Needed after a busy SELECT too, since the BEGIN before it has succeeded and left a
        // transaction open.
        if (connection_) execute("COMMIT");
    }
    ReadTransaction(const ReadTransaction&) = delete;
    ReadTransaction& operator=(const ReadTransaction&) = delete;

    bool isBegun = true;

private:
    // The low byte is the primary code: SQLITE_BUSY_SNAPSHOT, 517, would become SQLITE_BUSY, 5.
    int execute(const char* sql) { return sqlite3_exec(connection_, sql, nullptr, nullptr, nullptr) & 0xFF; }

    sqlite3* const connection_;
};

/// The database that all who open one file share while somebody keeps it.
class DatabaseReference final : public Object<"DatabaseReference"> {
public:
    static DatabaseReference* forFile(BaseString* path) {
        // Never destroyed, so it can still be used while static objects are torn down at exit.
        static BaseDictionary& references = *new BaseDictionary();
        return static_cast<DatabaseReference*>(
            references.objectForKeyCreating(BaseFile::fileIdentifier(path), [] { return make<DatabaseReference>(); }));
    }

    void add(SQLWrapper* connection) {
        // Connections that have died are dropped here, or the list would grow with every opening.
        std::erase_if(connections_, [](const auto& known) { return !known.get(); });
        connections_.emplace_back(connection);
    }
    void closeFormerFile(BaseString* path) {
        // Collected with |=, which calls closeIfReplaced on every living connection; a
        // short-circuiting || would stop at the first log. The log goes only after all of them are
        // closed.
        bool isLogLeft = false;
        for (const auto& connection : connections_)
            if (SQLWrapper* known = connection.get()) isLogLeft |= known->closeIfReplaced();
        if (isLogLeft) writeAheadLog::remove(BaseFile::genericPathToOS(path)->utf8());
    }

    // Recursive, so that a creation or check step, which runs under it, can open the same file
    // again on its thread.
    std::recursive_mutex mutex;  ///< held while the file is opened or made
    Weak<SQLWrapper> target;

private:
    std::vector<Weak<SQLWrapper>> connections_;  ///< also those that are not shared
};

bool hasTables(SQLWrapper* database) {
    auto* names = database->getTableNames();
    return names && names->count() > 0;
}

/// An empty file of this name tells the next opening of a replaceable database that a query has met damage.
BaseString* damageMarkOf(BaseString* path) { return formatted("%S-damaged", path); }

/// Held by the program that makes a database, in whatever folder that is.
BaseString* makersLock() { return formatted("%S%P", BaseFile::temporaryDirectory(), "databases.lock"); }

bool discard(BaseString* path, uint16_t mode) {
    // Either cuts the file to nothing where it is, or moves it aside; in the second case openDB
    // creates a new one under the old path.
    if (!(mode & SQLMode::KeepDamagedFile)) return make<BaseFile>(path)->setLength(0);
    BaseString* aside =
        BaseFile::uniquePath(path->stringByDeletingLastPathComponent(), path->lastPathComponent(), "damaged"_S);
    logWarning("The database %S is damaged, and is kept as %S", path, aside);
    return BaseFile::movePath(path, aside);
}

}  // namespace

// Opening and closing

SQLWrapper::SQLWrapper(BaseString* path, uint16_t mode)
    : path_(path),
      mode_(mode),
      statements_(makeRetained<BaseCache>(4u << (mode >> 3 & 3), [this](BaseImmutableObject* sql) {
          // Runs when the cache lacks the text. Bits 3 and 4 of the mode give the number passed to
          // the cache: 4, 8, 16 or 32.
          const auto statement = compileSingleStatement(static_cast<BaseString*>(sql));
          if (statement && mode_ & SQLMode::LogQueryPlans) logQueryPlan(static_cast<BaseString*>(sql));
          return retainAutorelease(statement.get());
      })) {}

SQLWrapper::~SQLWrapper() { close(); }

SQLWrapper* SQLWrapper::openWithCreationQuery(BaseString* path, uint16_t mode, BaseString* creationSQL,
                                              const Step& check) {
    return open(
        path, mode, [=](SQLWrapper* database) { return database->executeQuery(creationSQL); }, check);
}

SQLWrapper* SQLWrapper::open(BaseString* path, uint16_t mode, const Step& creation, const Step& check) {
    BaseAutoreleaseInstance pool;
    // A null path, an empty one and ":memory:" all lead to a database in memory.
    const bool isFile = path && !path->isEmpty() && path->view() != inMemory;
    return pool.keep(isFile ? openFile(path, mode, creation, check) : openInMemory(mode, creation, check));
}

SQLWrapper* SQLWrapper::openInMemory(uint16_t mode, const Step& creation, const Step& check) {
    auto* database = new (AUTORELEASE) SQLWrapper(str(inMemory), mode);
    const bool isFine =
        database->openDB() && (!creation || database->passes(creation)) && (!check || database->passes(check));
    return isFine ? database : nullptr;
}

SQLWrapper* SQLWrapper::openFile(BaseString* path, uint16_t mode, const Step& creation, const Step& check) {
    const bool isReadOnly = mode & SQLMode::ReadOnly;
    if (!BaseFile::fileAtPath(path, isReadOnly ? BaseFile::MustExist : BaseFile::CreateIfMissing)) return nullptr;
    DatabaseReference* reference = DatabaseReference::forFile(path);
    std::unique_lock lock(reference->mutex);
    // Has to come before the look at target, as it may close that very connection.
    reference->closeFormerFile(path);
    SQLWrapper* living = reference->target.get();
    if (living && !living->connection()) living = nullptr;  // somebody closed it for all
    const bool isShared = !(mode & SQLMode::Unshared);
    // A connection that writes also serves those who only read, but not the other way round.
    if (living && isShared && (isReadOnly || !(living->mode_ & SQLMode::ReadOnly))) {
        lock.unlock();  // whoever keeps the database busy may want to open it once more
        return !check || living->passes(check) ? living : nullptr;
    }

    auto* database = new (AUTORELEASE) SQLWrapper(path, mode);
    const Step& isUsable = check ? check : hasTables;
    const bool isEmpty = BaseFile::fileSizeAtPath(path) == 0;
    // Noted before the file is tried, so that a change by another program while this one waits for
    // its turn shows up below.
    const uint64_t edition = BaseFile::editionAtPath(path);
    bool isFine = database->openContent(isUsable);
    // Never under the feet of somebody who reads the file, nor because it is locked or the disk fails.
    if (!isFine && creation && !isReadOnly && !living && !database->hasFileFailed_) {
        // Another program may have met the same file at the same moment, and have made it by now.
        const platform::FileLock turn(BaseFile::genericPathToOS(makersLock())->view());
        // An unchanged file would fail the same test again, so only another edition is worth a
        // second try.
        isFine = BaseFile::editionAtPath(path) != edition && database->openContent(isUsable);
        if (!isFine && !database->hasFileFailed_)  // what was empty isn't emptied: it may just be filled
            isFine = (isEmpty || discard(path, mode)) && database->beginAnew(creation, isUsable);
    }
    if (!isFine) return nullptr;
    // A writer opened beside a shared reader takes the reader's place here, and later callers get
    // the writer.
    if (isShared) reference->target = database;
    reference->add(database);
    return database;
}

bool SQLWrapper::closeIfReplaced() {
    const std::string file = BaseFile::genericPathToOS(path_)->utf8();
    // Compared before the lock is taken, so that a busy connection whose file is still in place
    // isn't waited for.
    if (platform::fileStatus(file).identity == fileIdentity_) return false;
    const Lock lock = scopedLock();
    if (!connection_ || !writeAheadLog::isUsedBy(connection_)) return false;
    // Has to be asked while the connection is open; the caller removes the log once all are
    // closed.
    const bool isLogLeft = writeAheadLog::isThatOf(connection_, file);
    // SQLite would move the old changes over and remove the log by its name, whosever that is now.
    sqlite3_db_config(connection_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    close();
    return isLogLeft;
}

bool SQLWrapper::openContent(const Step& isUsable) {
    // An empty file isn't even opened. The search for damage comes last, after the cheaper reasons
    // to refuse.
    if (BaseFile::fileSizeAtPath(path_) != 0 && openDB() && passes(isUsable) && isIntact()) return true;
    close();
    // Damage found in this attempt mustn't count in the next, or isIntact would refuse a file that
    // another program has made anew meanwhile.
    damageCount_ = 0;
    return false;
}

bool SQLWrapper::beginAnew(const Step& creation, const Step& isUsable) {
    if (!openDB() || !createContent(creation) || !passes(isUsable)) return false;
    // Deleted only once the new content has passed: after a failure the mark stays, and the next
    // opening begins anew again.
    if (mode_ & SQLMode::Replaceable) BaseFile::deleteFile(damageMarkOf(path_));
    return true;
}

bool SQLWrapper::openDB() {
    BaseString* path = path_->view() == inMemory ? path_.get() : BaseFile::genericPathToOS(path_);
    const bool wantsToWrite = !(mode_ & SQLMode::ReadOnly);
    const auto connectToFile = [&] {
        return wantsToWrite ? connect(path->utf8(), SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE)
                            : connectReadOnly(path->utf8());
    };
    const auto canOnlyRead = [this] { return sqlite3_db_readonly(connection_, "main") == 1; };
    int result = connectToFile();
    // Where another program reads the file and lets nobody write meanwhile, SQLite does without and reports success.
    if (wantsToWrite && result == SQLITE_OK && canOnlyRead()) {
        close();
        if (std::FILE* file = platform::openFile(path->view(), "rb+")) std::fclose(file);  // waits for that program
        result = connectToFile();
        if (result == SQLITE_OK && canOnlyRead()) logWarning("The database %S can't be written", path_);
    }
    // closeIfReplaced compares this with whatever file lies under the path later.
    fileIdentity_ = platform::fileStatus(path->view()).identity;
    if (result == SQLITE_OK) return true;
    logError("Unable to open db at path %S", path_);
    noteErrorCode(result);
    close();
    return false;
}

int SQLWrapper::connect(const char* path, int flags, const char* fileLayer) {
    sqlite3* connection = nullptr;
    const int result = sqlite3_open_v2(path, &connection, flags, fileLayer);
    // Stored even after a failure, because SQLite mostly gives a handle then too, and openDB has
    // to close it.
    connection_ = connection;
    if (result != SQLITE_OK) return result;
    sqlite3_busy_handler(connection, waitForLock, nullptr);
    // A replaceable database forgoes the wait, since it can be made anew after a power cut.
    setWaitsForDisk(!(mode_ & SQLMode::Replaceable));
    return result;
}

int SQLWrapper::connectReadOnly(const char* path) {
    const std::string name = mode_ & SQLMode::Unchanging ? writeAheadLog::nameToReadWithoutTrace(path) : path;
    const int opened = connect(name.c_str(), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
    if (opened != SQLITE_OK) return opened;
    sqlite3_stmt* probe = nullptr;
    // sqlite3_open_v2 doesn't read the file yet. Compiling a query does, and only then does
    // SQLITE_NOTADB show. That code alone leads to a second try through the other file layer.
    const int result = sqlite3_prepare_v2(connection_, "SELECT * from sqlite_master", -1, &probe, nullptr);
    sqlite3_finalize(probe);
    if (result != SQLITE_NOTADB) return result;
    close();
    return connect(path, SQLITE_OPEN_READONLY, ReadEncryptedFileLayer::registeredName());
}

void SQLWrapper::setWaitsForDisk(bool waits) {
    const char* sql = waits ? "PRAGMA synchronous=FULL" : "PRAGMA synchronous=OFF";
    sqlite3_exec(connection_, sql, nullptr, nullptr, nullptr);
}

void SQLWrapper::close() {
    const Lock lock = scopedLock();
    // The cached statements belong to this connection and go before it.
    statements_->clear();
    // A statement still held by a cursor doesn't hinder this: sqlite3_close_v2 keeps the
    // connection alive inside SQLite until the last statement is finalized.
    sqlite3_close_v2(connection_.exchange(nullptr));
}

bool SQLWrapper::canBeWritten() {
    const Lock lock = scopedLock();
    const auto canOnlyRead = [this] { return sqlite3_db_readonly(connection_, "main") == 1; };
    if (!connection_ || mode_ & SQLMode::ReadOnly) return false;
    if (!canOnlyRead()) return true;
    // An open transaction would be lost with the old connection.
    if (!sqlite3_get_autocommit(connection_)) return false;
    // Set aside rather than closed, because openDB overwrites connection_; when that fails, the
    // old connection returns to its place.
    sqlite3* before = connection_.exchange(nullptr);
    if (!openDB()) {
        connection_ = before;
        return false;
    }
    // These were compiled for the old connection.
    statements_->clear();
    sqlite3_close_v2(before);
    return !canOnlyRead();
}

// Makes up to three attempts: as things are, then with the journal in memory when the disk is
// full, and at last on an emptied file when the old content is no readable database.
bool SQLWrapper::replaceContent(SQLWrapper* source) {
    const Lock lock = scopedLock();
    int result = connection_ || openDB() ? copyPagesFrom(source) : SQLITE_CANTOPEN;
    constexpr int64_t mostBytesInMemory = 100'000'000;
    if (result == SQLITE_FULL && BaseFile::fileSizeAtPath(path_) <= mostBytesInMemory) {
        // Perhaps there is room for the new content, but not for the journal of the old one as well.
        sqlite3_exec(connection_, "PRAGMA journal_mode=MEMORY", nullptr, nullptr, nullptr);
        result = copyPagesFrom(source);
        sqlite3_exec(connection_, "PRAGMA journal_mode=DELETE", nullptr, nullptr, nullptr);
    }
    if (result == SQLITE_NOTADB || result == SQLITE_CORRUPT) {  // not even the first page can be read, by anybody
        close();
        result = makeRetained<BaseFile>(path_)->setLength(0) && openDB() ? copyPagesFrom(source) : SQLITE_IOERR;
    }
    // The copy ends with SQLITE_DONE, not SQLITE_OK. The damage counted so far went with the old
    // pages.
    if (result == SQLITE_DONE)
        damageCount_ = 0;
    else
        logError("The content of %S can't be replaced: %s", path_, sqlite3_errstr(result));
    return result == SQLITE_DONE;
}

/// As one transaction.
int SQLWrapper::copyPagesFrom(SQLWrapper* source) {
    constexpr int pagesInAStep = 256;  // others can read the source between two steps
    statements_->clear();
    // SQLite refuses to begin a copy into a database with an open transaction, so an unfinished
    // one is given up.
    if (!sqlite3_get_autocommit(connection_)) sqlite3_exec(connection_, "ROLLBACK", nullptr, nullptr, nullptr);
    sqlite3_backup* copy = sqlite3_backup_init(connection_, "main", source->connection_, "main");
    if (!copy) return sqlite3_errcode(connection_);
    int result = SQLITE_OK;
    while (result == SQLITE_OK) result = sqlite3_backup_step(copy, pagesInAStep);
    const int end = sqlite3_backup_finish(copy);
    // A busy step ends the loop, yet sqlite3_backup_finish reports SQLITE_OK for it; the result of
    // the step then tells that the copy is incomplete.
    return (end == SQLITE_OK ? result : end) & 0xFF;
}

bool SQLWrapper::passes(const Step& step) {
    try {
        return step(this);
    } catch (const BaseException& exception) {
        // Only a BaseException counts as not passed; the std::bad_alloc that error throws when
        // SQLite lacks memory goes on to the caller.
        exception.log();
        return false;
    }
}

/// Without waiting for the disk: a power cut loses nothing but an empty file, which the next opening makes anew. The
/// first change after it brings all of the file to the disk.
bool SQLWrapper::createContent(const Step& creation) {
    // Set before BEGIN and restored after the end, as SQLite doesn't change this setting within a
    // transaction.
    setWaitsForDisk(false);
    const bool isCreated = passesAsOneTransaction(creation);
    if (connection_) setWaitsForDisk(!(mode_ & SQLMode::Replaceable));
    return isCreated;
}

bool SQLWrapper::passesAsOneTransaction(const Step& step) {
    const auto execute = [this](const char* sql) {
        return sqlite3_exec(connection_, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
    };
    // Makes transaction commands in the step's SQL compile to nothing. A script "BEGIN; CREATE
    // TABLE t(a); COMMIT" then only creates the table, and the outer transaction stays open around
    // it.
    const auto ignoreTransactions = [](void*, int action, const char*, const char*, const char*, const char*) {
        return action == SQLITE_TRANSACTION ? SQLITE_IGNORE : SQLITE_OK;
    };
    if (!execute("BEGIN")) return false;
    // Set after the BEGIN above and lifted before the COMMIT below, which would otherwise be
    // ignored themselves.
    sqlite3_set_authorizer(connection_, ignoreTransactions, nullptr);
    const bool hasPassed = passes(step);
    // The step may have closed the database, and the transaction ended with it.
    if (!connection_) return false;
    sqlite3_set_authorizer(connection_, nullptr, nullptr);
    statements_->clear();  // some were compiled to do nothing
    if (hasPassed && execute("COMMIT")) return true;
    execute("ROLLBACK");
    return false;
}

// Queries

bool SQLWrapper::run(BaseString* sql, std::span<const SQLArgument> arguments) {
    const Lock lock = scopedLock();
    return runLoggingErrors([&] {
        if (!sql) error("Received NULL SQL request"_S);
        lastQuery_ = sql;
        const auto statement = statementFor(sql, "Multiple SQL instructions only supported without input or output"_S);
        if (statement) return runOne(statement, arguments);
        // Null stands for several instructions, a text that doesn't compile or a closed database.
        // "CREATE TABLE a(x); CREATE TABLE b(x)" goes on to runAll without arguments, but throws
        // with one.
        if (!arguments.empty() || !connection_) error(lastError_);
        runAll(sql->utf8());
        return true;
    });
}

bool SQLWrapper::tryReading(const std::function<void()>& work) {
    bool isDone = false;
    tryUnderLock([&] {
        const ReadTransaction transaction(connection_);
        if (!transaction.isBegun) return;
        work();
        // Reached only when work has run to its end, so a transaction that couldn't begin gives
        // false.
        isDone = true;
    });
    return isDone;
}

bool SQLWrapper::runOne(SQLStatement* statement, std::span<const SQLArgument> arguments) {
    SQLRun run(*this, statement, arguments, SQLRun::Borrowed);
    bool hasRow = false;
    for (; run.step(); hasRow = true) {
        // Checked before storing, so a second row throws instead of overwriting the first.
        if (hasRow && !run.takesManyRows()) error("Multiple row output require an output array"_S);
        run.storeRow();
    }
    // storeEnd comes first: after a row, hasRow would skip it, and a row id or change count would
    // stay unwritten.
    return run.storeEnd() || hasRow;
}

void SQLWrapper::runAll(const char* sql) {
    // An error rolls back only what this text began; a transaction open before is left to whoever
    // began it.
    const bool isOwnTransaction = sqlite3_get_autocommit(connection_);
    try {
        while (*sql) {
            sqlite3_stmt* compiled = nullptr;
            // Moves sql behind the instruction just compiled. Blank space or a comment at the end
            // compiles to null without an error, and the loop ends at the closing zero.
            if (sqlite3_prepare_v2(connection_, sql, -1, &compiled, &sql) != SQLITE_OK)
                error(formatted("parse error: %s", engineMessage()));
            const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement(compiled, sqlite3_finalize);
            if (compiled && sqlite3_step(compiled) != SQLITE_DONE)
                error(formatted("execution error: %s", engineMessage()));
        }
    } catch (...) {
        if (isOwnTransaction && !sqlite3_get_autocommit(connection_))
            sqlite3_exec(connection_, "ROLLBACK", nullptr, nullptr, nullptr);
        throw;
    }
}

Retained<SQLStatement> SQLWrapper::statementFor(BaseString* sql, BaseString* whenSeveral) {
    // Set in advance to what null will mean. compileSingleStatement replaces it when the text
    // doesn't compile, and the comparison below recognizes that by the changed pointer.
    lastError_ = connection_ ? whenSeveral : "The database is closed"_S;
    if (!connection_) return nullptr;
    BaseAutoreleaseInstance pool;
    auto* statement = static_cast<SQLStatement*>(statements_->objectForKey(sql));
    // A statement has only one position in its rows. The same query inside the loop of a cursor
    // therefore gets a statement of its own, outside the cache.
    if (statement && statement->isRunning) return compileSingleStatement(sql);
    // What is missing now may be there the next time.
    if (!statement && lastError_ != whenSeveral) statements_->removeObjectForKey(sql);
    return statement;
}

Retained<SQLStatement> SQLWrapper::compileSingleStatement(BaseString* sql) {
    sqlite3_stmt *compiled = nullptr, *second = nullptr;
    const char* rest = nullptr;
    if (sqlite3_prepare_v2(connection_, sql->utf8(), -1, &compiled, &rest) != SQLITE_OK) {
        lastError_ = formatted("SQLite error: %s", engineMessage());
        noteErrorCode(sqlite3_errcode(connection_));
        return nullptr;
    }
    // Owns the compiled statement from here, which finalizes it also where null is returned.
    const auto statement = makeRetained<SQLStatement>(*this, compiled);
    // Compiles the rest as well: "SELECT 1; " leaves nothing and counts as single, "SELECT 1;
    // SELECT 2" doesn't.
    const bool isLast = sqlite3_prepare_v2(connection_, rest, -1, &second, nullptr) == SQLITE_OK && !second;
    sqlite3_finalize(second);
    return compiled && isLast ? statement.get() : nullptr;
}

void SQLWrapper::logQueryPlan(BaseString* sql) {
    // Goes past the cache, whose creating function calls this and would go on to explain the
    // explanation.
    const auto explanation = compileSingleStatement(formatted("EXPLAIN QUERY PLAN %S", sql));
    auto* steps = make<BaseTypedArray<BaseDictionary>>();
    while (explanation && sqlite3_step(explanation->compiled) == SQLITE_ROW) {
        steps->addObject(make<BaseDictionary>());
        explanation->storeRowIn(steps->lastObject());
    }
    if (steps->count() > 0) logDebug("%S: %@", sql, steps);
}

// Tables and columns

BaseTypedArray<BaseString>* SQLWrapper::getTableNames(bool includeInternal) {
    BaseTypedArray<BaseString>* names = nullptr;
    if (!executeQuery("SELECT `name` FROM sqlite_master WHERE `type`='table';"_S, &names)) return nullptr;
    if (includeInternal) return names;
    // ANALYZE makes sqlite_stat1, and an R*Tree t keeps its data in t_rowid, t_node and t_parent.
    // An ordinary table called my_node is left out too.
    names->removeObjectsPassingTest([](BaseObject* object) {
        const std::string_view name = static_cast<BaseString*>(object)->view();
        return name == "sqlite_stat1" || name.ends_with("_rowid") || name.ends_with("_node") ||
               name.ends_with("_parent");
    });
    return names;
}

BaseTypedArray<BaseString>* SQLWrapper::getColumnNames(BaseString* table) {
    BaseTypedArray<BaseString>* names = nullptr;
    return executeQuery("SELECT name FROM pragma_table_info(?);"_S, table, &names) ? names : nullptr;
}

bool SQLWrapper::hasColumn(BaseString* table, BaseString* column) {
    bool isThere = false;
    // count(*) gives a row even for an unknown table, which then counts 0. The comparison heeds
    // case: ID isn't found where the column is called id.
    return executeQuery("SELECT count(*) FROM pragma_table_info(?) WHERE name=?;"_S, table, column, &isThere) &&
           isThere;
}

BaseString* SQLWrapper::quotedIdentifier(BaseString* name) {
    // The name a"b becomes "a""b".
    return formatted("\"%S\"", BaseString::stringByReplacingOccurrences(name, "\""_S, "\"\""_S));
}

uint8_t SQLWrapper::unitKindOfColumn(const char* table, const char* column) {
    if (!table || !column) return 0;
    auto known = unitKinds_.find(table);
    // A table without unit columns is kept as an empty map, so it isn't read again for every
    // column.
    if (known == unitKinds_.end()) known = unitKinds_.emplace(table, readUnitKinds(table)).first;
    const auto entry = known->second.find(column);
    return entry == known->second.end() ? uint8_t{0} : entry->second;
}

SQLWrapper::ColumnUnitKinds SQLWrapper::readUnitKinds(const char* table) {
    constexpr std::string_view prefix = "REAL_";
    ColumnUnitKinds kinds;
    // Compiled directly, as executeQuery would put this text into lastQuery_, and a later error
    // would name the wrong query.
    const auto columns = compileSingleStatement("SELECT name, type FROM pragma_table_info(?);"_S);
    if (!columns) return kinds;
    BaseString *name, *type;
    const SQLArgument arguments[] = {sqlArgument::from(table), sqlArgument::from(&name), sqlArgument::from(&type)};
    for (SQLRun run(*this, columns, arguments, SQLRun::Borrowed); run.step();) {
        run.storeRow();
        // Of the type REAL_m, only m is looked up. Other types get no entry, which
        // unitKindOfColumn reports as 0.
        if (type->view().starts_with(prefix))
            kinds[name->utf8()] = unitForName(type->view().substr(prefix.size())).kind;
    }
    return kinds;
}

// Errors

void SQLWrapper::error(BaseString* message) {
    // Noted before the throw, since whoever catches it still decides by hasFileFailed_ and
    // damageCount_.
    noteErrorCode(sqlite3_errcode(connection_));
    // For a null connection sqlite3_errcode gives SQLITE_NOMEM, so a closed database would pass
    // for lack of memory without the first test.
    if (connection_ && sqlite3_errcode(connection_) == SQLITE_NOMEM) throw std::bad_alloc();
    throwException<SQLException>(Dict("query"_S, lastQuery_, "error"_S, message));
}

const char* SQLWrapper::engineMessage() const { return sqlite3_errmsg(connection_); }

void SQLWrapper::noteErrorCode(int code) {
    // Mistakes in a query and broken constraints say nothing about the file. Damage is counted;
    // the rest, such as a lock or a disk error, sets hasFileFailed_, which keeps openFile from
    // discarding the file. The low byte turns SQLITE_CORRUPT_INDEX, 779, into SQLITE_CORRUPT, 11.
    switch (code & 0xFF) {
        case SQLITE_OK:
        case SQLITE_ROW:
        case SQLITE_DONE:
        case SQLITE_ERROR:
        case SQLITE_CONSTRAINT:
            return;
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
            return noteDamage();
        case SQLITE_FULL:
            hasFileFailed_ = true;
            return noteLackOfRoom();
        default:
            hasFileFailed_ = true;
    }
}

// Damage

void SQLWrapper::noteDamage() {
    // Counts every time, but makes the mark only at the first damage; isIntact looks for it at the
    // next opening.
    if (damageCount_++ == 0 && mode_ & SQLMode::Replaceable)
        BaseFile::fileAtPath(damageMarkOf(path_), BaseFile::CreateIfMissing);
}

void SQLWrapper::noteLackOfRoom() {
    constexpr uint64_t roomForAnyChange = 50'000'000;
    // With 50 MB or more free, a full disk is a doubtful reason, and damage is suspected: at once
    // if some was met before, otherwise by a later search.
    if (BaseFile::availableDiskCapacity(path_) < roomForAnyChange) return;
    if (damageCount_ > 0) return noteDamage();
    if (doubt_ == Doubt::None) doubt_ = Doubt::Open;
}

void SQLWrapper::searchForDamageIfDoubtful() {
    if (doubt_ != Doubt::Open) return;
    BaseAutoreleaseInstance pool;
    // Set before the search and never back to None here, so noteLackOfRoom can't open the doubt
    // again.
    doubt_ = Doubt::Cleared;
    // Unshared, because a shared opening could hand back this very connection.
    SQLWrapper* reader = open(path_, SQLMode::ReadOnly | SQLMode::Unshared);
    if (!reader) return;
    reader->searchForDamage();
    // The reader isn't replaceable and makes no mark, so its finding is noted here once more.
    if (reader->damageCount() > 0) noteDamage();
}

void SQLWrapper::searchForDamage() {
    BaseString* verdict = nullptr;
    // The limit of 1 gives a single row, either "ok" or the first fault, which fits the one
    // output. A query that itself fails on damage is counted through error.
    if (executeQuery("PRAGMA quick_check(1)"_S, &verdict) && !objectsAreEqual(verdict, "ok"_S)) noteDamage();
}

bool SQLWrapper::isIntact() {
    constexpr int64_t searchedInNoTime = 1 << 20;  // bytes; the main thread may be waiting
    if (!(mode_ & SQLMode::Replaceable)) return true;
    // Up to 1,048,576 bytes the file is searched now. A larger one is refused only for damage
    // already met while opening it, or for the mark left by an earlier query.
    if (BaseFile::fileSizeAtPath(path_) <= searchedInNoTime) searchForDamage();
    if (damageCount_ == 0 && !BaseFile::fileExistsAtPath(damageMarkOf(path_))) return true;
    logWarning("The database %S is damaged, and begins anew", path_);
    return false;
}

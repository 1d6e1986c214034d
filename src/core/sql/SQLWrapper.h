#pragma once

#include <atomic>
#include <map>

#include "core/containers/BaseCache.h"
#include "core/logging/BaseException.h"
#include "core/sql/SQLCallbackContext.h"
#include "core/sql/SQLRun.h"
#include "core/threads/BaseLockableCollection.h"

struct sqlite3;

/// How a database is opened: flags that add up.
namespace SQLMode {
enum Flag : uint16_t {
    ReadWrite = 0,  ///< a missing file is created
    ReadOnly = 1,
    ThrowErrors = 2,  ///< queries throw an `SQLException` in place of logging it and answering false
    LogQueryPlans = 4,
    // How many compiled statements are kept; otherwise 4
    Keep8Statements = 8,
    Keep16Statements = 16,
    Keep32Statements = 24,
    KeepDamagedFile = 32,  ///< for what the user made: a file that begins anew is first moved aside, as "NAME.damaged"
    Unshared = 64,         ///< a connection of its own, with its own transactions, to the file that is there now
    /// For what is soon made again: nothing waits for the disk, and a file with damage deep inside begins anew too. A
    /// small one is searched for that when it is opened; in a large one a query must have met it before.
    Replaceable = 128,
    /// With `ReadOnly`: nobody writes to the file while it is open, and nothing is to be left beside it.
    Unchanging = 256,
};
}  // namespace SQLMode

/// An SQLite database. All who open one file share its connection, for as long as one of them keeps it.
///
/// Any thread may use it; each call has the database to itself until it returns.
class SQLWrapper final : public Object<"SQLWrapper">, public BaseLockableCollection {
public:
    /// A step of opening, which tells whether the database is fine.
    using Step = std::function<bool(SQLWrapper*)>;

    /// Null when the database can't be opened or `check` refuses it; without a check it needs a table. Where `creation`
    /// is given and the file may be written, a file that is empty, damaged or refused begins anew. One that could not
    /// be read for any other reason, such as a lock, stays untouched. ":memory:" is a new database each time.
    ///
    /// The creation of a file is one transaction, whatever it begins and commits itself: all of it lasts, or nothing.
    static SQLWrapper* open(BaseString* path, uint16_t mode, const Step& creation = {}, const Step& check = {});
    /// With any number of statements that create the tables.
    static SQLWrapper* openWithCreationQuery(BaseString* path, uint16_t mode, BaseString* creationSQL,
                                             const Step& check = {});
    ~SQLWrapper() override;

    /// Runs one statement: `executeQuery("SELECT a, b FROM t WHERE c = ?"_S, c, &a, &b)`. Values go to the "?" in
    /// their order; variables given by their address take the columns of the single row. In place of these, one
    /// collection may take all: a dictionary the row, an array a dictionary for each row, a typed array of strings or
    /// numbers the only column of each.
    ///
    /// True when it ran and the outputs have a result. A text without arguments may hold many statements.
    template <class... A>
    bool executeQuery(BaseString* sql, const A&... arguments) {
        const std::array<SQLArgument, sizeof...(A)> list = {sqlArgument::from(arguments)...};
        return run(sql, list);
    }

    /// Runs work that only reads. False at once, with nothing done, while another thread or another program has the
    /// database to itself.
    bool tryReading(const std::function<void()>& work);

    /// Null when the query fails. Tables of SQLite itself and of R-trees only on demand.
    BaseTypedArray<BaseString>* getTableNames(bool includeInternal = false);
    BaseTypedArray<BaseString>* getColumnNames(BaseString* table);
    bool hasColumn(BaseString* table, BaseString* column);
    /// A name from outside as part of a query.
    static BaseString* quotedIdentifier(BaseString* name);

    /// Makes a function that queries may call. The owner lives as long as the database. False when the name is refused.
    bool registerLambda(SQLCallback callback, BaseString* name, int argumentCount, BaseObject* owner = nullptr);

    /// Lets go of the file at once, for all who share the connection. An open transaction is rolled back.
    void close();
    /// Closes a file in write-ahead mode if somebody has put another one in its place. True if its log lies beside that
    /// one now: SQLite would write the old changes into the new file.
    bool closeIfReplaced();
    sqlite3* connection() const { return connection_; }  ///< null when closed

    /// A file that could only be read when it was opened is opened anew, once for each call. Not within a transaction.
    bool canBeWritten();

    /// Whether anything has failed because of the file itself: it is locked or write-protected, or its disk is full or
    /// gone. That says nothing about the content.
    bool hasFileFailed() const { return hasFileFailed_; }
    /// How often a query has failed because the file is damaged; not because it is locked, or its disk is full or gone.
    uint32_t damageCount() const { return damageCount_; }
    /// Reads all of the file. What it finds is counted as well.
    void searchForDamage();
    /// After a query was refused for lack of room though the disk has some, as damaged links between pages are told
    /// too: searches once for damage, while others read on.
    void searchForDamageIfDoubtful();
    /// Takes over all tables of another database in place of its own, at once for all who have the file open, also in
    /// other programs; an open transaction is lost. After a failure nothing has changed.
    bool replaceContent(SQLWrapper* source);

    /// Throws an `SQLException` with the latest query, or `std::bad_alloc` where SQLite was refused memory.
    [[noreturn]] void error(BaseString* message);
    const char* engineMessage() const;
    /// The unit kind that a column was declared with, as in "REAL_NM"; 0 for none.
    uint8_t unitKindOfColumn(const char* table, const char* column);

private:
    friend class SQLCursor;
    using ColumnUnitKinds = std::map<std::string, uint8_t, std::less<>>;

    SQLWrapper(BaseString* path, uint16_t mode);

    static SQLWrapper* openInMemory(uint16_t mode, const Step& creation, const Step& check);
    static SQLWrapper* openFile(BaseString* path, uint16_t mode, const Step& creation, const Step& check);
    /// Opens the file, unless it is empty, damaged or refused.
    bool openContent(const Step& isUsable);
    bool beginAnew(const Step& creation, const Step& isUsable);
    bool openDB();
    // SQLite's result codes
    int connect(const char* path, int flags, const char* fileLayer = nullptr);
    int connectReadOnly(const char* path);
    bool isIntact();
    bool passes(const Step& step);
    bool createContent(const Step& creation);
    bool passesAsOneTransaction(const Step& step);
    int copyPagesFrom(SQLWrapper* source);
    /// Whether a commit returns only when it would survive a power cut.
    void setWaitsForDisk(bool waits);

    bool run(BaseString* sql, std::span<const SQLArgument> arguments);
    bool runOne(SQLStatement* statement, std::span<const SQLArgument> arguments);
    void runAll(const char* sql);
    /// Runs work that may throw an `SQLException`, which is logged unless callers want it. False when it was thrown.
    template <class Work>
    bool runLoggingErrors(Work work) {
        if (mode_ & SQLMode::ThrowErrors) return work();
        try {
            return work();
        } catch (const SQLException& exception) {
            exception.log();
            return false;
        }
    }
    static void callFunction(sqlite3_context* context, int argumentCount, sqlite3_value** arguments);
    // No statement is left in a pool: it would keep the file open after `close`.
    /// The kept statement, or a new one while that runs. Null with the reason in `lastError_`.
    Retained<SQLStatement> statementFor(BaseString* sql, BaseString* whenSeveral);
    /// Null for a text with an error, which goes to `lastError_`, and for none or several statements.
    Retained<SQLStatement> compileSingleStatement(BaseString* sql);
    void logQueryPlan(BaseString* sql);
    ColumnUnitKinds readUnitKinds(const char* table);
    void noteErrorCode(int code);
    void noteDamage();
    void noteLackOfRoom();

    const Retained<BaseString> path_;
    const uint16_t mode_;
    std::atomic<sqlite3*> connection_ = nullptr;
    std::atomic<uint64_t> fileIdentity_ = 0;
    const Retained<BaseCache> statements_;                           ///< under their text
    std::map<std::string, ColumnUnitKinds, std::less<>> unitKinds_;  ///< of each table that was asked for
    const Retained<BaseDictionary> functionOwners_ = makeRetained<BaseDictionary>();
    Retained<BaseString> lastQuery_, lastError_;
    std::atomic<uint32_t> damageCount_ = 0;
    enum class Doubt : uint8_t { None, Open, Cleared };
    std::atomic<Doubt> doubt_ = Doubt::None;
    std::atomic<bool> hasFileFailed_ = false;
};

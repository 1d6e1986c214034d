#pragma once

#include <optional>

#include "core/sql/SQLWrapper.h"

/// Walks the rows of one statement, for results too many to collect:
///
///     for (SQLCursor row(database, "SELECT id, name FROM t"_S, &id, &name); row.hasRow; ++row) ...
///
/// Keeps the database to its thread from the first row until it is destroyed. What is made inside the loop dies with
/// the next row: `keep` hands it to the pool around the cursor.
class SQLCursor {
public:
    explicit SQLCursor(SQLWrapper* database) : database_(database) {}
    template <class... A>
    SQLCursor(SQLWrapper* database, BaseString* sql, const A&... arguments) : SQLCursor(database) {
        init(sql, arguments...);
    }
    SQLCursor(const SQLCursor&) = delete;
    SQLCursor& operator=(const SQLCursor&) = delete;

    /// Fetches the first row. Takes arguments as `SQLWrapper::executeQuery`, of collections only a dictionary. Without
    /// a database there are no rows. Throws when the arguments don't fit the statement.
    template <class... A>
    void init(BaseString* sql, const A&... arguments) {
        const std::array<SQLArgument, sizeof...(A)> list = {sqlArgument::from(arguments)...};
        begin(sql, list);
    }
    SQLCursor& operator++();

    template <class T>
    T* keep(T* object) {
        return pool_.keep(object);
    }

    bool hasRow = false;   ///< whether the outputs hold a row
    bool isAtEnd = false;  ///< all rows were walked; stays false where an error ended the walk

private:
    void begin(BaseString* sql, std::span<const SQLArgument> arguments);

    BaseAutoreleaseInstance pool_;
    const Retained<SQLWrapper> database_;
    SQLWrapper::Lock lock_;
    std::optional<SQLRun> run_;
};

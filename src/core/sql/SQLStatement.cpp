/*
 * Owns a compiled statement and turns its current row into a dictionary, with the names and unit
 * kinds of the columns kept between rows.
 */
#include "core/sql/SQLStatement.h"

#include <sqlite3.h>

#include "core/sql/SQLWrapper.h"

SQLStatement::~SQLStatement() { sqlite3_finalize(compiled); }

int SQLStatement::columnCount() const { return sqlite3_column_count(compiled); }

const SQLStatement::Column& SQLStatement::column(int index) {
    // SQLite recompiles a statement by itself after a change of the tables, and counts it here.
    // The count is never negative, so the initial -1 forces the first reading.
    const int compilation = sqlite3_stmt_status(compiled, SQLITE_STMTSTATUS_REPREPARE, 0);
    if (compilation != compilationOfColumns_) readColumns();
    compilationOfColumns_ = compilation;
    return columns_[static_cast<std::size_t>(index)];
}

void SQLStatement::storeRowIn(BaseDictionary* row) {
    for (int i = 0; i < columnCount(); ++i) row->setObjectForKey(SQLColumn(*this, i).object(), column(i).name);
}

void SQLStatement::readColumns() {
    columns_.clear();
    for (int i = 0; i < columnCount(); ++i) {
        const char* database = sqlite3_column_database_name(compiled, i);
        // An expression such as count(*) belongs to no table, has a null database name and gets
        // kind 0.
        const bool isInMain = database && std::string_view(database) == "main";
        const uint8_t unitKind = isInMain ? database_.unitKindOfColumn(sqlite3_column_table_name(compiled, i),
                                                                       sqlite3_column_origin_name(compiled, i))
                                          : uint8_t{0};
        columns_.push_back({str(sqlite3_column_name(compiled, i)), unitKind});
    }
}

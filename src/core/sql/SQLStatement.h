#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"

struct sqlite3_stmt;
class SQLWrapper;

/// A compiled statement and what is known of its columns. Used under the lock of its database.
class SQLStatement final : public Object<"SQLWrapper::CacheItem"> {
public:
    /// Takes the compiled statement over.
    SQLStatement(SQLWrapper& database, sqlite3_stmt* compiled) : compiled(compiled), database_(database) {}
    ~SQLStatement() override;

    struct Column {
        Retained<BaseString> name;
        uint8_t unitKind;
    };
    const Column& column(int index);
    int columnCount() const;
    /// The current row: values under the names of their columns.
    void storeRowIn(BaseDictionary* row);

    sqlite3_stmt* const compiled;
    bool isRunning = false;  ///< then the same text needs another statement

private:
    void readColumns();

    SQLWrapper& database_;
    std::vector<Column> columns_;    ///< read when first needed, and again when the tables have changed since
    int compilationOfColumns_ = -1;  ///< how often the statement had been compiled anew when they were read
};

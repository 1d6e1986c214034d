#pragma once

#include "core/sql/SQLArgument.h"

/// One run of a statement, from binding its inputs to rewinding it. Its functions throw when the statement fails and
/// when the arguments don't suit it.
class SQLRun {
public:
    /// Whether text and bytes among the inputs outlive the run, or have to be copied.
    enum Inputs { Borrowed, Copied };

    SQLRun(SQLWrapper& database, SQLStatement* statement, std::span<const SQLArgument> arguments, Inputs inputs);
    ~SQLRun();
    SQLRun(const SQLRun&) = delete;
    SQLRun& operator=(const SQLRun&) = delete;

    bool step();  ///< false after the last row
    /// Puts the current row where the outputs want it.
    void storeRow();
    /// Whether there is room for more than one row.
    bool takesManyRows() const;
    /// After the last row: what the outputs get without one. False when they need a row.
    bool storeEnd();

private:
    void bindInput(int position, const SQLArgument& input, Inputs inputs);
    void storeColumns();
    SQLColumn singleColumn();

    SQLWrapper& database_;
    const Retained<SQLStatement> statement_;
    std::vector<SQLOutput> outputs_;
    Retained<BaseArray> rows_;  ///< that the outputs collect
};

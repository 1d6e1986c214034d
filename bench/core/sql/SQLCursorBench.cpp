/*
 * Times reading a million rows from a database in memory, through SQLCursor and through the plain
 * SQLite calls. Both run the same query on the same connection, use all three columns of each row
 * and add them up, so that no read can be left out.
 */
#include "core/sql/SQLCursor.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "core/values/BaseBuffer.h"

namespace {

BaseString* const everyRow = "SELECT i, r, b FROM t"_S;

/// A million rows of an integer, a double and a blob of 16 bytes.
SQLWrapper* database() {
    // The Retained is made before the pool ends, so the database survives it and then lives until
    // the program exits.
    static const Retained<SQLWrapper> made = [] {
        BaseAutoreleaseInstance pool;
        return Retained(SQLWrapper::openWithCreationQuery(
            ":memory:"_S, SQLMode::ReadWrite,
            "CREATE TABLE t(i INTEGER, r REAL, b BLOB); "
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000000) "
            "INSERT INTO t SELECT i, i * 0.5, randomblob(16) FROM n;"_S));
    }();
    return made;
}

void ReadRows(benchmark::State& state) {
    // Builds the table before the timing starts, as the first call has to insert all the rows.
    database();
    for (auto _ : state) {
        int64_t integer = 0, sum = 0;
        double real = 0, total = 0;
        BaseBuffer* bytes = nullptr;
        // The cursor fills the three variables in the order of the selected columns. The first row
        // is there before the first ++, since hasRow is tested ahead of it.
        for (SQLCursor row(database(), everyRow, &integer, &real, &bytes); row.hasRow; ++row) {
            sum += integer + bytes->bytes()[0];
            total += real;
        }
        benchmark::DoNotOptimize(sum);
        benchmark::DoNotOptimize(total);
    }
}
BENCHMARK(ReadRows)->Unit(benchmark::kMillisecond);

void ReadRows_SQLite(benchmark::State& state) {
    for (auto _ : state) {
        // Needs 64 bits: the integers 1 to 1,000,000 alone add up to 500,000,500,000.
        int64_t sum = 0;
        double total = 0;
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(database()->connection(), everyRow->utf8(), -1, &statement, nullptr);
        while (sqlite3_step(statement) == SQLITE_ROW) {
            const int64_t integer = sqlite3_column_int64(statement, 0);
            const double real = sqlite3_column_double(statement, 1);
            const auto* first = static_cast<const uint8_t*>(sqlite3_column_blob(statement, 2));
            // SQLite's pointer holds only until the next step, so the row gets a copy of its own.
            const std::vector<uint8_t> bytes(first, first + sqlite3_column_bytes(statement, 2));
            sum += integer + bytes[0];
            total += real;
        }
        sqlite3_finalize(statement);
        benchmark::DoNotOptimize(sum);
        benchmark::DoNotOptimize(total);
    }
}
BENCHMARK(ReadRows_SQLite)->Unit(benchmark::kMillisecond);

}  // namespace

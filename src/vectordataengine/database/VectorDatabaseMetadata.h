#pragma once

#include "core/sql/SQLWrapper.h"
#include "core/text/BaseString.h"

/// What the metadata tell of a table.
namespace metadataKey {
/// Which kind of rows the table has, such as "morton".
inline constexpr BaseString* structure = "data_structure"_S;
/// The message class of its rows.
inline constexpr BaseString* featureClass = "protobuf_class"_S;
/// See `decompressionCode`.
inline constexpr BaseString* compression = "compression"_S;
inline constexpr BaseString* creationTime = "creation_time"_S;
/// Stays the same in the next edition. Map packages have it too.
inline constexpr BaseString* packageId = "package_unique_id"_S;
}  // namespace metadataKey

/// The table "metadata" of a vector-tile database: values in relaxed JSON that describe its other tables.
///
/// A row applies to the table that it names, to all whose whole name fits its regular expression, or, without a name,
/// to all. Keeps the database; any thread may use it.
class VectorDatabaseMetadata final : public Object<"VectorDatabaseMetadata"> {
public:
    explicit VectorDatabaseMetadata(SQLWrapper* database) : database(database) {}

    /// For each table but "metadata" a dictionary of its keys and values. A row that names the table takes precedence
    /// over a pattern, and a pattern over a row for all tables; of equal rank, the later row wins. Null when the
    /// metadata can't be read.
    BaseDictionary* valuesOfAllTables() const;
    /// The same from rows that came another way: dictionaries of "table_name", "key", "value" and perhaps "rowid".
    static BaseDictionary* valuesByTable(BaseArray* tableNames, BaseArray* rows);

    /// The value of the last row that applies, however it names the table; null for none and for a damaged one.
    BaseObject* valueForKey(BaseString* key, BaseString* tableName) const;
    /// A null table name sets the key for all tables.
    bool setValueForKey(BaseString* key, BaseObject* value, BaseString* tableName);

private:
    const Retained<SQLWrapper> database;
};

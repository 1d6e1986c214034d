/*
 * Reads and writes the JSON values that the table `metadata` holds for the other tables.
 * `valuesOfAllTables` fetches all rows at once and leaves it to `valuesByTable` to sort them by
 * rank and enter them one over another, while `valueForKey` asks for one key and takes the last
 * row that applies. Both ways decide with `appliesTo` whether a row concerns a table.
 */
#include "vectordataengine/database/VectorDatabaseMetadata.h"

#include <algorithm>
#include <stdexcept>

#include "core/formats/JSONParser.h"
#include "core/logging/log.h"
#include "core/objects/Description.h"

namespace {

/// `tables` is what a row has in its column "table_name". One that is no regular expression applies to no other table.
bool appliesTo(BaseString* tables, BaseString* tableName) {
    if (!tables || objectsAreEqual(tables, tableName)) return true;
    // A plain identifier could match only itself as a pattern, and equality was ruled out above.
    if (!tableName || tables->isIdentifier()) return false;
    try {
        return BaseString::matchWholeRegex(tableName, tables) != nullptr;
    } catch (const std::runtime_error& error) {
        logError("Invalid table name '%S' in the metadata: %s", tables, error.what());
        return false;
    }
}

BaseString* tablesOf(BaseDictionary* row) { return row->objectForKey<BaseString>("table_name"_S); }

BaseObject* valueOf(BaseDictionary* row) { return JSONParser::parseForeignJSON(row->stringForKey("value"_S)); }

/// Rows of a higher rank beat the others.
int rankOf(BaseDictionary* row) {
    BaseString* tables = tablesOf(row);
    return !tables ? 0 : tables->isIdentifier() ? 2 : 1;
}

}  // namespace

BaseDictionary* VectorDatabaseMetadata::valuesOfAllTables() const {
    BaseAutoreleaseInstance pool;
    auto* rows = make<BaseArray>();
    if (!database || !database->executeQuery("SELECT rowid,* FROM metadata"_S, rows)) return nullptr;
    // `keep` carries the result past the end of the pool, which takes the rows and other
    // temporaries.
    return pool.keep(valuesByTable(database->getTableNames(), rows));
}

BaseDictionary* VectorDatabaseMetadata::valuesByTable(BaseArray* tableNames, BaseArray* rows) {
    // Made before the pool opens, so that it outlives the pool.
    auto* tables = make<BaseDictionary>();
    BaseAutoreleaseInstance pool;
    for (auto* name : ItemsOf<BaseString>(tableNames))
        if (name->view() != "metadata") tables->setObjectForKey(make<BaseDictionary>(), name);

    std::vector<BaseDictionary*> ranked;
    for (auto* row : ItemsOf<BaseDictionary>(rows)) ranked.push_back(row);
    // Lowest rank first, since later rows overwrite earlier ones: for the same key, a row without
    // a name gives way to a pattern, and that to the table's own name. Rows of equal rank and
    // `rowid` keep their order.
    std::ranges::stable_sort(ranked, {},
                             [](auto* row) { return std::pair(rankOf(row), row->longLongForKey("rowid"_S)); });
    for (auto* row : ranked) {
        // Parsed once for all the tables that it applies to.
        BaseObject* value = valueOf(row);
        for (auto [name, values] : *tables)
            if (appliesTo(tablesOf(row), static_cast<BaseString*>(name)))
                static_cast<BaseDictionary*>(values)->setObjectForKey(value, row->stringForKey("key"_S, ""_S));
    }
    return tables;
}

BaseObject* VectorDatabaseMetadata::valueForKey(BaseString* key, BaseString* tableName) const {
    auto* rows = make<BaseArray>();
    if (database) database->executeQuery("SELECT `table_name`, `value` FROM `metadata` WHERE `key` = ?"_S, key, rows);
    BaseDictionary* last = nullptr;
    for (auto* row : ItemsOf<BaseDictionary>(rows))
        if (appliesTo(tablesOf(row), tableName)) last = row;
    // Only the winning row is parsed.
    return last ? valueOf(last) : nullptr;
}

bool VectorDatabaseMetadata::setValueForKey(BaseString* key, BaseObject* value, BaseString* tableName) {
    constexpr uint32_t form = describe::JSON | describe::Compact | describe::Relaxed | describe::Base64Binary;
    // Without column names the values go in by position, so the table must have just these three
    // columns in this order.
    return database && database->executeQuery("INSERT OR REPLACE INTO `metadata` VALUES(?,?,?);"_S, tableName, key,
                                              toString(value, form));
}

/*
 * Checks which row of a metadata table answers for a given tile table and key. A row may name its
 * table exactly, by a regular expression, or leave the name NULL to speak for all tables. Each
 * test fills a database in memory through metadataWithRows and reads it back with valueForKey or
 * valuesOfAllTables.
 */
#include "vectordataengine/database/VectorDatabaseMetadata.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"
#include "core/remote/HandedOutReferences.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/bytesOf.h"

namespace {

// The rows are pasted into the SQL as they are, so they must be complete tuples with their quotes.
// Two partial indexes are needed because SQLite treats NULLs as distinct: the second keeps a key
// unique among the rows without a table name.
VectorDatabaseMetadata* metadataWithRows(const std::string& rows) {
    return make<VectorDatabaseMetadata>(SQLWrapper::openWithCreationQuery(":memory:"_S, SQLMode::ThrowErrors, str(R"(
        CREATE TABLE metadata(table_name TEXT, key TEXT NOT NULL, value TEXT NOT NULL);
        CREATE UNIQUE INDEX one ON metadata(table_name, key) WHERE table_name IS NOT NULL;
        CREATE UNIQUE INDEX two ON metadata(key) WHERE table_name IS NULL;
        CREATE TABLE tiles(id); CREATE TABLE tiles_a(id); CREATE TABLE tiles_b(id); CREATE TABLE index_words(id);
        INSERT INTO metadata VALUES )" + rows)));
}

// Sorted keys make the text independent of the order in which rows were read.
std::string textOf(BaseObject* object) {
    return BaseObject::toString(object, describe::JSON | describe::Relaxed | describe::Compact | describe::SortKeys)
        ->utf8();
}

TEST(VectorDatabaseMetadata, NameBeatsPatternBeatsRowForAllWhateverTheirOrder) {
    // The names are regular expressions that must match as a whole: 'index_*' means "index" and
    // any number of underscores, so index_words falls back to the NULL row and gets 3.
    auto* metadata = metadataWithRows(R"(('tiles_a', 'k', '1'), ('t.*_b', 'k', '5'), ('tiles_.*', 'k', '2'),
        (NULL, 'k', '3'), ('tiles', 'f', '{weight:0}'), ('index_*', 'k', '4'))");
    EXPECT_EQ(textOf(metadata->valuesOfAllTables()),
              "{index_words:{k:3},tiles:{f:{weight:0},k:3},tiles_a:{k:1},tiles_b:{k:2}}");
}

TEST(VectorDatabaseMetadata, DamagedRowsCostNothingElse) {
    LoggedMessages log;
    // One name is no valid expression and one value is cut off; only the row with "fine" survives.
    auto* metadata = metadataWithRows(R"(('tiles(', 'a', '1'), ('tiles', 'b', '[1,'), ('tiles', 'c', '"fine"'))");
    EXPECT_EQ(textOf(metadata->valuesOfAllTables()->objectForKey("tiles"_S)), R"({c:"fine"})");
    EXPECT_GE(log.count("Invalid table name 'tiles('"), 1);
    EXPECT_EQ(metadata->valueForKey("a"_S, "tiles"_S), nullptr);
    EXPECT_EQ(metadata->valueForKey("b"_S, "tiles"_S), nullptr);
}

TEST(VectorDatabaseMetadata, NamesNoObjectOfThisProcess) {
    BaseDictionary* object = Dict();
    const std::string reference = BaseObject::toString(object, describe::JSON | describe::ByReference)->utf8();
    // A stored reference must come back as plain text, even though the object it describes is
    // alive in this process.
    EXPECT_TRUE(cast<BaseString>(metadataWithRows("(NULL, 'k', '" + reference + "')")->valueForKey("k"_S, "tiles"_S)));
    EXPECT_TRUE(HandedOutReferences::giveBack(object));
}

TEST(VectorDatabaseMetadata, SingleValuesAreReadAndReplaced) {
    auto* metadata = metadataWithRows("('tiles_.*', 'max_lod', '6'), (NULL, 'creation_time', '1510931539_s')");
    EXPECT_EQ(intValueOfObject(metadata->valueForKey("max_lod"_S, "tiles_a"_S)), 6);
    EXPECT_EQ(metadata->valueForKey("max_lod"_S, "tiles"_S), nullptr);
    EXPECT_EQ(doubleValueOfObject(metadata->valueForKey("creation_time"_S, "tiles"_S)), 1510931539);

    BaseObject* value = Dict("text"_S, "a \"b\""_S, "bytes"_S, bytesOfHex("00ff"));
    // Both passes read through "tiles", so the value stored without a table has to be found by
    // falling back to the NULL row.
    for (BaseString* table : {"tiles"_S, static_cast<BaseString*>(nullptr)}) {
        BaseString* key = table ? "own"_S : "common"_S;
        EXPECT_TRUE(metadata->setValueForKey(key, "old"_S, table));
        EXPECT_TRUE(metadata->setValueForKey(key, value, table));
        EXPECT_TRUE(objectsAreEqual(metadata->valueForKey(key, "tiles"_S), value));
    }
}

}  // namespace

/*
 * Prepares from a table's metadata what its readers share; package "p" and table "roads" give the
 * result key "p.roads".
 */
#include "vectordata/loader/tables/TableReader.h"

#include "core/text/Format.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

TableReader::TableReader(const Table& table)
    : rangeCheck_(table.metadata),
      compression_(decompressionCode(table.metadata->stringForKey(metadataKey::compression))),
      resultKey_(formatted("%S.%S", table.metadata->stringForKey(metadataKey::packageId, "(null)"_S), table.name)) {}

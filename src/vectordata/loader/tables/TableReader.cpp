#include "vectordata/loader/tables/TableReader.h"

#include "core/text/Format.h"

TableReader::TableReader(const Table& table)
    : rangeCheck_(table.metadata),
      compression_(decompressionCode(table.metadata->stringForKey("compression"_S))),
      resultKey_(formatted("%S.%S", table.metadata->stringForKey("package_unique_id"_S, "(null)"_S), table.name)) {}

#pragma once

#include "core/containers/BaseDictionary.h"

/// Sorts dictionaries by their "name", those without one first. Returns the array.
inline BaseArray* sortByName(BaseArray* entries, bool ignoreCase = false) {
    const auto nameOf = [](BaseObject* entry) {
        return orEmpty(castToBaseDictionary(entry))->stringForKey("name"_S, ""_S);
    };
    entries->sortUsingComparator([&](BaseObject* a, BaseObject* b) {
        BaseAutoreleaseInstance pool;
        return (ignoreCase ? nameOf(a)->compareCaseInsensitive(nameOf(b)) : nameOf(a)->compare(nameOf(b))) < 0;
    });
    return entries;
}

/*
 * Parses an enumeration's text into a dictionary for each direction and a packed list of values,
 * then answers look-ups from them. The parsed result is kept under the declaration's text, so
 * enumerations with equal texts share it.
 */
#include "core/values/SmartEnum.h"

#include <algorithm>

#include "core/logging/BaseException.h"
#include "core/values/BaseMutableBuffer.h"

SmartEnumValues::SmartEnumValues(BaseString* declaration)
    : valuesByName(make<BaseDictionary>()), namesByValue(make<BaseDictionary>()) {
    // The last item is the storage format and must go before the loop, which would take it for a
    // name.
    auto* items = declaration->componentsSeparatedByString(","_S);
    storageFormat = items->lastObject();
    items->removeLastObject();

    int64_t value = 0;
    for (auto* item : *items) {
        BaseAutoreleaseInstance pool;
        if (auto* parts = BaseString::matchWholeRegex(item, R"(\s*(\w+)\s*(?:=\s*(-?\d+)\s*)?)"_S)) {
            // Without a number of its own an item takes the running value: in "debug, DEFAULT=3,
            // verbose" after three others, these get 3, 3 and 4.
            value = BaseString::longLongValue(parts->objectAtIndex(2), value);
            add(parts->objectAtIndex(1), BaseNumber::numberWithInteger(value));
        }
        ++value;
    }

    auto* packed = make<BaseMutableBuffer>();
    // Goes through the values, not the names, so that a value with two names is packed once.
    for (const auto& [number, names] : *namesByValue)
        packed->writeStructure(storageFormat->view(), castToBaseNumber(number)->longLongValue());
    packedValues = packed->immutableCopy();
}

void SmartEnumValues::add(BaseString* name, BaseNumber* value) {
    valuesByName->setObjectForKey(value, name);
    BaseObject* known = namesByValue->objectForKey(value);
    // The first name is stored bare, the second turns the entry into an array, later ones join it.
    if (BaseArray* names = castToBaseArray(known))
        names->addObject(name);
    else
        namesByValue->setObjectForKey(known ? Array(known, name) : static_cast<BaseObject*>(name), value);
}

SmartEnumValues* SmartEnumBase::valuesForDeclaration(BaseString* declaration) {
    static BaseDictionary& parsed = *new BaseDictionary();
    return static_cast<SmartEnumValues*>(
        parsed.objectForKeyCreating(declaration, [=] { return make<SmartEnumValues>(declaration); }));
}

BaseString* SmartEnumBase::nameOfValue(int64_t value, uint32_t variant) const {
    BaseObject* known = values()->namesByValue->objectForKey(BaseNumber::numberWithInteger(value));
    if (!known) throwException(Dict("error"_S, "unknown value for enum"_S, "value"_S, value));
    BaseArray* names = castToBaseArray(known);
    // A variant past the end gives the last name: where 3 has "debug" and "DEFAULT", variants 1
    // and 7 both give "DEFAULT".
    return static_cast<BaseString*>(names ? names->objectAtIndex(std::min(variant, names->count() - 1)) : known);
}

int64_t SmartEnumBase::convert(BaseString* name) const {
    BaseNumber* value = numberForName(name);
    if (!value) throwException(Dict("error"_S, "unknown value for enum"_S, "value"_S, name));
    return value->longLongValue();
}

BaseNumber* SmartEnumBase::numberForName(BaseString* name) const {
    return values()->valuesByName->objectForKey<BaseNumber>(name);
}

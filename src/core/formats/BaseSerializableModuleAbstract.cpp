#include "core/formats/BaseSerializableModuleAbstract.h"

#include "core/formats/BaseMD5.h"

BaseDictionary* BaseSerializableModuleAbstract::saveToDictionary() {
    BaseDictionary* dictionary = _saveToDictionaryInternal();
    return hasRequiredKeys(dictionary) ? dictionary : nullptr;
}

bool BaseSerializableModuleAbstract::loadFromDictionary(BaseDictionary* dictionary) {
    return hasRequiredKeys(dictionary) && _loadFromDictionaryInternal(dictionary);
}

BaseString* BaseSerializableModuleAbstract::contentHash() {
    BaseDictionary* dictionary = saveToDictionary();
    return dictionary ? BaseMD5::md5HexOfObject(dictionary, describe::JSON | describe::Compact | describe::SortKeys)
                      : nullptr;
}

bool BaseSerializableModuleAbstract::hasRequiredKeys(BaseDictionary* dictionary) {
    if (!dictionary) return false;
    for (BaseObject* key : *requiredKeys())
        if (!dictionary->containsKey(cast<BaseImmutableObject>(key))) return false;
    return true;
}

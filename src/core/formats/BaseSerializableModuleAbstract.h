#pragma once

#include "core/containers/BaseDictionary.h"

/// Base of small objects that are stored as dictionaries inside documents, such as the legs of a route.
class BaseSerializableModuleAbstract : public BaseObject {
public:
    /// Null when a required key has no value.
    BaseDictionary* saveToDictionary();
    /// False, with the object unchanged, when the dictionary lacks a required key.
    bool loadFromDictionary(BaseDictionary* dictionary);
    /// Equal for two objects that would be stored alike; null for one that can't be stored.
    virtual BaseString* contentHash();

    /// What a new object is stored as.
    virtual BaseDictionary* defaultDictionary() { return make<BaseDictionary>(); }

protected:
    virtual bool _loadFromDictionaryInternal(BaseDictionary* dictionary) = 0;
    /// A new dictionary.
    virtual BaseDictionary* _saveToDictionaryInternal() = 0;
    virtual BaseArray* requiredKeys() { return make<BaseArray>(); }
    virtual bool hasRequiredKeys(BaseDictionary* dictionary);
};

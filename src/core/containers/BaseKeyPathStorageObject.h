#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"

template <class T>
class BaseTypedArray;

/// What storing a value under a key did. Callers that pass it on as a number use 16 bits.
enum class KeyValueSetResult : uint16_t { Added = 1, Removed = 2, Replaced = 4, Unchanged = 8, Invalid = 0xFFFF };

/// An object with named values, which key paths such as "camera.positionLat" or "/camera/positionLat" reach through
/// nested containers. A class without storage of its own keeps them beside the object.
class BaseKeyPathStorageObject : public BaseObject {
public:
    using BaseObject::BaseObject;

    virtual KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key);
    virtual BaseObject* valueForKey(BaseString* key);

    /// Null when anything on the way is missing or has no named values.
    BaseObject* valueForKeyPath(BaseString* path);
    /// Missing containers on the way are made if `create` says so: an array where the next component is "0", else a
    /// dictionary. `Invalid`, with nothing changed, where the way ends early.
    KeyValueSetResult setValueForKeyPath(BaseObject* value, BaseString* path, bool create = true);
    virtual KeyValueSetResult setValueAtPathComponents(BaseObject* value, BaseTypedArray<BaseString>* components,
                                                       uint32_t index, bool create);

    /// Split at "/" where the path begins with one, else at ".".
    static BaseTypedArray<BaseString>* splitKeyPath(BaseString* path);
};

#pragma once

#include <cstdint>

#include "core/text/BaseString.h"

namespace payloadKey {
/// What a payload is about, such as "notams".
inline constexpr BaseString* type = "payloadType"_S;
}  // namespace payloadKey

class BaseDictionary;
class BaseObject;

/// Gives the details of objects on the map, such as for the pop-up of the one that was tapped.
///
/// Second base of an object. Any thread may ask, unless a getter says otherwise.
class VDPayloadGetter {
public:
    /// The type is the category of a pick, which is the type of the loader that made the object. Null for another
    /// loader's type and for an unknown object; else "payloadType" tells what the dictionary is about.
    virtual BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t identifier) = 0;

    /// The first answer of all registered getters, or null.
    static BaseDictionary* findPayload(uint8_t loaderType, uint64_t identifier);

protected:
    virtual ~VDPayloadGetter();
    /// Call it once the object is ready to answer. From then on it is asked until it is deleted.
    void registerPayloadGetter(BaseObject* self);

private:
    struct Registry;
    static Registry& getRegistry();
};

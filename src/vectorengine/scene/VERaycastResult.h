#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/data/VEDataKind.h"

/// What a pick tells about the thing that it hit.
struct VEPickInfo {
    VEDataKind category = VEDataKind::kNone;
    int64_t identifier = noIdentifier;
    Retained<BaseObject> payload{};  ///< set by the owner, who can also find the object by it
};

/// One hit of a pick.
class VERaycastResult final : public Object<"VERaycastResult">, public VEPickInfo {
public:
    explicit VERaycastResult(const VEPickInfo& info) : VEPickInfo(info) {}
};

#pragma once

#include "core/objects/BaseObject.h"

/// The one object that stands for "no value" where a container, a parser or a remote call needs an object.
class BaseNull final : public Object<"BaseNull"> {
public:
    static BaseNull* sharedInstance();

    BaseObject* copy(CopyMode) override { return this; }
    BaseString* description(uint32_t flags) override;

private:
    BaseNull() { makeUncounted(); }
};

inline BaseNull* castToBaseNull(BaseObject* object) { return cast<BaseNull>(object); }

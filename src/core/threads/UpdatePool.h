#pragma once

#include "core/containers/BaseArray.h"

/// Something to bring up to date once per drawn frame.
class UpdatePoolObject : public BaseObject {
public:
    virtual void update() = 0;
};

/// The objects that the view updates while it draws a frame, in order.
class UpdatePool final : public Object<"UpdatePool"> {
public:
    static UpdatePool* sharedInstance();

    void update();

    const Retained<BaseTypedArray<UpdatePoolObject>> objects = makeRetained<BaseTypedArray<UpdatePoolObject>>();
};

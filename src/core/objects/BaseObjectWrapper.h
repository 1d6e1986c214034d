#pragma once

#include <utility>

#include "core/objects/BaseObject.h"

/// A value of any type, for places that hold objects. `cast` tells wrappers of different types apart.
template <class T>
class BaseObjectWrapper final : public Object<"BaseObjectWrapper"> {
public:
    explicit BaseObjectWrapper(T value) : value(std::move(value)) {}

    T value;
};

#pragma once

#include <limits>

/// A point of a plane: numbers, or lengths such as metres.
template <class T>
struct BasePointT {
    T x = T(std::numeric_limits<double>::quiet_NaN());
    T y = T(std::numeric_limits<double>::quiet_NaN());

    friend bool operator==(const BasePointT&, const BasePointT&) = default;
};

#pragma once

#include <functional>

#include "core/objects/WeakRefObject.h"

/// A function for a target that may die: calling it then does nothing.
template <class... A>
class BaseInvocation final : public Object<"BaseInvocation"> {
public:
    /// The function is a member function of the target, or takes the target first.
    template <class T, class F>
    BaseInvocation(T* target, F function)
        : function_([target = Weak<T>(target), function = std::move(function)](A... arguments) {
              if (T* alive = target.get()) std::invoke(function, alive, arguments...);
          }) {}

    void call(A... arguments) const { function_(arguments...); }

private:
    const std::function<void(A...)> function_;
};

#pragma once

#include "core/remote/RemoteClass.h"

namespace rpc {

/// Has the main thread do the work at its next frame, or does it at once there, and returns when it is done. What the
/// work throws is thrown here. If no frame begins in time, the work is never done and a `BaseException` says so.
void runAndWaitOnMainThread(const std::function<void()>& work, double patienceInSeconds = 10);

template <class R, class... A>
std::function<R(A...)> onMainThread(std::function<R(A...)> function) {
    return [function = std::move(function)](A... arguments) -> R {
        if constexpr (std::is_void_v<R>) {
            runAndWaitOnMainThread([&] { function(arguments...); });
        } else if constexpr (std::is_convertible_v<R, BaseObject*>) {
            Retained<std::remove_pointer_t<R>> result;
            runAndWaitOnMainThread([&] { result = function(arguments...); });
            return BaseObject::retainAutorelease(result.get());
        } else {
            R result{};
            runAndWaitOnMainThread([&] { result = function(arguments...); });
            return result;
        }
    };
}

/// The function of a `RemoteMethod` whose class belongs to the main thread; peers call from threads of their own.
template <class F>
auto onMainThread(F function) {
    return onMainThread(asFunction(std::move(function)));
}

}  // namespace rpc

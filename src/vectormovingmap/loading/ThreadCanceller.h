#pragma once

#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

/// Breaks off a pass whose view is gone, by stopping the loader thread and the workers and starting them again. It has
/// a thread of its own for that, since the main thread must not wait for them.
///
/// The background loader owns it. The loader thread is stopped only between `beginPass` and `endPass`, so that no
/// change of the loaders, which it makes at other times, is ever broken off half-way.
class VectorMovingMapDataBackgroundLoader::ThreadCanceller final : public Object<"ThreadCanceller">, public BaseThread {
public:
    explicit ThreadCanceller(VectorMovingMapDataBackgroundLoader* loader) : loader_(loader) {}

    /// Whether tiles that were chosen for one distance are of no use at the other. False for NaN.
    static bool isJump(double from, double to);

    /// On the loader thread, with the camera's distance that the pass works for.
    void beginPass(double distance);
    /// Withdraws a request that came too late.
    void endPass();
    /// On the main thread.
    void cancelIfJumpedTo(double distance);

private:
    static constexpr double noPass = std::numeric_limits<double>::quiet_NaN();

    void threadMethod() override;
    void restart(VectorMovingMapDataBackgroundLoader& loader);

    const Weak<VectorMovingMapDataBackgroundLoader> loader_;
    // All are changed under the thread's lock.
    std::atomic<double> passDistance_ = noPass;  ///< also `noPass` once its end is requested
    int32_t requestedCancels_ = 0, handledCancels_ = 0;
};

#include "core/remote/onMainThread.h"

#include <chrono>
#include <condition_variable>

#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"

namespace {

/// What the caller and the main thread share. The main thread holds the mutex while it works, so that a caller either
/// gives up before the work begins or sees its end.
struct Errand {
    std::mutex mutex;
    std::condition_variable done;
    const std::function<void()>* work = nullptr;  ///< null once it is done or given up
    std::exception_ptr thrown;

    void run() {
        const std::lock_guard lock(mutex);
        if (!work) return;
        try {
            (*work)();
        } catch (...) {
            thrown = std::current_exception();
        }
        work = nullptr;
        done.notify_one();
    }
};

}  // namespace

void rpc::runAndWaitOnMainThread(const std::function<void()>& work, double patienceInSeconds) {
    if (isMainThread()) return work();
    const auto errand = std::make_shared<Errand>();
    std::unique_lock lock(errand->mutex);
    errand->work = &work;
    BaseEventLoop::sharedInstance()->runOnMainThread([errand] { errand->run(); });
    if (!errand->done.wait_for(lock, std::chrono::duration<double>(patienceInSeconds), [&] { return !errand->work; })) {
        errand->work = nullptr;
        throwException("The main thread draws no frames"_S);
    }
    if (errand->thrown) std::rethrow_exception(std::exchange(errand->thrown, nullptr));
}

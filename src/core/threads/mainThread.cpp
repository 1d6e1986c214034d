#include "core/threads/mainThread.h"

#include <atomic>
#include <thread>

namespace {
std::atomic<std::thread::id> mainThread, renderingThread;
}

void setMainThread() {
    mainThread = std::this_thread::get_id();
    setRenderingThread();
}
void setRenderingThread() { renderingThread = std::this_thread::get_id(); }

bool isMainThread() { return mainThread.load() == std::this_thread::get_id(); }
bool isRenderingThread() { return renderingThread.load() == std::this_thread::get_id(); }
bool isBackgroundThread() { return !isMainThread() && !isRenderingThread(); }

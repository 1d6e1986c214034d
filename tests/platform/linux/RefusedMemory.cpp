// The linker leads all requests of this program through here.
#include "fixtures/RefusedMemory.h"

#include <atomic>
#include <cstddef>
#include <new>

extern "C" {
// With the linker's wrap option, calls of malloc arrive at __wrap_malloc, and this name leads to
// the real one. _Znwm is the mangled name of operator new.
void* __real_malloc(std::size_t size);
void* __real__Znwm(std::size_t size);
}

namespace {

std::atomic<uint32_t> chance = 0;  // one in so many; 0 for never
std::atomic<uint64_t> requests = 0, refusals = 0;
thread_local bool isSpared = false;

bool isRefused() {
    const uint32_t oneIn = chance.load(std::memory_order_relaxed);
    if (oneIn == 0 || isSpared) return false;
    // The product and the shift scatter the refusals instead of spacing them evenly. With oneIn at
    // 1 each request is refused, as any number % 1 is 0.
    uint64_t number = requests.fetch_add(1, std::memory_order_relaxed) * 0x9E3779B97F4A7C15;
    number ^= number >> 32;
    if (number % oneIn != 0) return false;
    refusals.fetch_add(1, std::memory_order_relaxed);
    return true;
}

}  // namespace

extern "C" {
void* __wrap_malloc(std::size_t size) { return isRefused() ? nullptr : __real_malloc(size); }
void* __wrap__Znwm(std::size_t size) {
    if (isRefused()) throw std::bad_alloc();
    return __real__Znwm(size);
}
}

RefusedMemory::RefusedMemory(uint32_t oneIn) {
    // Spares the thread that creates the object, so refusals hit only the others.
    isSpared = true;
    chance = oneIn;
}
RefusedMemory::~RefusedMemory() { chance = 0; }
uint64_t RefusedMemory::count() { return refusals; }

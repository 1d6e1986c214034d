/*
 * Reports how much heap memory the process has in use, in megabytes, and how many threads it runs,
 * by walking its heaps one after another and counting its entries in a snapshot of threads.
 */
#include "fixtures/processUsage.h"

#include <windows.h>
// It needs the one above.
#include <tlhelp32.h>

#include <array>

namespace {

double allocatedBytes(HANDLE heap) {
    double bytes = 0;
    HeapLock(heap);
    for (PROCESS_HEAP_ENTRY block{}; HeapWalk(heap, &block);)
        if (block.wFlags & PROCESS_HEAP_ENTRY_BUSY) bytes += block.cbData;
    HeapUnlock(heap);
    return bytes;
}

double allocatedBytes() {
    std::array<HANDLE, 64> heaps{};
    GetProcessHeaps(heaps.size(), heaps.data());
    double bytes = 0;
    for (const HANDLE heap : heaps) bytes += heap ? allocatedBytes(heap) : 0;
    return bytes;
}

int threadCount() {
    // A snapshot of threads covers the whole system whatever process id is given, so the loop has
    // to compare owners.
    const HANDLE snapshot = CreateToolhelp32Snapshot(TH32CS_SNAPTHREAD, 0);
    THREADENTRY32 thread{};
    // Thread32First fails unless the size is set beforehand.
    thread.dwSize = sizeof thread;
    int count = 0;
    for (bool found = Thread32First(snapshot, &thread); found; found = Thread32Next(snapshot, &thread))
        count += thread.th32OwnerProcessID == GetCurrentProcessId();
    CloseHandle(snapshot);
    return count;
}

}  // namespace

ProcessUsage processUsage() { return {allocatedBytes() / 1e6, threadCount()}; }

#pragma once

#include "core/threads/BaseThread.h"

/// Writes to the disk on a thread of its own, in the order in which the work was handed over: a slow disk takes half a
/// second for each file that must survive a power cut, and the host's thread never waits for that.
///
/// Any thread may call. Call `finish` before reading, moving or deleting a file that may still be waiting to be
/// written, and before the program ends.
class DiskWriter final : public Object<"DiskWriter">, public BaseThread {
public:
    static void write(Call work) { shared()->runOnThread(std::move(work)); }
    /// Returns once all that was handed over is on the disk.
    static void finish();

    DiskWriter() { startThread(); }

private:
    static DiskWriter* shared();
    void threadMethod() override { serveCalls(); }
};

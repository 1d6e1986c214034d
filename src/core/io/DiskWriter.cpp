#include "core/io/DiskWriter.h"

#include "core/objects/SharedInstanceHolder.h"

DiskWriter* DiskWriter::shared() { return sharedInstance<DiskWriter>(); }

void DiskWriter::finish() {
    DiskWriter* writer = shared();
    if (getCurrentThread() == writer) return;
    bool isFinished = false;
    writer->runOnThread([&] { writer->updateAndNotify([&] { isFinished = true; }); });
    writer->waitUntil([&] { return isFinished; });
}

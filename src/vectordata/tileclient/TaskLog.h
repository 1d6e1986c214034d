#pragma once

#include "core/io/BaseFile.h"
#include "vectordata/tileclient/ServerTaskQueue.h"

/// What a tile-server source did and what the server answered, a line of tab-separated columns for each task. Beside
/// it lies the cache as it was before, so that the same tasks can be run again without the server.
///
/// Belongs to the source's thread. Times in the file count from the source's start time.
class TaskLog {
public:
    // Both before the cache is opened; null on failure.
    static std::unique_ptr<TaskLog> beginRecording(BaseString* path, BaseString* cachePath, double startTime);
    /// Puts the recorded cache in the place of the present one, which a failure leaves as it is.
    static std::unique_ptr<TaskLog> beginReplay(BaseString* path, BaseString* cachePath, double startTime);

    TaskLog(BaseFile* file, double startTime) : file_(file), startTime_(startTime) {}

    /// Right after the task has run.
    void write(const ServerTask& task);
    /// The next task that had a numbered context; none at the end. Damaged lines are logged and passed over.
    std::optional<ServerTask> read();

private:
    std::optional<ServerTask> taskOfLine(BaseString* line) const;

    const Retained<BaseFile> file_;
    const double startTime_;
};

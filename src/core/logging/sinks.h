#pragma once

#include "core/logging/DebugManager.h"

class DebugManagerStdout final : public DebugManager {
protected:
    void writeLine(LogLevel level, BaseMutableString* line) override;
};

/// The debugger output of the system.
class DebugManagerWindows final : public DebugManager {
protected:
    void writeLine(LogLevel level, BaseMutableString* line) override;
};

/// A file that is flushed at most once in an interval, and created again if it is deleted or moved.
class DebugManagerFile final : public DebugManager {
public:
    /// Null when the file can't be opened.
    static DebugManager* create(std::string_view path, bool append, double flushInterval);
    ~DebugManagerFile() override;

    DebugManagerFile(std::FILE* openedFile, std::string_view path, double flushInterval);

protected:
    void writeLine(LogLevel level, BaseMutableString* line) override;

private:
    void flush();

    std::mutex mutex_;
    std::FILE* file_;
    const std::string path_;
    const double flushInterval_;  ///< seconds
    double lastFlushTime_;
};

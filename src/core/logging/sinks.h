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

/// A file that is flushed at most once in an interval. If it is deleted or moved, the log goes on in the file that then
/// has its name, which is created where it is missing.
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
    void reopen();

    std::mutex mutex_;
    std::FILE* file_;
    const std::string path_;
    uint64_t identity_;           ///< of the open file
    const double flushInterval_;  ///< seconds
    double lastFlushTime_;
};

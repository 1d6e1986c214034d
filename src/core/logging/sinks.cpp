#include "core/logging/sinks.h"

#include "platform/clock.h"
#include "platform/debugger_output.h"
#include "platform/files.h"

void DebugManagerStdout::writeLine(LogLevel, BaseMutableString* line) {
    std::fwrite(line->utf8(), 1, line->length(), stdout);
}

void DebugManagerWindows::writeLine(LogLevel, BaseMutableString* line) { platform::debuggerOutput(line->view()); }

DebugManager* DebugManagerFile::create(std::string_view path, bool append, double flushInterval) {
    std::FILE* file = platform::openFile(path, append ? "a" : "w");
    return file ? open<DebugManagerFile>(file, path, flushInterval) : nullptr;
}

DebugManagerFile::DebugManagerFile(std::FILE* openedFile, std::string_view path, double flushInterval)
    : file_(openedFile),
      path_(path),
      identity_(platform::fileStatus(path).identity),
      flushInterval_(flushInterval),
      lastFlushTime_(platform::monotonicSeconds()) {}

DebugManagerFile::~DebugManagerFile() {
    if (file_) std::fclose(file_);
}

void DebugManagerFile::writeLine(LogLevel, BaseMutableString* line) {
    std::lock_guard lock(mutex_);
    if (!file_) reopen();
    if (!file_) return;
    std::fwrite(line->utf8(), 1, line->length(), file_);
    const double now = platform::monotonicSeconds();
    if (now - lastFlushTime_ < flushInterval_) return;
    lastFlushTime_ = now;
    flush();
}

void DebugManagerFile::flush() {
    std::fflush(file_);
    const platform::FileStatus named = platform::fileStatus(path_);
    const bool isAnotherFile = named.kind == platform::FileKind::Regular && named.identity != identity_;
    if (named.kind != platform::FileKind::Missing && !isAnotherFile) return;
    // Closed first: until then, Windows keeps the name of a deleted file.
    std::fclose(file_);
    reopen();
}

void DebugManagerFile::reopen() {
    file_ = platform::openFile(path_, "a");
    identity_ = platform::fileStatus(path_).identity;
}

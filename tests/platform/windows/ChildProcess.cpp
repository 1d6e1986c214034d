/*
 * Runs this test program a second time with a filter and one more environment variable, and ends
 * it together with the object. The child inherits the environment, so the variable is set here
 * just before the start and removed right after.
 */
#include "fixtures/ChildProcess.h"

#include <windows.h>

#include "platform/process.h"

ChildProcess::ChildProcess(const std::string& testFilter, const std::string& variable, const std::string& value) {
    std::string command = "\"" + platform::executablePath() + "\" --gtest_filter=" + testFilter;
    STARTUPINFOA startup{};
    startup.cb = sizeof startup;
    PROCESS_INFORMATION started;
    // This process has read its share of the tests already.
    for (const char* share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) SetEnvironmentVariableA(share, nullptr);
    SetEnvironmentVariableA(variable.c_str(), value.c_str());
    if (CreateProcessA(nullptr, command.data(), nullptr, nullptr, FALSE, CREATE_NO_WINDOW, nullptr, nullptr, &startup,
                       &started)) {
        // Only the handle of the process is kept, and the destructor closes it.
        CloseHandle(started.hThread);
        process_ = reinterpret_cast<intptr_t>(started.hProcess);
    }
    SetEnvironmentVariableA(variable.c_str(), nullptr);
}

ChildProcess::~ChildProcess() {
    if (!hasStarted()) return;
    const auto child = reinterpret_cast<HANDLE>(process_);
    TerminateProcess(child, 1);
    // TerminateProcess returns before the child has ended.
    WaitForSingleObject(child, INFINITE);
    CloseHandle(child);
}

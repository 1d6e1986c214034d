/*
 * Starts the running test program once more, limited to the given filter and with one environment
 * variable added, and kills that process when the object goes.
 */
#include "fixtures/ChildProcess.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <vector>

#include "platform/process.h"

ChildProcess::ChildProcess(const std::string& testFilter, const std::string& variable, const std::string& value) {
    // The argument arrays only point into these strings, so they have to live until the spawn is
    // done.
    std::string program = platform::executablePath(), filter = "--gtest_filter=" + testFilter;
    std::string setting = variable + "=" + value;
    char* const arguments[] = {program.data(), filter.data(), nullptr};
    // Comes first because a lookup usually takes the first match, ahead of an inherited variable
    // of that name.
    std::vector<char*> environment = {setting.data()};
    // Settings of the parent's test run, such as its filter or sharding, would otherwise steer the
    // child too.
    for (char** entry = environ; *entry; ++entry)
        if (!std::string_view(*entry).starts_with("GTEST_")) environment.push_back(*entry);
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t child = 0;
    if (posix_spawn(&child, program.c_str(), &actions, nullptr, arguments, environment.data()) == 0) process_ = child;
    posix_spawn_file_actions_destroy(&actions);
}

ChildProcess::~ChildProcess() {
    if (!hasStarted()) return;
    const auto child = static_cast<pid_t>(process_);
    kill(child, SIGKILL);
    // Collects the killed child, which would remain as a zombie otherwise.
    waitpid(child, nullptr, 0);
}

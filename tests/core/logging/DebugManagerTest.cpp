/*
 * Sends messages to log sinks and compares what they wrote, either in memory through Lines or in
 * files within a temporary folder. A message carries its level, file, line and function; a sink
 * drops or prints it by level and filter and lays it out by its line pattern. An opened sink
 * belongs to the autorelease pool around it, so tests that need a sink to be gone close a pool
 * first. The number globalLogLevel follows the open sinks and is -1 when there are none.
 */
#include "core/logging/DebugManager.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "core/logging/plainFunctionName.h"
#include "core/logging/sinks.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"

namespace {

/// Keeps the lines that it gets.
class Lines final : public DebugManager {
public:
    // Empties the text as it returns it, so the next expectation sees only what was logged since.
    std::string take() {
        std::lock_guard lock(mutex_);
        return std::exchange(text_, {});
    }

private:
    // Locks like take(), as the test with many threads may have one thread write into a sink that
    // another one opened.
    void writeLine(LogLevel, BaseMutableString* line) override {
        std::lock_guard lock(mutex_);
        text_.append(line->view());
    }
    std::mutex mutex_;
    std::string text_;
};

void log(const char* file, const char* function, LogLevel level = LogLevel::Warning) {
    DebugManager::log(level, {file, 12, function, level, "%s", "message"_S});
}

std::string content(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST(Logging, WritesThePlaceBesideTheMessage) {
    auto* lines = DebugManager::open<Lines>();
    log("e:\\source\\utility\\paths.cpp", "Paths::find");
    // Of the path only the last folder and the file name stay, and the backslash between them
    // becomes a slash.
    EXPECT_EQ(lines->take(), "utility/paths.cpp:12, in Paths::find Warning: message\n");
    logWarning("%d of %S", 1, "x"_S);
    const std::string line = lines->take();
    // Those 29 characters end with the colon before the line number, which is left out so that
    // edits above don't break the test.
    EXPECT_EQ(line.substr(0, 29), "logging/DebugManagerTest.cpp:");
    EXPECT_NE(line.find("TestBody Warning: 1 of x\n"), std::string::npos) << line;
}

TEST(Logging, FollowsTheLinePattern) {
    // In a/b/x.tar.gz only the last extension is split off: %n gives x.tar and %e gives .gz. A
    // name without a dot comes out whole for both. A percent sign with digits is an octal
    // character code, so %012 is a newline, while an unknown code such as %q and a lone percent
    // sign at the end print nothing.
    const struct {
        const char *pattern, *file, *function, *line;
    } cases[] = {
        {"%P|%p|%n|%e", "a/b/x.tar.gz", "", "a/b/x.tar.gz|b/x.tar.gz|x.tar|.gz"},
        {"%p|%n|%e", "file", "", "file|file|file"},
        {"%F|%f", "", "Foo::bar::<lambda_1>::operator ()", "Foo::bar::<lambda_1>::operator ()|bar"},
        {"%f%012%S%s%v%l%%", "", "main", "main\nWarningW112%"},
        {"%q%m%", "", "", "message"},
        {"%[%Y-%Q%]%[", "", "", nullptr},
    };
    auto* lines = DebugManager::open<Lines>();
    for (const auto& c : cases) {
        lines->setLinePattern(str(c.pattern));
        log(c.file, c.function);
        const std::string line = lines->take();
        // The null case prints the current year, which no constant can hold, so its form is
        // checked: four digits and the hyphen make five characters, and %Q adds none.
        if (c.line)
            EXPECT_EQ(line, c.line) << c.pattern;
        else
            EXPECT_TRUE(line.size() == 5 && line.ends_with('-')) << "a year, but no unknown code: " << line;
    }
}

TEST(Logging, NamesFunctionsWithoutTheirTypes) {
    // Return type, parameters, template arguments listed in brackets, lambda suffix and anonymous
    // namespace all go, while the class and its own <T> stay. The blank within Foo<char> > must
    // not be taken for the start of the name.
    const struct {
        const char *signature, *name;
    } cases[] = {
        {"virtual void Foo::bar(int) const", "Foo::bar"},
        {"int main()", "main"},
        {"std::map<int, Foo<char> >* Foo<T>::all(std::string) [with T = int]", "Foo<T>::all"},
        {"Foo::bar(int)::<lambda(char)>", "Foo::bar"},
        {"void {anonymous}::help()", "help"},
    };
    for (const auto& c : cases) EXPECT_EQ(plainFunctionName(c.signature), c.name);
}

TEST(Logging, KeepsToLevelAndFilter) {
    const struct {
        const char* text;
        bool isAccepted;
        const char* lines;
    } cases[] = {
        {"verbose,lua", true, "verbose LuaWrapper;"},
        {"error", true, ""},
        {"WARNING", true, "warning;warning LuaWrapper;"},
        {"loud,lua", false, "warning;warning LuaWrapper;"},
        {",nosuchfilter", false, "warning;warning LuaWrapper;"},
    };
    // A text with an unknown level is refused as a whole: after "loud,lua" both warnings still
    // appear, though the filter lua alone would have dropped the first. An unknown filter is
    // refused likewise, and upper case is accepted for a level.
    for (const auto& c : cases) {
        // Closes the sink of this case before the next one opens its own.
        BaseAutoreleaseInstance pool;
        auto* lines = DebugManager::open<Lines>();
        EXPECT_EQ(lines->setLevelAndFilter(str(c.text)), c.isAccepted) << c.text;
        lines->setLinePattern("%m;"_S);
        // Sends one message that has nothing to do with the Lua filter and one that matches it.
        const auto each = [](LogLevel level, BaseString* name) {
            DebugManager::log(level, {"x.cpp", 1, "f", level, "", name});
            DebugManager::log(level, {"LuaWrapper.cpp", 1, "f", level, "", formatted("%S LuaWrapper", name)});
        };
        each(LogLevel::Warning, "warning"_S);
        if (std::string_view(c.text).starts_with("verbose")) {
            // Throws away what the warnings left, so that the comparison below sees the verbose
            // messages alone.
            lines->take();
            each(LogLevel::Verbose, "verbose"_S);
        }
        EXPECT_EQ(lines->take(), c.lines) << c.text;
    }
}

TEST(Logging, FormatsNothingThatNoSinkPrints) {
    EXPECT_EQ(globalLogLevel, -1);
    {
        BaseAutoreleaseInstance pool;
        DebugManager::open<Lines>()->setLogLevel(LogLevel::Warning);
        {
            BaseAutoreleaseInstance inner;
            DebugManager::open<Lines>()->setLogLevel(LogLevel::Verbose);
            // The most talkative open sink decides: Verbose is 4 and Warning is 1, so the level
            // rises with the inner sink and falls back to 1 when the inner pool closes.
            EXPECT_EQ(globalLogLevel, 4);
        }
        EXPECT_EQ(globalLogLevel, 1);
    }
    EXPECT_EQ(globalLogLevel, -1);
}

TEST(Logging, ChoosesItsSinkByName) {
    const TemporaryFolder folder;
    // No sink comes from "none", an unknown name, an empty one or a file whose folder doesn't
    // exist.
    for (const char* none : {"none", "syslog", "", "/no/such/folder/x.log"})
        EXPECT_EQ(DebugManager::create(none), nullptr);
    // What follows the bar is the level and filter. The name may be in upper case, and a refused
    // setting such as "loud,lua" still leaves a usable sink.
    EXPECT_NE(cast<DebugManagerStdout>(DebugManager::create("STDOUT|error")), nullptr);
    EXPECT_NE(cast<DebugManagerWindows>(DebugManager::create("native|loud,lua")), nullptr);
    const std::string path = folder.path("Flug über Zürich.log");
    EXPECT_NE(cast<DebugManagerFile>(DebugManager::create(path + "|WARNING")), nullptr);
    EXPECT_TRUE(std::filesystem::exists(platform::filePath(path)));
}

TEST(Logging, AppendsToAFileAndMakesItAnew) {
    const TemporaryFolder folder;
    const std::string path = folder.path("engine.log");
    std::ofstream(path) << "before\n";
    {
        BaseAutoreleaseInstance pool;
        DebugManager* file = DebugManagerFile::create(path, true, 0);
        file->setLinePattern("%m%012"_S);
        logWarning("first");
        // Read while the sink is still open, so a line must have reached the file by the time the
        // log call returns.
        EXPECT_EQ(content(path), "before\nfirst\n");
        std::filesystem::rename(path, folder.path("engine.old.log"));
        // The sink notices only after this line that its file was renamed, so the line is lost to
        // the new file and the next one starts it.
        logWarning("gone with the file");
        logWarning("second");
        EXPECT_EQ(content(path), "second\n");
        std::filesystem::rename(path, folder.path("engine.older.log"));
        // Here somebody else has already made the new file; the sink must append to it instead of
        // emptying it.
        std::ofstream(path) << "begun by whoever moves old logs away\n";
        logWarning("gone with the file");
        logWarning("third");
    }
    EXPECT_EQ(content(path), "begun by whoever moves old logs away\nthird\n");
}

TEST(Logging, MayLogWhileItWritesALine) {
    class Talkative final : public DebugManager {
    public:
        int written = 0;
        // Logs from inside a write, which would recurse without end if a sink also received lines
        // while it writes one.
        void writeLine(LogLevel, BaseMutableString*) override { logWarning("line %d", ++written); }
    };
    auto* first = DebugManager::open<Talkative>();
    auto* second = DebugManager::open<Talkative>();
    logWarning("start");
    // Skipping a busy sink gives two each: "start" reaches first, whose line goes to second, whose
    // own line finds both busy. Then "start" reaches second, and the same happens the other way
    // round.
    EXPECT_EQ(first->written, 2);
    EXPECT_EQ(second->written, 2);
}

TEST(Logging, ServesManyThreadsWhileSinksComeAndGo) {
    inParallel(8, [](int thread) {
        for (int i = 0; i < 100; ++i) {
            // Closes the sink at the end of each turn, so the four odd threads open and close 400
            // sinks while the others log.
            BaseAutoreleaseInstance pool;
            if (thread % 2) {
                auto* lines = DebugManager::open<Lines>();
                lines->setLinePattern("%m"_S);
                lines->setFilter([](const DebugsFilterArg& message) { return message.line > 0; });
            }
            logWarning("%d", i);
        }
    });
    // Back at -1, so no sink was left behind by the threads.
    EXPECT_EQ(globalLogLevel, -1);
}

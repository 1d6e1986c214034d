#pragma once

#include <cstdio>
#include <functional>
#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/logging/log.h"
#include "core/text/BaseMutableString.h"
#include "core/values/LockedObjectSlot.h"

/// What a filter sees of a message.
struct DebugsFilterArg {
    std::string_view file;
    int32_t line;
    std::string_view function;  ///< with its class, without its arguments
    LogLevel level;
    std::string_view format;
    BaseString* message;
};
using LogFilter = std::function<bool(const DebugsFilterArg&)>;

/// A place that log lines go to. Lines may arrive on several threads at once.
///
/// `open` registers a finished sink; while it lives it receives what its level and filter admit.
class DebugManager : public Object<"DebugManager"> {
public:
    DebugManager();
    ~DebugManager() override;

    /// Makes a sink and lets the log see it.
    template <class Sink, class... A>
    static Sink* open(A&&... arguments) {
        auto* sink = make<Sink>(std::forward<A>(arguments)...);
        addSink(sink);
        return sink;
    }
    /// The sink that the environment variable ZUN_DEBUGS names, or null: "native", "stdout", "none", "syslog" or the
    /// path of a file, then "|level,filter" where wanted. Upper and lower case differ in the path alone.
    static DebugManager* createFromEnvironment();
    static DebugManager* create(std::string_view description);

    static void log(LogLevel level, const DebugsFilterArg& message);

    void setLogLevel(LogLevel level);
    bool setLogLevelByName(std::string_view name);  ///< false for a name that is no level
    void setFilter(LogFilter filter);
    /// "level,filter", both optional. False where a part is unknown; a level in front of an unknown filter is applied.
    bool setLevelAndFilter(BaseString* text);
    /// With codes such as "%m" for the message; "%012" is the character of that octal code.
    void setLinePattern(BaseString* pattern);

protected:
    virtual void writeLine(LogLevel level, BaseMutableString* line) = 0;

private:
    /// Replaced as a whole, so that threads that log keep the one they began with.
    struct Filter;
    static void addSink(DebugManager* sink);
    static void updateGlobalLogLevel();
    bool admits(const DebugsFilterArg& message);
    void appendCode(BaseMutableString* line, char code, const DebugsFilterArg& message);
    BaseMutableString* formatLine(const DebugsFilterArg& message);

    LockedObjectSlot<BaseString> linePattern_;
    LockedObjectSlot<Filter> filter_;
    std::atomic<LogLevel> level_ = LogLevel::Info;
};

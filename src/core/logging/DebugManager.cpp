#include "core/logging/DebugManager.h"

#include <cmath>
#include <vector>

#include "core/logging/plainFunctionName.h"
#include "core/logging/sinks.h"
#include "core/logging/withoutSecrets.h"
#include "core/text/characters.h"
#include "core/text/paths.h"
#include "core/values/BaseDate.h"
#include "platform/clock.h"
#include "platform/debugger_output.h"
#include "platform/process.h"

constinit std::atomic<int32_t> globalLogLevel = -1;

namespace {

constexpr std::string_view levelNames[] = {"Error", "Warning", "Info", "Debug", "Verbose"};

/// The sinks of the process. Never destroyed: threads log while the library is unloaded.
struct SinkRegistry {
    LightMutex lock;
    std::vector<DebugManager*> sinks;  // not owned: a sink leaves when it dies

    static SinkRegistry& shared() {
        static SinkRegistry& registry = *new SinkRegistry();
        return registry;
    }
};

bool comesFromLua(const DebugsFilterArg& message) { return message.file.find("LuaWrapper") != std::string_view::npos; }

bool isNoMissingResource(const DebugsFilterArg& message) {
    const std::string_view name = message.function.substr(message.function.rfind(':') + 1);
    return name != "filePathFromResources" && name != "textureFromGenericPath";
}

struct NamedFilter {
    std::string_view name;
    bool (*accepts)(const DebugsFilterArg&);
};
constexpr NamedFilter namedFilters[] = {{"lua", comesFromLua}, {"ignoremissingresources", isNoMissingResource}};

}  // namespace

void logFormatted(LogLevel level, const std::source_location& where, std::string_view format,
                  std::span<const FormatArgument> arguments) {
    BaseAutoreleaseInstance pool;
    try {
        InlineTextBuffer message;
        format::append(message, format, arguments);
        const std::string function = plainFunctionName(where.function_name());
        DebugManager::log(level, {where.file_name(), static_cast<int32_t>(where.line()), function, level, format,
                                  str(withoutSecrets(message.view()))});
    } catch (const std::bad_alloc&) {
        // Destructors and ending threads log too, where nothing may be thrown: the line is left out.
    }
}

namespace {

/// The sinks that a thread is writing to just now. What they log meanwhile doesn't come back to them.
struct BusySink {
    const DebugManager* sink;
    const BusySink* outer = innermost;

    explicit BusySink(const DebugManager* busy) : sink(busy) { innermost = this; }
    ~BusySink() { innermost = outer; }
    BusySink(const BusySink&) = delete;
    BusySink& operator=(const BusySink&) = delete;

    static bool isBusy(const DebugManager* sink) {
        for (const BusySink* busy = innermost; busy; busy = busy->outer)
            if (busy->sink == sink) return true;
        return false;
    }

private:
    static inline thread_local const BusySink* innermost = nullptr;
};

}  // namespace

void DebugManager::log(LogLevel level, const DebugsFilterArg& message) {
    BaseAutoreleaseInstance pool;
    std::vector<DebugManager*> sinks;
    {
        SinkRegistry& registry = SinkRegistry::shared();
        LightMutex::ReadLock lock(registry.lock);
        for (DebugManager* sink : registry.sinks)
            if (retainIfAlive(sink)) sinks.push_back(sink);
    }
    for (DebugManager* sink : sinks) {
        if (BusySink::isBusy(sink)) continue;
        const BusySink busy(sink);
        if (sink->admits(message)) sink->writeLine(level, sink->formatLine(message));
    }
}

// Sinks

struct DebugManager::Filter final : BaseObject {
    explicit Filter(LogFilter accepted) : accepts(std::move(accepted)) {}
    const LogFilter accepts;
};

DebugManager::DebugManager() : linePattern_("%p:%l, in %F %S: %m\n"_S) { markWeaklyKnown(); }

DebugManager::~DebugManager() {
    {
        SinkRegistry& registry = SinkRegistry::shared();
        LightMutex::WriteLock lock(registry.lock);
        std::erase(registry.sinks, this);
    }
    updateGlobalLogLevel();
}

void DebugManager::addSink(DebugManager* sink) {
    {
        SinkRegistry& registry = SinkRegistry::shared();
        LightMutex::WriteLock lock(registry.lock);
        registry.sinks.push_back(sink);
    }
    updateGlobalLogLevel();
}

void DebugManager::updateGlobalLogLevel() {
    SinkRegistry& registry = SinkRegistry::shared();
    LightMutex::WriteLock lock(registry.lock);
    int32_t highest = -1;
    for (const DebugManager* sink : registry.sinks)
        highest = std::max(highest, static_cast<int32_t>(sink->level_.load()));
    globalLogLevel = highest;
}

DebugManager* DebugManager::createFromEnvironment() {
    return create(platform::environmentVariable("ZUN_DEBUGS").value_or("none"));
}

DebugManager* DebugManager::create(std::string_view description) {
    const std::size_t bar = description.find('|');
    const std::string_view path = description.substr(0, bar);
    const std::string name = characters::lowercased(path);
    if (name == "none" || name == "syslog") return nullptr;

    DebugManager* sink = name == "native"   ? open<DebugManagerWindows>()
                         : name == "stdout" ? open<DebugManagerStdout>()
                                            : DebugManagerFile::create(path, true, 1.0);
    if (!sink) platform::debuggerOutput("The log can't be written to " + std::string(path) + "\n");
    if (sink && bar != description.npos) sink->setLevelAndFilter(str(description.substr(bar + 1)));
    return sink;
}

void DebugManager::setLogLevel(LogLevel level) {
    level_ = level;
    updateGlobalLogLevel();
}

bool DebugManager::setLogLevelByName(std::string_view name) {
    if (name == "default") name = "debug";
    for (std::size_t i = 0; i < std::size(levelNames); ++i) {
        if (!characters::areEqualIgnoringCase(levelNames[i], name)) continue;
        setLogLevel(static_cast<LogLevel>(i));
        return true;
    }
    return false;
}

void DebugManager::setFilter(LogFilter filter) { filter_.set(filter ? make<Filter>(std::move(filter)) : nullptr); }

bool DebugManager::setLevelAndFilter(BaseString* text) {
    const std::string value = characters::lowercased(text ? text->view() : "");
    const std::size_t comma = value.find(',');
    const std::string level = value.substr(0, comma);
    if (!level.empty() && !setLogLevelByName(level)) return false;
    const std::string_view filter = comma == std::string::npos ? "" : std::string_view(value).substr(comma + 1);
    if (filter.empty()) return true;
    const auto* known = std::find_if(std::begin(namedFilters), std::end(namedFilters),
                                     [filter](const NamedFilter& named) { return named.name == filter; });
    if (known == std::end(namedFilters)) return false;
    setFilter(known->accepts);
    return true;
}

void DebugManager::setLinePattern(BaseString* pattern) {
    if (!pattern) return;
    const auto isOctal = [](char c, char highest) { return c >= '0' && c <= highest; };
    const std::string_view text = pattern->view();
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool isCode = text[i] == '%' && i + 3 < text.size() && isOctal(text[i + 1], '3') &&
                            isOctal(text[i + 2], '7') && isOctal(text[i + 3], '7');
        result += isCode ? static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + text[i + 3] - '0')
                         : text[i];
        if (isCode) i += 3;
    }
    linePattern_.set(str(result));
}

bool DebugManager::admits(const DebugsFilterArg& message) {
    if (level_.load(std::memory_order_relaxed) < message.level) return false;
    Filter* filter = filter_.get();
    return !filter || filter->accepts(message);
}

// Lines

namespace {

/// The method's name alone: what follows the class, up to the first character that no name has.
std::string_view methodName(std::string_view function) {
    const std::size_t colons = function.find("::");
    if (colons != std::string_view::npos) function.remove_prefix(colons + 2);
    const auto end = std::find_if_not(function.begin(), function.end(), characters::isWord);
    return function.substr(0, static_cast<std::size_t>(end - function.begin()));
}

/// Only codes that every system's library knows: others can end the process.
void appendTime(BaseMutableString* line, std::string_view codes) {
    constexpr std::string_view known = "aAbBcdHIjmMpSUwWxXyYZ%";
    std::string checked;
    for (std::size_t i = 0; i < codes.size(); ++i) {
        if (codes[i] != '%')
            checked += codes[i];
        else if (++i < codes.size() && known.find(codes[i]) != std::string_view::npos)
            checked.append("%") += codes[i];
    }
    const std::tm now = platform::localTime(static_cast<int64_t>(std::floor(BaseDate::currentTime())));
    char text[200];
    line->append({text, std::strftime(text, sizeof text, checked.c_str(), &now)});
}

}  // namespace

void DebugManager::appendCode(BaseMutableString* line, char code, const DebugsFilterArg& message) {
    const std::string_view file = message.file.substr(message.file.find_last_of("/\\") + 1);
    const auto level = static_cast<std::size_t>(message.level);
    const auto milliseconds = [] { return static_cast<uint64_t>(platform::monotonicSeconds() * 1000); };
    switch (code) {
        case '%':
            return line->appendByte('%');
        case 'm':
            return line->appendString(message.message);
        case 'l':
            return line->append(std::to_string(message.line));
        case 'P':
            return line->append(message.file);
        case 'p':
            return line->append(paths::lastTwoComponents(message.file));
        case 'n':
            return line->append(paths::withoutExtension(file));
        case 'e':
            return line->append(file.substr(file.find('.') == std::string_view::npos ? 0 : file.rfind('.')));
        case 'F':
            return line->append(message.function);
        case 'f':
            return line->append(methodName(message.function));
        case 'S':
            return line->append(levelNames[level]);
        case 's':
            return line->append(levelNames[level].substr(0, 1));
        case 'v':
            return line->append(std::to_string(level));
        case 't':
            return line->appendString(formatted("0x%x", platform::threadNumber()));
        case 'C':
            return line->append(std::to_string(static_cast<uint64_t>(platform::monotonicSeconds() * 1e7)));
        case 'M':
            return line->append(std::to_string(static_cast<uint32_t>(milliseconds())));
        case 'z':
            return line->appendByte(0);
        default:
            return;
    }
}

BaseMutableString* DebugManager::formatLine(const DebugsFilterArg& message) {
    const std::string_view pattern = linePattern_.get()->view();
    auto* line = make<BaseMutableString>();
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] != '%') {
            line->appendByte(pattern[i]);
        } else if (pattern.substr(i).starts_with("%[")) {
            const std::size_t end = pattern.find("%]", i);
            if (end == std::string_view::npos) break;
            appendTime(line, pattern.substr(i + 2, end - i - 2));
            i = end + 1;
        } else if (++i < pattern.size()) {
            appendCode(line, pattern[i], message);
        }
    }
    return line;
}

/*
 * Records where an exception was thrown and describes it for the log. setThrowLocation must run
 * while the throwing functions are still on the stack, since it captures their addresses. These
 * are turned into names and lines only when getStackTrace needs them, which keeps throwing
 * cheaper.
 */
#include "core/logging/BaseException.h"

#include "core/logging/log.h"
#include "core/logging/plainFunctionName.h"
#include "core/text/Format.h"
#include "core/text/characters.h"
#include "core/text/paths.h"
#include "platform/stack_trace.h"

namespace {

/// The first word of a type's name that begins with a capital letter and has more than one.
std::string classNameIn(std::string_view typeName) {
    // "app::FileError" gives "FileError"; a single capital as in "T1" is passed over. A name
    // without such a word, as "std::bad_alloc", is returned whole.
    for (std::size_t i = 0; i < typeName.size(); ++i) {
        if (typeName[i] < 'A' || typeName[i] > 'Z') continue;
        std::size_t end = i;
        while (end < typeName.size() && characters::isLetter(typeName[end])) ++end;
        if (end - i > 1) return std::string(typeName.substr(i, end - i));
    }
    return std::string(typeName);
}

}  // namespace

void BaseException::setThrowLocation(const std::source_location& where, const std::type_info& type) {
    stack_ = std::make_shared<const std::vector<void*>>(platform::captureStack());
    location = Dict("file"_S, where.file_name(), "line"_S, where.line(), "function"_S,
                    plainFunctionName(where.function_name()), "class"_S, classNameIn(platform::demangled(type.name())));
}

BaseString* BaseException::getDescription() const {
    // An exception without a location is still described, with the defaults below.
    BaseDictionary* place = orEmpty(location.get());
    return formatted("%s thrown at %s:%d in %s: %@", place->stringForKey("class"_S, "BaseException"_S),
                     paths::lastTwoComponents(place->stringForKey("file"_S, "?"_S)->view()), place->intForKey("line"_S),
                     place->stringForKey("function"_S, "?"_S), info.get());
}

BaseString* BaseException::getStackTrace() const {
    InlineTextBuffer text;
    text.append("Exception stack trace:\n");
    if (!stack_) return text.toString();
    for (const void* address : *stack_) {
        const platform::CodePlace place = platform::symbolise(address);
        text.appendByte('\t');
        // Without a separator find_last_of gives npos, and npos + 1 is 0, so the whole name is
        // shown.
        if (!place.file.empty())
            appendFormat(text, "%s:%u: ", place.file.substr(place.file.find_last_of("/\\") + 1), place.line);
        // With neither file nor function known, module and offset still allow the place to be
        // looked up later.
        if (place.file.empty() && place.function.empty() && !place.module.empty())
            appendFormat(text, "%s+0x%llx", place.module, place.offset);
        text.append(place.function);
        text.appendByte('\n');
    }
    return text.toString();
}

void BaseException::log(std::source_location where) const {
    const auto logText = [&](LogLevel level, BaseString* text) {
        // The text goes in as an argument, so a percent sign in it isn't read as a format.
        logFormatted(level, where, "%s", std::array{format::argument(text)});
    };
    // Building the texts takes memory, which may be just what ran out. Other exceptions go on to
    // the caller.
    try {
        if (isLogged(LogLevel::Error)) logText(LogLevel::Error, getDescription());
        // The level is checked first because symbolising a whole stack is work wasted on a text
        // that nobody sees.
        if (isLogged(LogLevel::Debug)) logText(LogLevel::Debug, getStackTrace());
    } catch (const std::bad_alloc&) {
        logError("There is no memory to describe an exception");
    }
}

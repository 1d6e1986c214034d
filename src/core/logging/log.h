#pragma once

#include "core/text/Format.h"

/// How much a message matters. A sink prints what is at or below its own level.
enum class LogLevel : uint8_t { Error, Warning, Info, Debug, Verbose };

/// The highest level that any sink prints, -1 without sinks.
extern std::atomic<int32_t> globalLogLevel;

inline bool isLogged(LogLevel level) {
    return static_cast<int32_t>(level) <= globalLogLevel.load(std::memory_order_relaxed);
}

void logFormatted(LogLevel level, const std::source_location& where, std::string_view format,
                  std::span<const FormatArgument> arguments);

namespace logging {

template <class... A>
void log(LogLevel level, const Format<A...>& format, const A&... arguments) {
    const std::array<FormatArgument, sizeof...(A)> values = {format::argument(arguments)...};
    logFormatted(level, format.location, format.text, values);
}

}  // namespace logging

// Nothing is formatted that no sink would print.

template <class... A>
void logError(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    if (isLogged(LogLevel::Error)) logging::log<A...>(LogLevel::Error, format, arguments...);
}
template <class... A>
void logWarning(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    if (isLogged(LogLevel::Warning)) logging::log<A...>(LogLevel::Warning, format, arguments...);
}
template <class... A>
void logInfo(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    if (isLogged(LogLevel::Info)) logging::log<A...>(LogLevel::Info, format, arguments...);
}
template <class... A>
void logDebug(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    if (isLogged(LogLevel::Debug)) logging::log<A...>(LogLevel::Debug, format, arguments...);
}
template <class... A>
void logVerbose(Format<std::type_identity_t<A>...> format, const A&... arguments) {
    if (isLogged(LogLevel::Verbose)) logging::log<A...>(LogLevel::Verbose, format, arguments...);
}

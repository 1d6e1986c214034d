#include "core/logging/plainFunctionName.h"

std::string plainFunctionName(std::string_view signature) {
    // The name ends at the first bracket that opens outside template arguments, and begins behind the blank before it.
    std::size_t end = signature.size(), start = 0;
    int depth = 0;
    for (std::size_t i = 0; i < signature.size(); ++i) {
        const char c = signature[i];
        if (c == '<') ++depth;
        if (c == '>' && depth > 0) --depth;
        if (depth > 0) continue;
        if (c == ' ') start = i + 1;
        if (c == '(' && !signature.substr(i).starts_with("(anonymous")) {
            end = i;
            break;
        }
    }
    std::string name(signature.substr(start, end - start));
    const std::size_t pointer = name.find_first_not_of("*&");
    name.erase(0, pointer == std::string::npos ? 0 : pointer);
    constexpr std::string_view anonymous = "{anonymous}::";
    if (const std::size_t found = name.find(anonymous); found != std::string::npos) name.erase(found, anonymous.size());
    return name;
}

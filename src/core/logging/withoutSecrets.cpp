#include "core/logging/withoutSecrets.h"

#include <algorithm>

#include "core/text/characters.h"

namespace {

// Stored passwords are enciphered with the device's id.
constexpr std::string_view secretNames[] = {"password", "access_token", "token", "sessionid", "device_id"};

struct Range {
    std::size_t start = 0, end = 0;
    explicit operator bool() const { return end > start; }
};

bool startsWithName(std::string_view text, std::string_view name) {
    return text.size() >= name.size() &&
           std::equal(name.begin(), name.end(), text.begin(), [](char a, char b) { return a == characters::lower(b); });
}

/// Where the value begins behind a name that ends at `position`: after "=", or after ":" if the name is in quotes. The
/// end of the text where there is no value.
std::size_t valueStart(std::string_view text, std::size_t position) {
    const auto skip = [&](std::string_view passed) {
        position = std::min(text.find_first_not_of(passed, position), text.size());
    };
    const bool isQuoted = position < text.size() && (text[position] == '"' || text[position] == '\\');
    skip("\" \t\\");
    if (position == text.size() || (text[position] != '=' && !(isQuoted && text[position] == ':'))) return text.size();
    ++position;
    skip(" \t\\");
    return position;
}

std::size_t valueEnd(std::string_view text, std::size_t start) {
    if (text[start] == '"') {
        std::size_t end = start + 1;
        while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
        return std::min(end + 1, text.size());
    }
    return std::min(text.find_first_of("&,;}] \t\r\n#", start), text.size());
}

/// Of a secret whose name stands at the position.
Range namedValue(std::string_view text, std::size_t position) {
    if (position > 0 && characters::isWord(text[position - 1])) return {};
    for (std::string_view name : secretNames) {
        if (!startsWithName(text.substr(position), name)) continue;
        const std::size_t start = valueStart(text, position + name.size());
        return start == text.size() ? Range() : Range{start, valueEnd(text, start)};
    }
    return {};
}

/// As in "https://user:password@host".
Range loginInURL(std::string_view text, std::size_t position) {
    constexpr std::string_view separator = "://";
    if (!text.substr(position).starts_with(separator)) return {};
    const std::size_t start = position + separator.size();
    const std::string_view authority = text.substr(start, text.find_first_of("/?#\" \t\r\n", start) - start);
    const std::size_t end = authority.rfind('@');
    return end == authority.npos ? Range() : Range{start, start + end};
}

/// The weather service takes the day's token as a folder of the path: ".../<32 digits>/find?stations=...". Other
/// digests are no secrets.
Range tokenInPath(std::string_view text, std::size_t position) {
    constexpr std::size_t digits = 32;
    const Range token{position + 1, position + 1 + digits};
    const auto isHexDigit = [](char c) { return characters::hexValue(c) >= 0; };
    const bool isFolder =
        text[position] == '/' && token.end < text.size() && text.substr(token.end).starts_with("/find?");
    return isFolder && std::ranges::all_of(text.substr(token.start, digits), isHexDigit) ? token : Range();
}

Range secretAt(std::string_view text, std::size_t position) {
    for (const auto find : {namedValue, loginInURL, tokenInPath})
        if (const Range secret = find(text, position)) return secret;
    return {};
}

}  // namespace

std::string withoutSecrets(std::string_view text) {
    std::string result;
    std::size_t position = 0;
    while (position < text.size()) {
        if (const Range secret = secretAt(text, position)) {
            result.append(text.substr(position, secret.start - position)).append("***");
            position = secret.end;
        } else {
            result += text[position++];
        }
    }
    return result;
}

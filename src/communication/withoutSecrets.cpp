#include "communication/withoutSecrets.h"

#include <algorithm>

#include "core/text/characters.h"

namespace {

constexpr std::string_view secretNames[] = {"password", "access_token", "token", "sessionid"};

bool startsWithName(std::string_view text, std::string_view name) {
    return text.size() >= name.size() &&
           std::equal(name.begin(), name.end(), text.begin(), [](char a, char b) { return a == characters::lower(b); });
}

/// Where the value begins behind a name that ends at `position`: after "=" or ":", with quotes and blanks between. The
/// end of the text where there is no value.
std::size_t valueStart(std::string_view text, std::size_t position) {
    const auto skip = [&](std::string_view passed) {
        position = std::min(text.find_first_not_of(passed, position), text.size());
    };
    skip("\" \t\\");
    if (position == text.size() || (text[position] != '=' && text[position] != ':')) return text.size();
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

}  // namespace

std::string withoutSecrets(std::string_view text) {
    std::string result;
    std::size_t position = 0;
    while (position < text.size()) {
        const bool startsWord = position == 0 || !characters::isWord(text[position - 1]);
        const auto* name = std::find_if(std::begin(secretNames), std::end(secretNames), [&](std::string_view secret) {
            return startsWithName(text.substr(position), secret);
        });
        const std::size_t start =
            startsWord && name != std::end(secretNames) ? valueStart(text, position + name->size()) : text.size();
        if (start == text.size()) {
            result += text[position++];
            continue;
        }
        result.append(text.substr(position, start - position)).append("***");
        position = valueEnd(text, start);
    }
    return result;
}

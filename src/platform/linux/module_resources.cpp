#include "platform/module_resources.h"

#include <algorithm>

namespace {

struct EmbeddedFile {
    const char* name;  ///< upper case
    const uint8_t* bytes;
    uint64_t length;
};

}  // namespace

/// Made by the build from the folder of resources.
extern "C" const EmbeddedFile vendramixEmbeddedFiles[];
extern "C" const uint64_t vendramixEmbeddedFileCount;

namespace platform {

std::span<const uint8_t> moduleResource(std::string_view name) {
    const std::span files(vendramixEmbeddedFiles, vendramixEmbeddedFileCount);
    // By ASCII letters: in the host's locale "i" may have another capital than "I".
    const auto isSame = [](char upper, char given) {
        return upper == (given >= 'a' && given <= 'z' ? given - 'a' + 'A' : given);
    };
    const auto found = std::ranges::find_if(
        files, [&](const EmbeddedFile& file) { return std::ranges::equal(std::string_view(file.name), name, isSame); });
    if (found == files.end()) return {};
    return {found->bytes, found->length};
}

}  // namespace platform

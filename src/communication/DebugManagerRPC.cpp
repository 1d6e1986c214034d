#include "communication/DebugManagerRPC.h"

#include "core/text/characters.h"

void DebugManagerRPC::writeLine(LogLevel level, BaseMutableString* line) {
    static constexpr std::string_view names[] = {"Error", "Warning", "Info", "Debug", "Verbose"};
    // A reply is one line, and its fields have no blanks but single ones.
    std::string text;
    bool isBlankBefore = false;
    for (const char c : line->view()) {
        const bool isBlank = characters::isBlank(c);
        if (!isBlank)
            text += c;
        else if (!isBlankBefore)
            text += ' ';
        isBlankBefore = isBlank;
    }
    server_->tell(requestId_, {names[static_cast<std::size_t>(level)], text});
}

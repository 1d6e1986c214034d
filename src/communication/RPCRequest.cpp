#include "communication/RPCRequest.h"

#include "core/containers/describeItems.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/HandedOutReferences.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"

using characters::trimmed;

namespace {

std::string_view withoutLeadingBlanks(std::string_view text) {
    while (!text.empty() && characters::isBlank(text[0])) text.remove_prefix(1);
    return text;
}

/// "Configuration {" with any blanks around the words. What follows isn't read.
bool opens(std::string_view line, std::string_view name) {
    if (!line.starts_with(name)) return false;
    const std::string_view rest = withoutLeadingBlanks(line.substr(name.size()));
    if (!rest.starts_with('{')) return false;
    if (!trimmed(rest.substr(1)).empty()) logWarning("\"%s {\" needs a line of its own: what follows is lost", name);
    return true;
}

std::string quoted(std::string_view text) { return describe::textOf(str(text), describe::JSON); }

}  // namespace

RPCRequestReader::Result RPCRequestReader::read(std::string_view line, RPCRequest& request) {
    const std::string_view text = withoutLeadingBlanks(line);
    if (text.empty() || text[0] == '#') return Nothing;
    if (opens(text, "Configuration")) {
        openBlock(Block::Configuration, ConfigurationManager::sharedInstance());
        return Nothing;
    }
    if (opens(text, "Notification")) {
        openBlock(Block::Notification, NotificationCenter::sharedInstance());
        return Nothing;
    }
    if (text[0] == '}') {
        closeBlock();
        return Nothing;
    }
    if (block_ == Block::Configuration) return readSetting(text, request);
    if (block_ == Block::Notification) return readNotification(text, request);

    std::vector<std::string> fields;
    for (std::size_t start = 0; start <= line.size();) {
        const std::size_t end = std::min(line.find('\t', start), line.size());
        fields.emplace_back(line.substr(start, end - start));
        start = end + 1;
    }
    const auto type = numberText::scanInteger(fields[0]);
    if (!type || fields.size() < 2) return Malformed;
    request.type = type->value;
    request.id = fields[1];
    request.fields.assign(fields.begin() + 2, fields.end());
    return Complete;
}

void RPCRequestReader::openBlock(Block block, BaseObject* target) {
    closeBlock();
    block_ = block;
    target_ = target;
    targetReference_ = describe::textOf(target, describe::JSON | describe::Compact | describe::ByReference);
}

void RPCRequestReader::closeBlock() {
    if (target_) HandedOutReferences::giveBack(target_);
    target_ = nullptr;
    block_ = Block::None;
}

void RPCRequestReader::makeCall(RPCRequest& request, const char* method, std::string arguments) {
    request = {0, std::to_string(nextId_++), {targetReference_, method, "[" + std::move(arguments) + "]"}};
}

RPCRequestReader::Result RPCRequestReader::readSetting(std::string_view line, RPCRequest& request) {
    const std::size_t equals = line.find('=');
    if (equals == std::string_view::npos) return Malformed;
    const std::string_view key = trimmed(line.substr(0, equals)), value = trimmed(line.substr(equals + 1));
    const bool isKey =
        !key.empty() && std::all_of(key.begin(), key.end(), [](char c) { return characters::isWord(c) || c == '.'; });
    if (!isKey) return Malformed;
    if (value == "null")
        makeCall(request, "removeValue", quoted(key));
    else if (value == "?")
        makeCall(request, "getValue", quoted(key));
    else
        makeCall(request, "setValue", quoted(key) + "," + std::string(value));
    return Complete;
}

RPCRequestReader::Result RPCRequestReader::readNotification(std::string_view line, RPCRequest& request) {
    const std::size_t end = std::min(line.find_first_of("= \t\r\n\v\f"), line.size());
    if (end == 0) return Malformed;
    const std::string_view data = withoutLeadingBlanks(line.substr(end));
    const bool hasData = data.starts_with('=') && withoutLeadingBlanks(data.substr(1)).starts_with('{');
    std::string arguments = quoted(line.substr(0, end));
    if (hasData) arguments.append(",").append(trimmed(data.substr(1)));
    makeCall(request, "notify", std::move(arguments));
    return Complete;
}

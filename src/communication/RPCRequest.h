#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"

/// A line of the remote-call protocol, taken apart.
struct RPCRequest {
    int64_t type = -1;
    std::string id;
    std::vector<std::string> fields;  ///< behind the type and the id
    uint32_t line = 0;                ///< of the stream, from 1 on
};

/// Turns the lines of one stream into requests, in order.
///
/// Between "Configuration {" and "}" a line such as `camera.distance = 1000` changes a setting, "?" in place of the
/// value asks for it and "null" removes it. Between "Notification {" and "}" a line such as `kMsgStyleChanged =
/// {"a":1}` posts a notification.
class RPCRequestReader {
public:
    enum Result { Nothing, Complete, Malformed };

    ~RPCRequestReader() { closeBlock(); }
    Result read(std::string_view line, RPCRequest& request);

private:
    enum class Block { None, Configuration, Notification };

    void openBlock(Block block, BaseObject* target);
    void closeBlock();
    Result readSetting(std::string_view line, RPCRequest& request);
    Result readNotification(std::string_view line, RPCRequest& request);
    void makeCall(RPCRequest& request, const char* method, std::string arguments);

    Block block_ = Block::None;
    Retained<BaseObject> target_;  ///< what the lines of the block are for
    std::string targetReference_;
    int nextId_ = 100;
};

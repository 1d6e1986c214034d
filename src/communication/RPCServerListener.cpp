#include "communication/RPCServerListener.h"

#include "communication/RPCServer.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/BaseTimer.h"

namespace {

/// Null for the loopback addresses.
BaseString* listenAddress() {
    BaseString* address = ConfigurationManager::sharedInstance()->getStringValue("rpc.listenAddress"_S);
    return address && !address->isEmpty() ? address : nullptr;
}

const RemoteClass<RPCServerListener> remote{
    {"static RPCServerListener* sharedInstance()", &RPCServerListener::sharedInstance, describe::ByReference},
};

}  // namespace

RPCServerListener* RPCServerListener::sharedInstance() { return ::sharedInstance<RPCServerListener>(); }

RPCServerListener::RPCServerListener() : Object(listenAddress(), standardPort) {
    openIO();
    BaseTimer::startTimer(1.0, this, [this] {
        if (!isFinished()) return;
        close();  // first: the next listener needs the port
        sharedInstanceHolder<RPCServerListener>().releaseInstance();
    });
}

void RPCServerListener::handleConnection(SocketTCPServerConnection* connection) {
    make<RPCServer>(connection)->startThread();
}

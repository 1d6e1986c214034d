// Stands in for the DNS-SD client of the system: a network with one service that comes and goes, and one that was
// announced but never answers. A simulator's service comes and stays.

#include <cstdint>
#include <string_view>

#include "platform/sockets.h"

#ifdef _WIN32
// The client is looked up by name at run time, so the names must stay unmangled, and a Windows
// library shows only what it exports.
#define PUBLISHED extern "C" __declspec(dllexport)
#else
#define PUBLISHED extern "C"
#endif

namespace {

using BrowseReply = void (*)(void*, uint32_t, uint32_t, int32_t, const char*, const char*, const char*, void*);
using ResolveReply = void (*)(void*, uint32_t, uint32_t, int32_t, const char*, const char*, uint16_t, uint16_t,
                              const unsigned char*, void*);

/// An operation. Its socket is readable as long as it has something to say.
struct Operation {
    BrowseReply browsed = nullptr;
    ResolveReply resolved = nullptr;
    void* context = nullptr;
    int step = 0;
    platform::SocketHandle listener, near, far;

    // Port 0 lets the system choose a free one, which boundAddress then tells. Connecting before
    // accepting works on one thread, as the connection waits in the listener's queue. Each byte
    // sent is one reply to come.
    explicit Operation(int messages) {
        platform::startSockets();
        listener = platform::listenOnSocket(platform::resolveHost("127.0.0.1", 0).addresses[0]);
        far = platform::connectSocket(platform::boundAddress(listener));
        platform::SocketAddress peer;
        near = platform::acceptConnection(listener, peer);
        for (; messages > 0; --messages) platform::sendBytes(far, "!", 1);
    }
    ~Operation() {
        for (const platform::SocketHandle socket : {listener, near, far}) platform::closeSocket(socket);
    }
};

// As in dns_sd.h; a browse reply without this flag tells that the service has gone.
constexpr uint32_t isAdded = 2;

}  // namespace

PUBLISHED int32_t DNSServiceBrowse(void** service, uint32_t, uint32_t, const char* type, const char*, BrowseReply reply,
                                   void* context) {
    auto* operation = new Operation(std::string_view(type) == "_vsk_js_bridge._tcp" ? 1 : 3);
    operation->browsed = reply;
    operation->context = context;
    *service = operation;
    return 0;
}

PUBLISHED int32_t DNSServiceResolve(void** service, uint32_t, uint32_t, const char* name, const char*, const char*,
                                    ResolveReply reply, void* context) {
    auto* operation = new Operation(name[0] == 's' ? 0 : 1);  // "silent" says nothing
    operation->resolved = reply;
    operation->context = context;
    *service = operation;
    return 0;
}

PUBLISHED int32_t DNSServiceProcessResult(void* service) {
    auto* operation = static_cast<Operation*>(service);
    char message;
    // Would block without a byte, so callers wait until the socket is readable.
    if (platform::receiveBytes(operation->near, &message, 1) != 1) return -1;
    if (operation->resolved) {
        // 4711 is 0x1267, and a little-endian machine stores 0x6712 as the bytes 12 67.
        constexpr uint16_t port4711 = 0x6712;  // as the network writes it
        operation->resolved(service, 0, 0, 0, "feed._test._tcp.local.", "127.0.0.1", port4711, 0, nullptr,
                            operation->context);
        return 0;
    }
    const struct {
        const char* name;
        uint32_t flags;
    } steps[] = {{"feed", isAdded}, {"feed", 0}, {"silent", isAdded}};
    // At most three bytes were sent, and each is read once, so the index stays within the three
    // steps.
    const auto& step = steps[operation->step++];
    // Nothing of the operation is touched after the reply, which may therefore deallocate it.
    operation->browsed(service, step.flags, 0, 0, step.name, "_test._tcp", "local.", operation->context);
    return 0;
}

// The interface wants an int, while a Windows socket is wider.
PUBLISHED int DNSServiceRefSockFD(void* service) { return static_cast<int>(static_cast<Operation*>(service)->near); }

PUBLISHED void DNSServiceRefDeallocate(void* service) { delete static_cast<Operation*>(service); }

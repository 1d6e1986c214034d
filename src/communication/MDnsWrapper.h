#pragma once

#include <cstdint>
#include <memory>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "platform/dynamic_library.h"

/// The DNS-SD client of the system, loaded when it is first needed. Without one, nothing is discovered.
class MDnsWrapper final : public Object<"MDnsWrapper"> {
public:
    using Service = void*;  ///< an operation under way
    enum Flag : uint32_t { Add = 2 };

    using BrowseReply = void (*)(Service, uint32_t flags, uint32_t interface, int32_t error, const char* name,
                                 const char* type, const char* domain, void* context);
    /// The port comes in the order of the network.
    using ResolveReply = void (*)(Service, uint32_t flags, uint32_t interface, int32_t error, const char* fullName,
                                  const char* host, uint16_t port, uint16_t textLength, const unsigned char* text,
                                  void* context);

    /// Null where the system has no such client.
    static MDnsWrapper* sharedMDNSWrapper();

    // As the client publishes them; 0 is success.
    int32_t (*DNSServiceBrowse)(Service* service, uint32_t flags, uint32_t interface, const char* type,
                                const char* domain, BrowseReply reply, void* context) = nullptr;
    int32_t (*DNSServiceResolve)(Service* service, uint32_t flags, uint32_t interface, const char* name,
                                 const char* type, const char* domain, ResolveReply reply, void* context) = nullptr;
    int32_t (*DNSServiceProcessResult)(Service service) = nullptr;
    int (*DNSServiceRefSockFD)(Service service) = nullptr;
    void (*DNSServiceRefDeallocate)(Service service) = nullptr;

private:
    bool InitMDnsLibrary();
};

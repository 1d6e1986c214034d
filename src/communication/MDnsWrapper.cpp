#include "communication/MDnsWrapper.h"

#include "core/logging/log.h"

MDnsWrapper* MDnsWrapper::sharedMDNSWrapper() {
    static MDnsWrapper* const shared = [] {
        auto wrapper = makeRetained<MDnsWrapper>();
        return wrapper->InitMDnsLibrary() ? wrapper.detach() : nullptr;
    }();
    return shared;
}

bool MDnsWrapper::InitMDnsLibrary() {
    static const auto& library = *new platform::DynamicLibrary(platform::serviceDiscoveryLibrary);
    logDebug("hMdnsLib 0x%p = LoadLibrary('%s')", library.address(), platform::serviceDiscoveryLibrary);
    const auto bind = [](auto& function, const char* name) {
        function = library.function<std::remove_pointer_t<std::decay_t<decltype(function)>>>(name);
        return function != nullptr;
    };
    return bind(DNSServiceBrowse, "DNSServiceBrowse") && bind(DNSServiceResolve, "DNSServiceResolve") &&
           bind(DNSServiceProcessResult, "DNSServiceProcessResult") &&
           bind(DNSServiceRefSockFD, "DNSServiceRefSockFD") && bind(DNSServiceRefDeallocate, "DNSServiceRefDeallocate");
}

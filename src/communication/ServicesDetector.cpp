#include "communication/ServicesDetector.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "platform/clock.h"
#include "platform/sockets.h"

struct ServicesDetector::Callbacks {
    static void browsed(MDnsWrapper::Service, uint32_t flags, uint32_t interface, int32_t error, const char* name,
                        const char*, const char* domain, void* context) {
        auto* detector = static_cast<ServicesDetector*>(context);
        if (!detector || error || !name) return;
        BaseAutoreleaseInstance pool;
        if (flags & MDnsWrapper::Add)
            detector->addService(interface, name, domain);
        else
            detector->removeService(str(name));
    }

    static void resolved(MDnsWrapper::Service, uint32_t, uint32_t, int32_t error, const char*, const char* host,
                         uint16_t port, uint16_t, const unsigned char*, void* context) {
        if (!context || error || !host) return;
        const auto hostPort = static_cast<uint16_t>((port & 0xFF) << 8 | port >> 8);
        if (platform::resolveHost(host, hostPort).addresses.empty()) return;
        auto* service = static_cast<BaseDictionary*>(context);
        service->setObjectForKey(str(host), networkServiceKey::host);
        service->setObjectForKey(hostPort, networkServiceKey::port);
    }
};

bool ServicesDetector::startDetection() {
    MDnsWrapper* client = MDnsWrapper::sharedMDNSWrapper();
    if (!client) {
        logError("calling MDnsWrapper::sharedMDNSWrapper()");
        return false;
    }
    if (isStarted()) stopDetection();
    if (client->DNSServiceBrowse(&browsing_, 0, 0, BaseString::getCString(serviceType_), nullptr, &Callbacks::browsed,
                                 this)) {
        logError("calling pMDnsServiceBrowse()");
        return false;
    }
    return startThread();
}

bool ServicesDetector::stopDetection() {
    stopThread();
    endBrowsing();
    return true;
}

void ServicesDetector::endBrowsing() {
    if (browsing_) MDnsWrapper::sharedMDNSWrapper()->DNSServiceRefDeallocate(std::exchange(browsing_, nullptr));
}

bool ServicesDetector::serve(MDnsWrapper::Service service, double seconds, const Predicate& isDone) {
    constexpr double slice = 0.25;  // seconds between looks at whether to stop
    MDnsWrapper* client = MDnsWrapper::sharedMDNSWrapper();
    const platform::SocketHandle socket = client->DNSServiceRefSockFD(service);
    const double end = platform::monotonicSeconds() + seconds;
    while (!isDone()) {
        if (!isRunning() || platform::monotonicSeconds() > end) return false;
        BaseAutoreleaseInstance pool;
        const platform::SocketWait wait = platform::waitToRead(socket, slice);
        if (wait == platform::SocketWait::Failed) return false;
        if (wait == platform::SocketWait::Ready && client->DNSServiceProcessResult(service)) return false;
    }
    return true;
}

void ServicesDetector::threadMethod() {
    serve(browsing_, forever, [] { return false; });
}

void ServicesDetector::addService(uint32_t interface, const char* name, const char* domain) {
    constexpr double longestResolve = 5;  // seconds; an instance that has gone never answers
    MDnsWrapper* client = MDnsWrapper::sharedMDNSWrapper();
    auto* service = Dict(networkServiceKey::name, name);
    MDnsWrapper::Service resolving = nullptr;
    if (client->DNSServiceResolve(&resolving, 0, interface, name, serviceType_->utf8(), domain, &Callbacks::resolved,
                                  service))
        return;
    const bool isResolved =
        serve(resolving, longestResolve, [=] { return service->containsKey(networkServiceKey::host); });
    client->DNSServiceRefDeallocate(resolving);
    if (!isResolved) return;
    {
        std::lock_guard lock(mutex_);
        if (!servicesByName_->containsKey(str(name))) {
            logDebug("New service %@", service);
            services_->addObject(service);
            servicesByName_->setObjectForKey(service, str(name));
        }
    }
    announce();
}

void ServicesDetector::removeService(BaseString* name) {
    {
        std::lock_guard lock(mutex_);
        BaseObject* service = servicesByName_->objectForKey(name);
        if (!service)
            return logError("removing a service not in our device list '%S' -> %@", name, servicesByName_.get());
        services_->removeObject(service);
        servicesByName_->removeObjectForKey(name);
    }
    announce();
}

void ServicesDetector::announce() {
    NotificationCenter::notifyOnMainThread(notification::networkServicesChanged,
                                           Dict("type"_S, serviceType_, "services"_S, getServices()), this);
}

BaseArray* ServicesDetector::getServices() {
    std::lock_guard lock(mutex_);
    return static_cast<BaseArray*>(services_->copy(ShareValues));
}

BaseDictionary* ServicesDetector::serviceWithName(BaseString* name) {
    std::lock_guard lock(mutex_);
    return servicesByName_->objectForKey<BaseDictionary>(name);
}

#pragma once

#include <mutex>

#include "communication/MDnsWrapper.h"
#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"

namespace networkServiceKey {
inline constexpr BaseString* name = "mdns_service_name"_S;
inline constexpr BaseString* host = "mdns_host"_S;
inline constexpr BaseString* port = "mdns_port"_S;
}  // namespace networkServiceKey

namespace notification {
/// On the main thread: the "type" that is looked for, and the "services" found. The sender is the detector.
inline constexpr BaseString* networkServicesChanged = "MDNS_SERVICES_LIST_CHANGED"_S;
}  // namespace notification

/// Finds the services of one type on the local network and keeps a list of them, on a thread of its own.
///
/// A service is a dictionary with "mdns_service_name", "mdns_host" and "mdns_port". Each change is posted on the main
/// thread as `notification::networkServicesChanged` with the "type" and the "services".
class ServicesDetector final : public Object<"ServicesDetector">, public BaseThread {
public:
    explicit ServicesDetector(BaseString* serviceType) : serviceType_(serviceType) {}
    ~ServicesDetector() override { endBrowsing(); }

    /// Starts over if it has run before. False where the system can't discover services.
    bool startDetection();
    /// The list stays readable.
    bool stopDetection();
    BaseArray* getServices();
    BaseDictionary* serviceWithName(BaseString* name);

private:
    struct Callbacks;

    void threadMethod() override;
    /// Serves an operation until `isDone`, the end of the time, or a stop. False for the latter two.
    bool serve(MDnsWrapper::Service service, double seconds, const Predicate& isDone);
    void endBrowsing();
    void addService(uint32_t interface, const char* name, const char* domain);
    void removeService(BaseString* name);
    void announce();

    const Retained<BaseString> serviceType_;
    MDnsWrapper::Service browsing_ = nullptr;
    std::mutex mutex_;                                                ///< so that the two collections agree
    const Retained<BaseArray> services_ = makeRetained<BaseArray>();  ///< in the order of their discovery
    const Retained<BaseDictionary> servicesByName_ = makeRetained<BaseDictionary>();
};

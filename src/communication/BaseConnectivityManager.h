#pragma once

#include <atomic>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/text/BaseString.h"

namespace notification {
/// On the main thread. The sender is the manager.
inline constexpr BaseString* connectivityChanged = "base_connectivity_state_changed"_S;
}  // namespace notification

/// What the host says of the network connection. A change is posted as `notification::connectivityChanged` on the main
/// thread. Any thread may ask and set.
class BaseConnectivityManager final : public Object<"BaseConnectivityManager"> {
public:
    /// The first call makes the manager; bound, it follows the setting "enable3GDownload", the user's permission to
    /// download over a mobile connection.
    static BaseConnectivityManager* sharedManager(bool bindToSetting = true);
    explicit BaseConnectivityManager(bool bindToSetting);

    void setConnectivityState(bool isInternetAvailable, bool isBroadbandAvailable, bool isGSMDownloadAllowed);
    bool isInternetAvailable() const { return internet_; }
    bool isBroadbandAvailable() const { return internet_ && broadband_; }
    bool isDownloadAllowed() const { return internet_ && (broadband_ || gsmDownload_); }

private:
    void followSetting();

    std::atomic<bool> internet_ = false;
    std::atomic<bool> broadband_ = false;
    std::atomic<bool> gsmDownload_ = false;
};

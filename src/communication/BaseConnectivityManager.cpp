/*
 * Holds the shared connectivity state and announces its changes. New values arrive through
 * `setConnectivityState`, either from a caller or, for GSM downloads, from an observed setting,
 * and a notification goes out on the main thread if at least one of them differs.
 */
#include "communication/BaseConnectivityManager.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"

namespace {

BaseString* const gsmSetting = "enable3GDownload"_S;

// Lists the methods for remote calls under their textual signatures.
const RemoteClass<BaseConnectivityManager> remote{
    {"static BaseConnectivityManager*sharedManager()", [] { return BaseConnectivityManager::sharedManager(); },
     describe::ByReference},
    {"bool isInternetAvailable()", &BaseConnectivityManager::isInternetAvailable},
    {"void setConnectivityState(bool internetAvailableState, bool broadbandAvailableState, "
     "bool downloadUsingGSMAllowedState)",
     &BaseConnectivityManager::setConnectivityState},
};

}  // namespace

BaseConnectivityManager* BaseConnectivityManager::sharedManager(bool bindToSetting) {
    // Made at the first call, whose argument alone decides about the binding; later arguments have
    // no effect. The object is not deleted.
    static auto* const shared = new BaseConnectivityManager(bindToSetting);
    return shared;
}

BaseConnectivityManager::BaseConnectivityManager(bool bindToSetting) {
    if (!bindToSetting) return;
    auto* settings = ConfigurationManager::sharedInstance();
    // The initial value is stored directly, so it sends no notification.
    gsmDownload_ = settings->getBoolValue(gsmSetting);
    settings->addObserver(this, gsmSetting, [this](ConfigurationMessage&) { followSetting(); });
}

void BaseConnectivityManager::followSetting() {
    // Internet and broadband are passed back as stored, so just the GSM flag can change here.
    setConnectivityState(internet_, broadband_, ConfigurationManager::sharedInstance()->getBoolValue(gsmSetting));
}

void BaseConnectivityManager::setConnectivityState(bool isInternetAvailable, bool isBroadbandAvailable,
                                                   bool isGSMDownloadAllowed) {
    // All three are stored, whichever differs.
    const bool hasNewInternet = internet_.exchange(isInternetAvailable) != isInternetAvailable;
    // `exchange` returns the previous value, so storing and comparing take one step.
    const bool hasNewBroadband = broadband_.exchange(isBroadbandAvailable) != isBroadbandAvailable;
    const bool hasNewGSM = gsmDownload_.exchange(isGSMDownloadAllowed) != isGSMDownloadAllowed;
    // Repeating the current state ends here, without a log entry or a notification.
    if (!hasNewInternet && !hasNewBroadband && !hasNewGSM) return;
    logDebug("New connectivity state: internet %s, broadband %s, GSM download %s", isInternetAvailable,
             isBroadbandAvailable, isGSMDownloadAllowed);
    NotificationCenter::notifyOnMainThread(notification::connectivityChanged, nullptr, this);
}

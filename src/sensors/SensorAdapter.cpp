/*
 * Switches a sensor adapter on and off, remembers the user's choice and hands its news to the
 * vehicle. `start` and `stop` run under `switching_` and lead the subclass through `prepare`,
 * `open` and `close`. The subclass marks groups as pending, and `writePendingGroup` clears such a
 * mark and calls `writeGroup`. Status and marks are atomic, because the listening thread and the
 * manager's thread both use them.
 */
#include "sensors/SensorAdapter.h"

#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/Format.h"

namespace {

// Ties signatures in text form to the methods that answer them. `description` needs a lambda
// because the class has more than one function of that name.
const RemoteClass<SensorAdapter> remote{
    {"bool start(bool storeAsDefault=false)", &SensorAdapter::start},
    {"bool stop(bool storeAsDefault=false)", &SensorAdapter::stop},
    {"BaseString* getStringStatus()", &SensorAdapter::getStringStatus},
    {"BaseString* make()", &SensorAdapter::make},
    {"BaseString* model()", &SensorAdapter::model},
    {"BaseString* description()", [](SensorAdapter* adapter) { return adapter->description(); }},
    {"BaseString* shortID()", &SensorAdapter::shortID},
    {"BaseString* explanation()", &SensorAdapter::explanation},
};

}  // namespace

BaseString* SensorAdapter::displayName() { return formatted("%S %S", make(), model()); }
BaseString* SensorAdapter::enabledKey() { return formatted("sensor_%S_enabled", shortID()); }

bool SensorAdapter::start(bool storeAsDefault) {
    // The mutex is recursive, so `open`, `close` or `statusChanged` may call `start` or `stop` on
    // the same thread without blocking themselves.
    const std::lock_guard lock(switching_);
    servedGroups_ = supportedGroups();
    if (storeAsDefault) ConfigurationManager::sharedInstance()->setValue(enabledKey(), true);
    prepare();
    // An adapter that is already on gives false, yet its served groups, the stored choice and
    // `prepare` have been dealt with by then.
    if (status_ != Off) return false;
    setStatus(Connecting);
    if (open()) return true;
    // If `open` has itself gone back to `Off`, that stands; otherwise a failed attempt leaves the
    // adapter on but not connected.
    if (status_ != Off) setStatus(NotConnected);
    return false;
}

bool SensorAdapter::stop(bool storeAsDefault) {
    const std::lock_guard lock(switching_);
    // Comes before the test for `Off`, so the choice is kept even when there is nothing to stop.
    if (storeAsDefault) ConfigurationManager::sharedInstance()->setValue(enabledKey(), false);
    if (status_ == Off) return true;
    close();
    pendingGroups_ = 0;  // else the next start would pass these values off as new
    setStatus(Off);
    return true;
}

bool SensorAdapter::startIfEnabled() {
    auto* settings = ConfigurationManager::sharedInstance();
    // A stored choice wins over the adapter's own default. Neither call below passes
    // `storeAsDefault`, so this never turns a default into a choice.
    const bool isEnabled = settings->hasValue(enabledKey()) ? settings->getBoolValue(enabledKey()) : enabledByDefault();
    return isEnabled ? start() : stop();
}

BaseString* SensorAdapter::getStringStatus() const {
    // Indexed by `Status`, so the order must follow the enum: `Off` is 0 and `Connected` is 3.
    constexpr BaseString* texts[] = {"off"_S, "not connected"_S, "connecting"_S, "connected"_S};
    return texts[status_];
}

void SensorAdapter::setStatus(Status status) {
    // The exchange makes test and change one step: when two threads report `Connected` together,
    // just one of them sends the notification.
    if (status_.exchange(status) == status) return;
    statusChanged(status);
    NotificationCenter::notifyOnMainThread(notification::sensorStatusChanged, nullptr, this);
}

bool SensorAdapter::writePendingGroup(SensorGroup group, Vehicle* vehicle) {
    const uint32_t bit = bitOf(group);
    // Checked before the mark is touched, so news stays pending while the adapter is not
    // connected.
    if (status_ != Connected || !(servedGroups_ & bit)) return false;
    // The mark goes first: what arrives during the writing sets it again.
    if (pendingGroups_.fetch_and(~bit) & bit) {
        const std::lock_guard lock(dataMutex);
        writeGroup(group, vehicle);
    }
    return true;
}

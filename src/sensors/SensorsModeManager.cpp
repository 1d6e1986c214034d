/*
 * Moves the vehicle's data from one source to another. The constructor sorts the given objects
 * into adapters, starts the stored mode and sets a timer for the standstill check. A change of
 * mode goes through setMode, which stops the old manager, clears the vehicle, builds a manager
 * from the adapters that fit and starts it. Debug mode ends there too: the detector's list goes to
 * chooseSimulator, and connectTo switches to the chosen entry. These steps nest while they hold
 * the lock, so one thread must be able to take it repeatedly.
 */
#include "sensors/SensorsModeManager.h"

#include <algorithm>
#include <cmath>

#include "communication/ServicesDetector.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/threads/BaseTimer.h"
#include "geography/magnetism/MagneticDeclinationManager.h"
#include "sensors/SensorsManagers.h"
#include "sensors/events/GPSEventsController.h"
#include "sensors/sensorSettings.h"
#include "sensors/vehicle/Vehicle2UI.h"

using Mode = SensorManagerMode;

namespace {

const RemoteClass<SensorsModeManager> remote{
    {"static SensorsModeManager* sharedInstance()", &SensorsModeManager::sharedInstance, describe::ByReference},
    {"SensorManagerMode getMode()", &SensorsModeManager::getMode},
    {"void setMode(SensorManagerMode newMode)", [](SensorsModeManager* manager, Mode mode) { manager->setMode(mode); }},
    {"BaseArray* getAllSensors()", &SensorsModeManager::getAllSensors, describe::ByReference},
    {"SensorAdapter *getSensorByShortID(BaseString *shortID)", &SensorsModeManager::getSensorByShortID,
     describe::ByReference},
};

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }

}  // namespace

SensorsModeManager* SensorsModeManager::sharedInstance() { return ::sharedInstance<SensorsModeManager>(); }

Mode SensorsModeManager::currentMode() {
    // Asks for an existing instance only, so that the question never constructs a manager. Until
    // there is one, the answer is None.
    auto* shared = static_cast<SensorsModeManager*>(sharedInstanceHolder<SensorsModeManager>().existingInstance());
    return shared ? shared->getMode() : Mode::None;
}

SensorsModeManager::SensorsModeManager(BaseArray* objects)
    : vehicle_(Vehicle::shared()), display_(makeRetained<Vehicle2UI>()), lastMovement_(BaseDate::currentTime()) {
    BaseAutoreleaseInstance pool;
    vehicle_->addReceiver(display_);
    GPSEventsController::sharedInstance();
    for (BaseObject* object : *orEmpty(objects)) adopt(object);
    // Stable, so adapters of equal priority keep the order in which the host passed them. Lookups
    // and the managers go by this order.
    std::ranges::stable_sort(adapters_, {}, [](const auto& adapter) { return adapter->priority(); });
    NotificationCenter::subscribeLambda(this, notification::debugModeEnabled, {});
    // Needs the sorted adapters, so it comes after them. A stored number outside the enum, such as
    // 0, gets the manager that is still null, and nothing runs.
    setMode(Mode{settings()->getIntValue(setting::sensorsMode)});
    constexpr double checkInterval = 10;  // seconds
    BaseTimer::startTimer(checkInterval, this, [this] { checkStandstill(); });
}

SensorsModeManager::~SensorsModeManager() {
    if (detector_) detector_->stopDetection();
    if (manager_ && manager_->isRunning()) manager_->stop();
    // The vehicle is shared and can outlive this object, so the display must not stay among its
    // receivers.
    vehicle_->removeReceiver(display_);
}

// Adapters

void SensorsModeManager::adopt(BaseObject* object) {
    if (auto* declination = cast<MagneticDeclinationManagerAbstract>(object))
        return vehicle_->setMagneticDeclinationManager(declination);
    auto* adapter = cast<SensorAdapter>(object);
    if (!adapter) return logError("Unknown sensor object of type %s", object->getClass());
    // Left out for good: such an adapter is neither listed by getAllSensors nor given to a
    // manager.
    if (!adapter->isCompatible()) return logWarning("Ignoring incompatible sensor %S", adapter->displayName());
    adapters_.emplace_back(adapter);
}

BaseArray* SensorsModeManager::getAllSensors() const {
    auto* all = make<BaseArray>();
    for (const auto& adapter : adapters_) all->addObject(adapter);
    return all;
}

SensorAdapter* SensorsModeManager::getSensorByShortID(BaseString* shortID) const {
    for (const auto& adapter : adapters_)
        if (objectsAreEqual(adapter->shortID(), shortID)) return adapter;
    return nullptr;
}

// Modes

void SensorsModeManager::setMode(Mode mode, bool storeAsDefault, BaseDictionary* data) {
    BaseAutoreleaseInstance pool;
    const Lock lock = scopedLock();
    // Data forces a restart even in the same mode, so a running replay can be given another
    // flight.
    if (mode == mode_ && !data) return;
    // Stopped before the values are cleared, else the old adapters could fill them again.
    if (manager_) manager_->stop();
    vehicle_->clearValues();
    isMoving_ = false;
    // Here mode_ is still the mode being left. Its last location was simulated or recorded, and
    // must not pass for the real one.
    if (mode_ == Mode::Simulation || mode_ == Mode::TrackingReplay) vehicle_->forgetLastLocation();
    SensorsManagerAbstract* manager = managerFor(mode, orEmpty(data));
    manager_ = manager;
    mode_ = mode;
    if (storeAsDefault) settings()->setValue(setting::sensorsMode, mode);
    vehicle_->setSensorsManager(manager);
    if (manager && manager == manager_) manager->start();  // unless who heard of it has chosen yet another mode
    NotificationCenter::notifyOnMainThread(notification::sensorsModeChanged, nullptr, this);
}

SensorsManagerAbstract* SensorsModeManager::managerFor(Mode mode, BaseDictionary* data) {
    const auto bits = static_cast<uint32_t>(mode);
    SensorAdapters fitting = adapters_;
    // Works on a copy, so adapters_ stays complete. For Simulation (2), an adapter that supports 3
    // stays, since 3 & 2 is 2; one that supports 1 goes, since 1 & 2 is 0.
    std::erase_if(fitting, [=](const auto& adapter) { return (adapter->supportedModes() & bits) != bits; });
    switch (mode) {
        case Mode::HardwareDevices:
            return make<SensorsManagerHardwareDevices>(fitting);
        case Mode::Simulation:
            return make<SensorsManagerSimulation>(fitting);
        case Mode::TrackingReplay:
            return make<SensorsManagerTrackingReplay>(fitting, data->objectForKey("flight"_S),
                                                      data->stringForKey("path"_S));
        case Mode::None:
            return nullptr;
    }
    // Reached by values outside the enum; setMode has stopped this manager and will start it
    // again.
    return retainAutorelease(manager_.get());
}

void SensorsModeManager::checkStandstill() {
    constexpr double walkingSpeed = 1.5, patience = 600;  // metres a second, seconds
    const double now = BaseDate::currentTime(), speed = vehicle_->getGroundSpeed();
    // An unknown speed is NaN and leaves the last known answer standing.
    if (!std::isnan(speed)) isMoving_ = speed > walkingSpeed;
    // Waiting begins anew in the foreground, while moving, and when the clock was set back. With
    // the last movement at 1000, a check at 1600 still returns, and one at 1610 posts. That one
    // counts as movement, so the next message takes more than 600 further seconds.
    if (!isInBackground_ || isMoving_ || now < lastMovement_) lastMovement_ = now;
    if (now - lastMovement_ <= patience) return;
    logWarning("No movement detected and timeout value elapsed, stopping location updates");
    lastMovement_ = now;
    NotificationCenter::notify(notification::locationsNotNeeded);
}

// The simulator of debug mode

void SensorsModeManager::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject*) {
    if (objectsAreEqual(name, notification::debugModeEnabled)) enterDebugMode();
    if (objectsAreEqual(name, notification::networkServicesChanged) && info)
        chooseSimulator(castToBaseArray(info->valueForKey("services"_S)));
}

void SensorsModeManager::enterDebugMode() {
    {
        const Lock lock = scopedLock();
        // Debug mode may be announced repeatedly; one detector and one subscription are enough.
        // The subscription comes before the start, so that no early list is missed.
        if (!detector_) {
            detector_ = makeRetained<ServicesDetector>("_vsk_js_bridge._tcp"_S);
            NotificationCenter::subscribeLambda(this, notification::networkServicesChanged, {});
            detector_->startDetection();
        }
        chooseSimulator(detector_->getServices());
    }
    presentAlert(localizedText("kDebugModeEnabled"_S), localizedText("kDebugModeEnabledDetails"_S), nullptr);
}

void SensorsModeManager::chooseSimulator(BaseArray* services) {
    const Lock lock = scopedLock();
    // The first connection is final: later lists do not move the program to another simulator.
    if (hasSimulator_ || !detector_) return;
    BaseString* remembered = settings()->getStringValue("xplane.host"_S);
    for (auto* service : ItemsOf<BaseDictionary>(services)) {
        BaseString* host = service->stringForKey(networkServiceKey::host);
        if (remembered && !objectsAreEqual(host, remembered)) continue;
        settings()->setValue("xplane.host"_S, host);
        return connectTo(service);
    }
    // Reached when the remembered host is not listed, or nothing is. The first entry then serves,
    // but the remembered host stays stored and is preferred in a later search.
    connectTo(orEmpty(castToBaseDictionary(orEmpty(services)->objectAtIndex(0))));
}

void SensorsModeManager::connectTo(BaseDictionary* listed) {
    BaseDictionary* service = detector_->serviceWithName(listed->stringForKey(networkServiceKey::name));
    // The flag is still false here, so the next list gets another try.
    if (!service) return;
    hasSimulator_ = true;
    BaseString* host = service->stringForKey(networkServiceKey::host);
    const auto port = static_cast<uint16_t>(service->intForKey(networkServiceKey::port));
    settings()->setValue("xplane_v2_host"_S, host);
    settings()->setValue("xplane_v2_port"_S, port);
    // The settings are written first, since this starts the adapters. managerFor reads data only
    // for a replay; here its presence makes a simulation that already runs start again.
    setMode(Mode::Simulation, false, Dict("host"_S, host, "port"_S, port));
}

#pragma once

#include <array>
#include <limits>
#include <mutex>

#include "aeronautics/vehicleKeys.h"
#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/WeakRefObject.h"
#include "core/values/LockedObjectSlot.h"
#include "sensors/filters/AverageFilter.h"
#include "sensors/vehicle/vehicleValues.h"

class MagneticDeclinationManagerAbstract;
class SensorsManagerAbstract;
class Vehicle;

/// Hears of the vehicle's changes on the thread that reads the sensors: it should only note them.
class VehicleEventsReceiver : public Object<"VehicleEventsReceiver"> {
public:
    explicit VehicleEventsReceiver(uint32_t mask = vehicleChange::All) : mask_(mask) {}

    /// With all `vehicleChange` flags, when one of them is in the receiver's mask.
    virtual void receiveVehicleChanges(uint32_t flags) = 0;

protected:
    Vehicle* vehicle();  ///< null unless attached

private:
    friend class Vehicle;
    const uint32_t mask_;
    LockedObjectSlot<WeakRefObject> vehicle_;
};

/// The own aircraft: the latest of each of the `vehicleValues`, NaN where no sensor gives one.
///
/// Sensor adapters write, and their manager dispatches the changes. Any thread may read: each value is whole, but two
/// may be of different moments.
class Vehicle final : public Object<"Vehicle"> {
public:
    static Vehicle* shared();
    Vehicle();
    ~Vehicle() override;

    // Reading

    /// The live dictionary. The numbers in it never change: new ones take their place.
    BaseDictionary* getValues() const { return values_; }
    double value(BaseString* key) const { return values_->doubleForKey(key, std::nan("")); }
    /// Where the sensors give none, the last that they gave, else the one in the settings. Its built-in default counts
    /// only with `acceptSettingsFallback`.
    BaseGeoPoint getLocation(bool acceptSettingsFallback);
    /// Call it when the last location turns out not to be the aircraft's, as after a simulation.
    void forgetLastLocation();
    /// As the sensors give it, valid or not. The accuracy is in metres.
    BaseGeoPoint getLocationWithAccuracy(double* accuracy = nullptr) const;
    double getLocationTime();  ///< seconds since 1970
    /// The position source's, also between two reports that have it: many receivers tell the altitude, the speed and
    /// the course in some of their sentences alone.
    double getPositionValue(BaseString* key);
    double getPositionAltitude() { return getPositionValue(vehicleKey::altitude); }
    // From air data while that is fresh, else from the position source
    double getAltitude(double* accuracy = nullptr, bool* fromAirData = nullptr);
    double getSpeed(bool* fromAirData = nullptr);
    double getVerticalSpeed(bool* fromAirData = nullptr);  ///< 0 where nothing tells it
    /// What moves the aircraft from its place. The airspeed, which a parked aircraft has in any wind, stands in only
    /// where the position source gives no speed.
    double getGroundSpeed();
    bool isAirDataFresh();
    double getCourse() { return getPositionValue(vehicleKey::course); }
    double getGroundElevation() const { return value(vehicleKey::groundElevation); }

    // Writing

    /// A value that was measured just now, in the base unit of its kind. Unknown keys are passed over.
    void setValue(BaseString* key, double value);
    /// Adds `vehicleChange` flags to those of the next dispatch.
    void addChanges(uint32_t flags);
    void dispatchChanges();
    void clearValues();
    void clearGroup(SensorGroup group) { replaceGroup(group, nullptr); }

    void addReceiver(VehicleEventsReceiver* receiver);
    void removeReceiver(VehicleEventsReceiver* receiver);
    /// Posts `notification::sensorStatusChanged`. Stopping the previous manager is the caller's task.
    void setSensorsManager(SensorsManagerAbstract* manager);
    SensorsManagerAbstract* getSensorsManager();
    /// For adapters, which give the declination with the position.
    void setMagneticDeclinationManager(MagneticDeclinationManagerAbstract* manager);
    MagneticDeclinationManagerAbstract* getMagneticDeclinationManager();

private:
    friend class VehicleDraft;
    /// What the dictionary lacks isn't known any more.
    void replaceGroup(SensorGroup group, BaseDictionary* values);
    void noteMeasurement(std::size_t index, double value);
    /// Whether it was measured within the last seconds, and holds.
    bool isFresh(BaseString* key, double seconds);
    double ageOf(BaseString* key);  ///< seconds since it was last measured

    const Retained<BaseDictionary> values_ = makeRetained<BaseDictionary>();
    const Retained<BaseTypedArray<VehicleEventsReceiver>> receivers_ =
        makeRetained<BaseTypedArray<VehicleEventsReceiver>>();
    LockedObjectSlot<SensorsManagerAbstract> sensorsManager_;
    LockedObjectSlot<MagneticDeclinationManagerAbstract> declinationManager_;
    std::atomic<uint32_t> pendingChanges_ = 0;

    struct Measurement {
        double value = std::numeric_limits<double>::quiet_NaN();
        double time = 0;  ///< seconds since 1970
    };

    std::mutex mutex_;                                                ///< of all below
    std::array<Measurement, std::size(vehicleValues)> measurements_;  ///< the last of each value
    // Vertical speeds that follow from the altitudes
    const Retained<InstantaneousVariationFilter> climb_ = makeRetained<InstantaneousVariationFilter>(3);
    const Retained<InstantaneousVariationFilter> pressureClimb_ = makeRetained<InstantaneousVariationFilter>(10);
    const Retained<InstantaneousVariationFilter> correctedClimb_ = makeRetained<InstantaneousVariationFilter>(10);
    BaseGeoPoint lastValidLocation_;
};

/// While it lives, what its thread writes into the vehicle is kept here, and the vehicle stays as it is: for a source
/// of which it isn't known yet whether it will serve.
class VehicleDraft {
public:
    explicit VehicleDraft(Vehicle* vehicle);
    ~VehicleDraft();
    VehicleDraft(const VehicleDraft&) = delete;

    BaseGeoPoint location() const;
    /// Replaces the whole group in the vehicle. This ends the draft.
    void takeEffect(SensorGroup group);

private:
    friend class Vehicle;
    static VehicleDraft* of(const Vehicle* vehicle);

    Vehicle* const vehicle_;
    const Retained<BaseDictionary> values_ = makeRetained<BaseDictionary>();
    uint32_t changes_ = 0;
};

/// Logs `vehicleChange` flags in words, for the verbose level.
void printChangedValues(uint32_t flags);

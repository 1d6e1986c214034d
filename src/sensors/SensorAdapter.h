#pragma once

#include <mutex>

#include "core/text/BaseString.h"
#include "sensors/vehicle/vehicleValues.h"

namespace notification {
/// On the main thread from an adapter; from the vehicle when it follows another manager. Either is the sender.
inline constexpr BaseString* sensorStatusChanged = "vsrcChd"_S;
}  // namespace notification

class Vehicle;

/// One source of the own aircraft's values: a device, the link to a simulator, a recorded flight. The host brings them.
///
/// An adapter listens on a thread of its own, keeps what it hears under `dataMutex`, and calls `setPending`; its
/// manager then has it write that into the vehicle. What a connected adapter wrote never goes stale: one that hears
/// nothing any more must say that it is not connected.
class SensorAdapter : public Object<"SensorAdapter"> {
public:
    enum Status : uint8_t { Off, NotConnected, Connecting, Connected };

    virtual BaseString* make() = 0;
    virtual BaseString* model() = 0;
    using BaseObject::description;
    virtual BaseString* description() = 0;
    /// Never changes: settings are kept under it.
    virtual BaseString* shortID() = 0;
    virtual BaseString* explanation() = 0;
    BaseString* displayName();

    virtual bool isCompatible() { return true; }  ///< with this machine
    virtual uint32_t supportedGroups() = 0;       ///< `bitOf` each
    virtual uint32_t supportedModes() = 0;        ///< the values of `SensorManagerMode` add up
    virtual int32_t priority() = 0;               ///< the lowest is asked first
    virtual bool enabledByDefault() { return true; }
    /// Either may be null.
    virtual void configureReplay(BaseString* /*path*/, BaseObject* /*flight*/) {}

    /// False unless it was off and has begun to connect. `storeAsDefault` notes the user's choice for `startIfEnabled`.
    bool start(bool storeAsDefault = false);
    bool stop(bool storeAsDefault = false);
    /// An adapter that the user has switched off counts as started.
    bool startIfEnabled();

    Status getStatus() const { return status_; }
    BaseString* getStringStatus() const;
    /// Posts `notification::sensorStatusChanged` on the main thread when that is a change.
    void setStatus(Status status);

    /// Whether the adapter is connected and serves the group, with news or without.
    bool writePendingGroup(SensorGroup group, Vehicle* vehicle);

protected:
    virtual void prepare() {}  ///< before each `open`
    /// Begins to connect; the adapter sets the status when it knows more.
    virtual bool open() = 0;
    virtual void close() = 0;
    virtual void statusChanged(Status) {}
    /// Under `dataMutex`: sets the group's values in the vehicle, and adds the changes that they mean.
    virtual void writeGroup(SensorGroup group, Vehicle* vehicle) = 0;

    void setPending(SensorGroup group) { pendingGroups_ |= bitOf(group); }

    std::mutex dataMutex;

private:
    BaseString* enabledKey();

    std::recursive_mutex switching_;  ///< held while it starts or stops
    std::atomic<Status> status_ = Off;
    std::atomic<uint32_t> pendingGroups_ = 0, servedGroups_ = 0;
};

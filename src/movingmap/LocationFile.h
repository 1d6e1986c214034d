#pragma once

#include <mutex>

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/Retained.h"
#include "core/text/BaseString.h"

/// A position that outlasts the program: a JSON file with "lon" and "lat" in the documents folder. One thread uses it.
class LocationFile final : public Object<"LocationFile"> {
public:
    explicit LocationFile(BaseString* name) : name_(name) {}

    /// What was last noted or written; invalid when the file is missing or damaged.
    BaseGeoPoint read();
    void write(const BaseGeoPoint& point);
    /// For a position that keeps changing: writes at most every few seconds, and keeps no frame waiting for the disk.
    void note(const BaseGeoPoint& point);
    /// Writes what was noted and is not in the file yet.
    void flush();

private:
    BaseString* path() const;
    BaseGeoPoint exchangeUnwritten(const BaseGeoPoint& point);

    const Retained<BaseString> name_;
    double lastWriteTime_ = 0;
    std::mutex writing_, unwrittenMutex_;
    BaseGeoPoint unwritten_;
};

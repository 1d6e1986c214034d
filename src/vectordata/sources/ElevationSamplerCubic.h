#pragma once

#include "core/notifications/NotificationMessage.h"
#include "core/values/LockedObjectSlot.h"
#include "geography/elevation/ElevationSampler.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"

/// Answers questions about the terrain from the finest elevation tiles of a source, by the nearest cell of their grids.
///
/// Any thread may ask. When the source gets new tiles it posts "kElevationVectorDidUpdateNotification".
class ElevationSamplerCubic final : public Object<"ElevationSamplerCubic", ElevationSampler> {
public:
    /// Opens the source and keeps that many decoded tiles. Null when it can't be opened, and when it holds no terrain
    /// and never will.
    static ElevationSamplerCubic* create(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity);
    ElevationSamplerCubic(VDDatabaseSourceAbstract* source, uint32_t cacheCapacity);
    ~ElevationSamplerCubic() override;

    double elevationAtPoint(const BaseGeoPoint& point) override;
    /// The lowest is above the highest while the source's metadata is unknown.
    std::pair<double, double> elevationRangeInPolygon(BasePolygonT<BaseGeoPoint>* area) override;
    int64_t cacheInfo() override { return loadCount_; }
    /// The checksums of the tiles under the leg's corridor.
    BaseString* configurationId(BaseString* legIdentifier) override;

private:
    std::atomic<int64_t> loadCount_ = 0;
};

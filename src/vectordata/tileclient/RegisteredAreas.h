#pragma once

#include <map>
#include <mutex>
#include <string>

#include "core/containers/BaseDictionary.h"
#include "vectordata/tileclient/CompactNumberSet.h"

/// How far a source has come with an area.
enum VDDownloadedStatus : int32_t {
    kVDDownloadUnknown = 0,  ///< not registered, or removed
    kVDDownloaded = 1,       ///< every tile of the area is safely on disk
    kVDDownloading = 2,      ///< tiles are missing, and are being fetched or will be tried again
    kVDDownloadOffline = 3,  ///< tiles are missing, and there is no suitable network
    kVDDownloadNoSpace = 4,  ///< tiles are missing, and the disk is too full for them
};

/// The areas that a source keeps tiles for at present, by name.
///
/// The source's thread changes them; any thread may ask.
class RegisteredAreas {
public:
    struct Area {
        VDDownloadedStatus status = kVDDownloadUnknown;
        Retained<BaseString> digest;          ///< of the shape that the status is about
        Retained<CompactNumberSet> needed;    ///< the tiles of that shape
        Retained<CompactNumberSet> retained;  ///< all tiles that the area has needed since it last got a new row
    };

    // These tell whether the status has changed.
    bool set(BaseString* name, Area area);
    bool setStatus(BaseString* name, VDDownloadedStatus status);
    bool remove(BaseString* name);

    /// With the status "unknown" for any other name.
    Area area(BaseString* name) const;
    bool isAnyDownloading() const;
    bool areAllDownloaded() const;
    /// Whether all of the area is on disk, in just that shape.
    bool isOnDisk(BaseString* name, BaseString* digest) const;
    BaseTypedArray<BaseString>* names() const;
    BaseTypedArray<BaseString>* namesWithTile(uint32_t id) const;
    /// That any area retains.
    CompactNumberSet* tiles() const;
    BaseDictionary* statuses() const;

private:
    mutable std::mutex mutex_;
    std::map<std::string, Area, std::less<>> areas_;
};

#pragma once

#include "core/containers/BaseDictionary.h"

enum class CloudItemKind : int32_t { Documents, Routes, Waypoints, Airspaces, Obstacles, Profiles, Aircrafts };

/// What the kind is called in a package's description and among the cloud folders.
BaseString* nameOfKind(CloudItemKind kind);

/// A file that a cloud group puts on its members' devices: as the group's package lists it, or as it lies on this one.
///
/// Belongs to the updater that compares the two.
class OrbelkCloudDataItem : public Object<"OrbelkCloudDataItem"> {
public:
    /// From an entry of a package's description.
    OrbelkCloudDataItem(BaseDictionary* entry, CloudItemKind kind, BaseString* group);
    /// From a file, which is read for its checksum.
    OrbelkCloudDataItem(BaseString* path, CloudItemKind kind);

    /// By file name and checksum.
    bool isEqualTyped(BaseObject* other) override;
    virtual BaseString* getLocalPath() { return localPath_; }
    virtual BaseString* getDocumentName() { return nullptr; }
    /// Whether the local file is this item of a package, in whichever version.
    virtual bool matchesLocalItem(OrbelkCloudDataItem* localItem);
    /// The folder between the group's folder of the kind and the file; empty for none.
    virtual BaseString* getSubfolder() { return ""_S; }
    /// Where the file lies in the group's folders, as it stands on disk. Null without a file name.
    BaseString* placeOnDisk();

    const CloudItemKind kind;
    const Retained<BaseString> url, group;  ///< of a package's item
    Retained<BaseString> filename, md5;
    int64_t size = 0;
    double timestamp = 0;  ///< seconds since 1970
    bool matched = false;  ///< of a local item: the package has one for it
    bool present = false;  ///< of a package's item: there is a local one for it

private:
    const Retained<BaseString> localPath_;
};

/// A document: it has a name to show, and may lie in a folder of its own.
class OrbelkCloudDocumentItem final : public Object<"OrbelkCloudDocumentItem", OrbelkCloudDataItem> {
public:
    OrbelkCloudDocumentItem(BaseDictionary* entry, BaseString* group);
    explicit OrbelkCloudDocumentItem(BaseString* path) : Object(path, CloudItemKind::Documents) {}

    BaseString* getDocumentName() override { return name; }
    bool matchesLocalItem(OrbelkCloudDataItem* localItem) override;
    BaseString* getSubfolder() override { return orEmpty(filepath.get()); }

    const Retained<BaseString> name, filepath, contentType;
};

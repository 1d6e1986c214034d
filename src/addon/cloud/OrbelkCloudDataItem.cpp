/*
 * Describes a cloud file either from its entry in a package or from the file on this device, so
 * that the two can be compared. matchesLocalItem pairs them by name or place, whatever their
 * version, and isEqualTyped then tells by the checksum whether the content is the same too. Paths
 * are brought into their form on disk before they are compared.
 */
#include "addon/cloud/OrbelkCloudDataItem.h"

#include "addon/cloud/OrbelkCloudController.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/BaseURL.h"
#include "core/text/Format.h"

namespace {

BaseDictionary* metadataOf(BaseDictionary* entry) { return entry->dictionaryForKey("metadata"_S); }

/// A path may stand on disk otherwise than in a package: encoded, and without "./" or doubled separators.
BaseString* asOnDisk(BaseString* path) { return BaseURL::normalizedPath(str(fileNames::encodedPath(path->view()))); }

// Two missing names are not the same file, so null on either side gives false.
bool isSameOnDisk(BaseString* a, BaseString* b) {
    BaseAutoreleaseInstance pool;
    return a && b && asOnDisk(a)->isEqual(asOnDisk(b));
}

}  // namespace

BaseString* nameOfKind(CloudItemKind kind) {
    // The order must follow CloudItemKind, whose value is the index: Waypoints is 2 and gives
    // "waypoints". A value outside the list gives null.
    constexpr BaseString* names[] = {"documents"_S, "routes"_S,   "waypoints"_S, "airspaces"_S,
                                     "obstacles"_S, "profiles"_S, "aircrafts"_S};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(names) ? names[index] : nullptr;
}

OrbelkCloudDataItem::OrbelkCloudDataItem(BaseDictionary* entry, CloudItemKind kind, BaseString* group)
    : kind(kind),
      url(entry->stringForKey("url"_S)),
      group(group),
      filename(metadataOf(entry)->stringForKey("filename"_S)),
      md5(metadataOf(entry)->stringForKey("md5"_S)),
      size(metadataOf(entry)->longLongForKey("size"_S)),
      timestamp(metadataOf(entry)->doubleForKey("timestamp"_S)) {}

OrbelkCloudDataItem::OrbelkCloudDataItem(BaseString* path, CloudItemKind kind)
    : kind(kind),
      filename(path->lastPathComponent()),
      md5(BaseMD5::md5HexOfFile(path)),
      size(std::max<int64_t>(BaseFile::fileSizeAtPath(path), 0)),
      timestamp(BaseFile::modificationTimeAtPath(path)),
      localPath_(path) {}

bool OrbelkCloudDataItem::isEqualTyped(BaseObject* other) {
    // The cast is unchecked: the caller must pass an item of this type.
    auto* item = static_cast<OrbelkCloudDataItem*>(other);
    return objectsAreEqual(filename, item->filename) && objectsAreEqual(md5, item->md5);
}

bool OrbelkCloudDataItem::matchesLocalItem(OrbelkCloudDataItem* localItem) {
    return isSameOnDisk(filename, localItem->filename);
}

// A route "a.fpl" without a subfolder gives "routes/a.fpl".
BaseString* OrbelkCloudDataItem::placeOnDisk() {
    return filename ? asOnDisk(formatted("%S%P%P", nameOfKind(kind), getSubfolder(), filename.get())) : nullptr;
}

OrbelkCloudDocumentItem::OrbelkCloudDocumentItem(BaseDictionary* entry, BaseString* group)
    : Object(entry, CloudItemKind::Documents, group),
      name(metadataOf(entry)->stringForKey("name"_S)),
      filepath(metadataOf(entry)->stringForKey("filepath"_S)),
      contentType(metadataOf(entry)->stringForKey("content_type"_S)) {}

bool OrbelkCloudDocumentItem::matchesLocalItem(OrbelkCloudDataItem* localItem) {
    // The name alone is compared first, which spares most candidates the lookup of the folder. A
    // document's file name may contain folders, hence its last component.
    if (!filename || !isSameOnDisk(filename->lastPathComponent(), localItem->filename)) return false;
    BaseAutoreleaseInstance pool;
    // Documents of the same name may lie in different folders, so the full path decides.
    BaseString* folder = OrbelkCloudController::sharedInstance()->folders->folderPath(nameOfKind(kind), group);
    return folder &&
           isSameOnDisk(formatted("%S%P%P", folder, getSubfolder(), filename.get()), localItem->getLocalPath());
}

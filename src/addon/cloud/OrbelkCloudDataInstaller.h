#pragma once

#include "addon/cloud/OrbelkCloudDataItem.h"
#include "core/io/CloudFoldersManager.h"

class RequestedItem;

/// Puts downloaded files into the cloud folders, and notes those that the host still has to unpack.
///
/// Belongs to the updater of one package. The files go to the account that it was made for, whoever logs in meanwhile.
class OrbelkCloudDataInstaller final : public Object<"OrbelkCloudDataInstaller"> {
public:
    enum Source : bool { MoveSource, KeepSource };

    OrbelkCloudDataInstaller(CloudFoldersManager* folders, BaseString* account)
        : folders_(folders), account_(account) {}

    /// True when all of the file is in its place. Otherwise the download stays where it is, and so does an older
    /// version; the log tells why.
    bool install(RequestedItem* request, OrbelkCloudDataItem* item, BaseString* group, Source source = MoveSource);

    // Paths of installed files
    BaseTypedArray<BaseString>* getProfilesToUnpack() { return retainAutorelease(profilesToUnpack_.get()); }
    BaseTypedArray<BaseString>* getAircraftsToUnpack() { return retainAutorelease(aircraftsToUnpack_.get()); }

private:
    /// With its folders made; null where that fails, and for names that lead elsewhere.
    BaseString* prepareDestination(OrbelkCloudDataItem* item, BaseString* group);

    const Retained<CloudFoldersManager> folders_;
    const Retained<BaseString> account_;
    const Retained<BaseTypedArray<BaseString>> profilesToUnpack_ = makeRetained<BaseTypedArray<BaseString>>();
    const Retained<BaseTypedArray<BaseString>> aircraftsToUnpack_ = makeRetained<BaseTypedArray<BaseString>>();
};

#pragma once

#include <atomic>

#include "communication/RequestState.h"
#include "core/containers/BaseDictionary.h"
#include "core/values/BaseBuffer.h"

/// A file to download.
class RequestedItem final : public Object<"RequestedItem"> {
public:
    RequestedItem(BaseString* url, BaseString* localPath, BaseString* checksum, BaseDictionary* information)
        : url(url), localPath(localPath), checksum(checksum), information(information) {}
    BaseDictionary* getInformation() { return information; }

    const Retained<BaseString> url;
    const Retained<BaseString> localPath;        ///< the full path of the target
    const Retained<BaseString> checksum;         ///< the file's MD5, or null
    const Retained<BaseDictionary> information;  ///< of whoever asked for the file
    Retained<BaseDictionary> queueEntry;         ///< what the download queue's document keeps of it
    /// With a body the file is the answer to a POST.
    Retained<BaseString> contentType;
    Retained<BaseBuffer> body;

    std::atomic<RequestState> state = RequestStateIdle;
    std::atomic<int64_t> bytesTotal = 0, bytesCompleted = 0;
    // For the download queue
    int64_t partLength = 0;        ///< in bytes, when a transfer last broke off
    int32_t triesWithoutByte = 0;  ///< the latest transfers that broke off before a new byte came
};

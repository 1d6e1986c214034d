#pragma once

#include <mutex>
#include <unordered_map>

#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectordataengine/database/VDPayloadGetter.h"

class BaseImage;
class ProtobufMessage;

/// Shows the NOTAM database on the map, and has the texts for the pop-up of a NOTAM, a SNOWTAM or an ASHTAM.
///
/// The background loader owns it. Any thread may ask for a payload.
class VDNotamsLoader final : public VectorDatabaseLoader, public VDPayloadGetter {
public:
    explicit VDNotamsLoader(VDDatabaseSourceAbstract* source);

    /// The identifier is that of a sign or of an area. The setting "notams_popup_mode" chooses a NOTAM's "raw_notam":
    /// 1 the layout of ICAO, 2 plain words, else its item E alone.
    BaseDictionary* payloadForFeature(uint8_t loaderType, uint64_t identifier) override;

private:
    /// Remembers what the sign stands for.
    void pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className) override;
    /// Null for a row that is not there; a damaged one throws a `BaseException`. While another program writes to the
    /// file, this is what a sign was drawn for.
    ProtobufMessage* readMessage(int64_t rowId);

    std::mutex mutex_;  ///< of what follows
    struct Drawn {
        Retained<BaseString> className;
        Retained<BaseBuffer> message;
    };
    std::unordered_map<int64_t, Drawn> drawn_;  ///< by the row
};

/// The sign that the map has for a NOTAM which is valid in that time; null where it shows none.
BaseImage* notamIcon(uint64_t start, uint64_t end, bool isEndEstimated);

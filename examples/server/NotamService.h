#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "server/SampleServer.h"
#include "vectordataengine/messages/Aero.h"

/// The NOTAM file service. It answers
///
///     GET /notams/get_files[?checksum=MD5]  with the files that a client needs whose last one had that checksum,
///     GET /notams/files/NUMBER              with one of them.
///
/// What it serves lives as long as the server. Any thread may publish.
class NotamService {
public:
    using Rows = std::vector<Aero::NotamUpdate*>;

    explicit NotamService(SampleServer& server);

    /// Whoever lacks it gets it in place of all earlier files.
    void publishDatabase(const Rows& rows);
    void publishUpdate(const Rows& rows);
    /// Whatever the bytes are.
    void publishFile(std::string bytes, bool isDatabase);

    /// The attributes are a NOTAM, a SNOWTAM or an ASHTAM. With a radius, in metres, it has a circle besides its sign.
    static Aero::NotamUpdate* row(uint32_t id, ProtobufMessage* attributes, const BaseGeoPoint& position,
                                  double radius = 0);
    static Aero::NotamUpdate* deletion(uint32_t id);

private:
    class Files;

    const std::shared_ptr<Files> files_;
};

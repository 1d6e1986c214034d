/*
 * Publishes notams as files over HTTP: databases, which replace all that came before, and updates,
 * which add to them. Rows made by row or deletion are packed into either kind and stored under the
 * next number. A client asks for the list with the checksum of the last file it has, then fetches
 * the listed files by number. The store is shared with the server's handler, so publishing and
 * answering may happen on different threads.
 */
#include "server/NotamService.h"

#include <algorithm>
#include <mutex>

#include "core/formats/BaseMD5.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/io/BaseFile.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "server/jsonResponse.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/VectorTile.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

// The order counts: row stores an index into this list, and publishDatabase writes the same list
// into the table's description.
BaseArray* attributeClasses() { return Array("Aero.Notam"_S, "Aero.Snowtam"_S, "Aero.Ashtam"_S); }

}  // namespace

class NotamService::Files {
public:
    void add(std::string bytes, bool isDatabase) {
        // Taken before the bytes are moved away, and outside the lock, so that a large file does
        // not hold up requests.
        std::string checksum = BaseMD5::md5HexOfBytes(bytes.data(), bytes.size())->utf8();
        std::lock_guard lock(mutex_);
        files_.push_back({std::move(bytes), std::move(checksum), isDatabase, std::floor(BaseDate::currentTime())});
    }

    HttpServer::Response answer(const HttpServer::Request& request) {
        std::lock_guard lock(mutex_);
        if (request.path.starts_with("/notams/get_files")) return jsonResponse(Dict("files"_S, neededFiles(request)));
        // Without a number the -1 turns into the largest size_t, which fails the range check and
        // ends in 404.
        const auto number = static_cast<std::size_t>(BaseString::intValue(str(request.path)->lastPathComponent(), -1));
        if (number >= files_.size()) return {.status = 404};
        return {.body = files_[number].bytes};
    }

private:
    struct File {
        std::string bytes, checksum;
        bool isDatabase;
        double time;
    };

    // Call with the mutex held. Say files 0 and 2 are databases, 1 and 3 updates: a client without
    // a checksum gets 2 and 3, one that has 2 gets only 3, and one that has 3 gets nothing. One
    // that has 1 gets 2 and 3, as the newer database starts the list afresh.
    BaseArray* neededFiles(const HttpServer::Request& request) const {
        auto* list = make<BaseArray>();
        for (std::size_t number = 0; number < files_.size(); ++number) {
            const File& file = files_[number];
            if (file.isDatabase) list->removeAllObjects();
            list->addObject(Dict("url"_S, formatted("%s/notams/files/%u", request.origin(), number), "checksum"_S,
                                 file.checksum, "complete_dump"_S, file.isDatabase, "identifier"_S, file.time));
            // Matches only at the very end of the path, so the checksum has to be the last
            // parameter.
            if (request.path.ends_with("checksum=" + file.checksum)) list->removeAllObjects();
        }
        return list;
    }

    std::mutex mutex_;
    // Only appended to: a file's index is its number in the URL, so removing one would shift the
    // others.
    std::vector<File> files_;
};

NotamService::NotamService(SampleServer& server) : files_(std::make_shared<Files>()) {
    ensureAeroMessagesRegistered();
    ensureVectorTileMessagesRegistered();
    // The handler holds its own share of the files, so they stay valid for it even after the
    // service is gone.
    server.serve("/notams/", [files = files_](const HttpServer::Request& request) { return files->answer(request); });
}

void NotamService::publishFile(std::string bytes, bool isDatabase) { files_->add(std::move(bytes), isDatabase); }

void NotamService::publishDatabase(const Rows& rows) {
    BaseAutoreleaseInstance pool;
    BaseString* path = BaseFile::createTemporaryFile("vtdb"_S)->getPath();  // goes with the pool
    VectorDatabaseWriter writer(path->utf8());
    writer.addAreaTable(
        "notams"_S, Aero::Notam::className,
        Dict("feature_protobuf_classes"_S, attributeClasses(), "package_unique_id"_S, "sample.notams"_S));
    for (Aero::NotamUpdate* row : rows)
        writer.connection()->executeQuery("INSERT INTO notams VALUES(?,?,?,?,?,?,?,?,?,?)"_S, row->id, row->minX,
                                          row->maxX, row->minY, row->maxY, row->minZ, row->maxZ, row->minLOD,
                                          row->maxLOD, row->data.get());
    // Has to come before the file is read back. The bytes are copied out because the file goes
    // with the pool.
    writer.finish();
    publishFile(std::string(BaseFile::contentsAtPath(path)->view()), true);
}

void NotamService::publishUpdate(const Rows& rows) {
    BaseAutoreleaseInstance pool;
    auto* updates = make<Aero::NotamUpdates>();
    updates->notams = make<BaseTypedArray<Aero::NotamUpdate>>();
    for (Aero::NotamUpdate* row : rows) updates->notams->addObject(row);
    publishFile(std::string(serializeProtobufMessage(updates)->view()), false);
}

// Builds the row of one notam: its attributes are serialized into a feature, and the feature into
// the row's data. A radius above 0 makes a polygon shape, otherwise a point. The class of the
// attributes should be in attributeClasses.
Aero::NotamUpdate* NotamService::row(uint32_t id, ProtobufMessage* attributes, const BaseGeoPoint& position,
                                     double radius) {
    const CartesianGeoPointT<double> centre = position.toCartesian();
    const CubicGeoPointT<double> onFace = centre.toCubic(anyFace);
    auto* feature = make<VectorTile::Feature>();
    feature->face = onFace.face;
    feature->attribute_message_class =
        attributeClasses()->indexOfObject(BaseString::stringWithLiteral(attributes->getClass()));
    feature->shapeType = radius > 0 ? VectorTile::ShapeType::Polygons : VectorTile::ShapeType::Point;
    feature->mortonID = onFace.mortonID();
    feature->radius = static_cast<float>(radius);
    feature->attributes = serializeProtobufMessage(attributes);

    constexpr double sizeOfAPoint = 10;  // metres: more than the box loses as floats
    // The box is in units of the earth's radius: 990 m gives a reach of 1000 m, about 0.000157.
    // Floats just below 1 are some 0.4 m apart on the ground, so the extra 10 m outweigh the
    // rounding, and a point gets a box that is not empty.
    const double reach = (radius + sizeOfAPoint) / earthRadius;
    const auto range = [=](double middle) { return std::pair<float, float>(middle - reach, middle + reach); };
    // Starts from the bare row with its id, then adds box, deepest level and data.
    Aero::NotamUpdate* row = deletion(id);
    std::tie(row->minX, row->maxX) = range(centre.x);
    std::tie(row->minY, row->maxY) = range(centre.y);
    std::tie(row->minZ, row->maxZ) = range(centre.z);
    row->maxLOD = TileCubic::deepestLod;
    row->data = serializeProtobufMessage(feature);
    return row;
}

// Sets the id alone; the absence of box and data is all that tells this row from one made by row.
Aero::NotamUpdate* NotamService::deletion(uint32_t id) {
    auto* row = make<Aero::NotamUpdate>();
    row->id = id;
    return row;
}

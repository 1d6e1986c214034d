// The readers of the tables that have a row for each feature.

#include <array>
#include <optional>

#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "core/threads/BaseThread.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordata/loader/styledShapes.h"
#include "vectordata/loader/tables/TableReader.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/database/tileSearch.h"
#include "vectordataengine/messages/VectorXyz.h"

namespace {

using Style = TileJob::Style;
using Polygons = StyledLines::Polygons;

CubicGeoPointT<double> positionOf(uint64_t mortonID) { return CubicGeoPointT<double>::fromMortonID(mortonID); }

// Holds the query and the loop over rows that the readers below share. A subclass gives the
// condition, and what it passes to forEachRow fills the condition's placeholders in order.
class RowReader : public TableReader {
protected:
    /// The condition selects the rows of a tile.
    RowReader(const Table& table, const char* condition)
        : TableReader(table),
          query_(
              formatted("SELECT `id`, `data` FROM %S WHERE %s", SQLWrapper::quotedIdentifier(table.name), condition)) {}

    /// Calls back with the id and the message of each row, in a pool of its own. All rows are fetched first: the
    /// workers share one connection, and would otherwise take turns for all of their work.
    template <class Read, class... Arguments>
    void forEachRow(const TileJob& job, Read readRow, Arguments... arguments) const {
        // One report for each tile is enough: further damaged rows are skipped without a word, and
        // the sound rows around them are still read.
        bool isLogged = false;
        for (const Row& row : fetchRows(job.source, arguments...)) {
            // Stands before the try block, so that whatever it throws ends the whole read instead
            // of counting as one more damaged row.
            BaseThread::getCurrentThread()->checkCancellation();
            BaseAutoreleaseInstance pool;
            try {
                // Decompressing and reading share the try block, so a BaseException from either
                // costs just this row. What the row had handed on before it failed stays.
                readRow(row.id, decompressOrThrow(row.blob, compression_));
            } catch (const BaseException& damage) {
                if (!std::exchange(isLogged, true)) reportDamagedTile(job.source, job.tile, damage);
            }
        }
    }

private:
    // The blob is retained because it outlives the cursor that delivered it: the rows are worked
    // on after the query is finished and the lock is released.
    struct Row {
        int64_t id = 0;
        Retained<BaseBuffer> blob;
    };

    template <class... Arguments>
    std::vector<Row> fetchRows(VDDatabaseSourceAbstract* source, Arguments... arguments) const {
        const VDDatabaseSourceAbstract::ReadLock lock(source);
        std::vector<Row> rows;
        Row row;
        // The arguments fill the placeholders; the two pointers after them receive the columns in
        // the order of the SELECT. Each step fills the same row again, which is why it can be
        // moved into the list.
        for (SQLCursor cursor(source->getDatabase(), query_, arguments..., &row.id, &row.blob); cursor.hasRow; ++cursor)
            rows.push_back(std::move(row));
        return rows;
    }

    const Retained<BaseString> query_;
};

// Here a row's id is its position as a Morton number, so the points of a tile lie between two ids
// and need no spatial index.
class MortonReader final : public RowReader {
public:
    explicit MortonReader(const Table& table)
        : RowReader(table, "`id` BETWEEN ? AND ?"),
          className_(table.metadata->stringForKey(metadataKey::featureClass, ""_S)) {}

    void read(const TileJob& job) const override {
        StyleList* styles = job.stylesNamed(className_);
        // Without a style for the class, or outside the table's range of tiles, the query is never
        // run and nothing is added to the results.
        if (!styles || rangeCheck_(job.tile) != kTileInRange) return;

        // Shared by all rows and styles of the tile, and handed to the results once, after the
        // last row.
        auto* points = make<BaseDictionary>();
        const auto readPoint = [&](int64_t id, BaseBuffer* feature) {
            job.forEachStyle(styles, feature, className_, [&](Style* style) {
                job.loader.convertPointFeature(positionOf(id), style, feature, className_, id, points);
            });
        };
        // BETWEEN includes both ends, so the last id of the range has to be one that still belongs
        // to the tile.
        const MortonRange range = mortonRangeOfTile(job.tile);
        forEachRow(job, readPoint, range.first, range.last);
        appendPointResults(job.results, resultKey_, points);
    }

private:
    const Retained<BaseString> className_;
};

/// Lets the polygons of a row be known as one area, in whichever tile they are drawn.
Polygons* markedAsArea(Polygons* polygons, int64_t rowId, std::span<const long long> idsAtOtherLevels) {
    // The shift binds tighter than the OR, so this sets bit 62: row 5 becomes 4611686018427387909.
    // The number stays positive and can't meet an id below 2^62.
    BaseNumber* uniqueId = BaseNumber::numberWithInteger(rowId | int64_t{1} << 62);
    auto* otherIds = make<BaseTypedArray<BaseNumber>>();
    // These are passed on just as the row has them; no bit is added here.
    for (const long long id : idsAtOtherLevels) otherIds->addObject(BaseNumber::numberWithInteger(id));
    for (auto* polygon : *polygons) {
        BaseDictionary* values = BaseObject::storedValues(polygon);
        values->setObjectForKey(uniqueId, "unique_id"_S);
        values->setObjectForKey(otherIds, "other_lod_ids"_S);
    }
    return polygons;
}

/// True to a fifth of a texel of the tile, or to a ten-thousandth of the radius: with thousands of corners, a NOTAM of
/// 999 NM would become millions of triangles for each tile.
Polygons* circleForTile(const CubicGeoPointT<double>& centre, double radius, const TileCubic* tile) {
    // Half the way round the globe is 180 degrees, so a larger radius has no meaning. The check
    // comes first because a NaN centre would otherwise go into the geometry.
    if (std::isnan(centre.u) || radius > 180 * metresPerDegree) throwException("Circle is not on the globe"_S);
    // A cube face spans 90 degrees and 1024 * 2^lod texels. For 999 NM the radius allows about 185
    // m; a fifth of a texel is some 240 m at level 3, which wins, but only about 2 m at level 10,
    // where the 185 m win.
    const double tolerance = std::max(0.2 * metresPerDegree * 90 / std::ldexp(1024, tile->lod), radius / 10'000);
    return GeoCalculus::circleAround(centre.toCartesian(), radius, tolerance);
}

/// Its rows are a `VectorTile::Feature`, which may also be a point or a circle, or a `VectorXyz::Feature`.
template <class Feature>
class AreaReader final : public RowReader {
public:
    explicit AreaReader(const Table& table) : RowReader(table, "`id` MATCH in_tile(?)") {
        {
            const VDDatabaseSourceAbstract::ReadLock lock(table.source);
            // The condition calls this function, so it must be known to the database before the
            // first read.
            table.source->registerSQLFct_SearchTileInRTree("in_tile"_S);
        }
        // Features refer to these names by position. What is no string therefore still takes its
        // place, as null, or all later indices would shift.
        for (auto* name : *table.metadata->arrayForKey("feature_protobuf_classes"_S))
            classNames_.emplace_back(cast<BaseString>(name));
        for (auto* affine : *table.metadata->arrayForKey("feature_affine"_S))
            addTransforms(orEmpty(checkedCast<BaseDictionary>(affine)));
    }

    void read(const TileJob& job) const override {
        std::vector<StyleList*> styles;
        // Runs parallel to classNames_, so that a feature's class index finds both its styles and
        // its name.
        for (BaseString* name : classNames_) styles.push_back(name ? job.stylesNamed(name) : nullptr);
        if (std::ranges::none_of(styles, std::identity()) || rangeCheck_(job.tile) != kTileInRange) return;

        auto* points = make<BaseDictionary>();
        StyledLines areas;
        // Made outside the pool of a single row, since it serves every feature without attributes
        // until the read ends.
        BaseBuffer* const noAttributes = BaseBuffer::bufferWithBytes("", 0);
        const auto readFeature = [&](int64_t id, BaseBuffer* encoded) {
            const Feature* feature = parseProtobufMessage<Feature>(encoded);
            const uint32_t classIndex = feature->attribute_message_class;
            // A class that is unknown or has no style is no damage; the row is passed over before
            // its geometry is decoded.
            if (classIndex >= styles.size() || !styles[classIndex]) return;
            BaseString* className = classNames_[classIndex];
            BaseBuffer* attributes = feature->attributes ? feature->attributes.get() : noAttributes;
            Polygons* geometry = nullptr;
            job.forEachStyle(styles[classIndex], attributes, className, [&](Style* style) {
                // The choice is made for each style: one feature can give a symbol through a style
                // with a file and an area through one without. A mortonID of 0 counts as having no
                // position.
                if (hasPoints && style->file() && feature->mortonID != 0)
                    return job.loader.convertPointFeature(positionOf(feature->mortonID), style, attributes, className,
                                                          id, points);
                // Built when the first style needs it and then shared by the row's other styles,
                // as decoding is the costly part.
                if (!geometry) geometry = geometryOf(feature, id, job.tile);
                areas.addStyledLines(geometry, style);
            });
        };
        forEachRow(job, readFeature, job.tile->packedId());
        areas.storeStyledPolygons(job.loader, job.tile, resultKey_, job.results);
        appendPointResults(job.results, resultKey_, points);
    }

private:
    static constexpr bool hasPoints = std::is_same_v<Feature, VectorTile::Feature>;
    static constexpr uint32_t faceCount = 6;

    // Prepares one transform for each cube face, alike but for the face, so that geometryOf can
    // pick one by two indices without making objects for every feature.
    void addTransforms(BaseDictionary* affine) {
        auto& onFaces = transforms_.emplace_back();
        for (uint32_t face = 0; face < faceCount; ++face) {
            auto* transform = make<VectorTile::Tile>();
            transform->face = static_cast<int32_t>(face);
            transform->x_offset = affine->doubleForKey("x_offset"_S);
            transform->y_offset = affine->doubleForKey("y_offset"_S);
            transform->x_scale = affine->doubleForKey("x_scale"_S);
            transform->y_scale = affine->doubleForKey("y_scale"_S);
            onFaces[face] = transform;
        }
    }

    // A polyline takes precedence over a radius. Both indices are checked before they reach
    // transforms_.
    Polygons* geometryOf(const VectorTile::Feature* feature, int64_t id, const TileCubic* tile) const {
        Polygons* polygons = nullptr;
        if (feature->polyline) {
            if (feature->affine_trans_id >= transforms_.size() || feature->face >= faceCount)
                throwException("Feature names a transform that its table lacks"_S);
            polygons =
                feature->polyline->toCartesianMultiPolygons(transforms_[feature->affine_trans_id][feature->face], true);
        } else if (feature->radius > 0) {
            polygons = circleForTile(positionOf(feature->mortonID), feature->radius, tile);
        } else {
            // Empty rather than null: markedAsArea walks through it, and read would take null as
            // not built yet and try again for each style.
            polygons = make<Polygons>();
        }
        return markedAsArea(polygons, id, valuesOf(feature->other_lod_ids));
    }

    // These polylines need no transform and there are no circles, so the tile plays no part.
    Polygons* geometryOf(const VectorXyz::Feature* feature, int64_t id, const TileCubic*) const {
        return markedAsArea(feature->polyline ? feature->polyline->toMultiPolygons(true) : make<Polygons>(), id, {});
    }

    std::vector<Retained<BaseString>> classNames_;  ///< null for what is no name
    std::vector<std::array<Retained<VectorTile::Tile>, faceCount>> transforms_;
};

}  // namespace

std::unique_ptr<TableReader> TableReader::ofMortonPoints(const Table& table) {
    return std::make_unique<MortonReader>(table);
}

// For these tables the feature class names the message that encodes the rows; the classes that
// styles go by come from `feature_protobuf_classes`. Any other value is read as
// VectorXyz::Feature.
std::unique_ptr<TableReader> TableReader::ofAreas(const Table& table) {
    if (table.metadata->stringForKey(metadataKey::featureClass, ""_S)->view() == "VectorTile.Feature")
        return std::make_unique<AreaReader<VectorTile::Feature>>(table);
    return std::make_unique<AreaReader<VectorXyz::Feature>>(table);
}

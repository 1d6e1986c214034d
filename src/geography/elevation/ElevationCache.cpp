/*
 * Keeps sampled terrain profiles as rows of an SQL table, with the sample lists as raw blobs. A
 * row is found by two texts together: the leg's identifier and the configuration id of the
 * terrain, marked with the sampling version. Loading asks for both, whereas storing first removes
 * the leg's rows whatever their configuration. The database is opened once, on construction, and
 * may be null: loading then finds nothing and storing reports false.
 */
#include "geography/elevation/ElevationCache.h"

#include <algorithm>

#include "core/io/StoragePaths.h"
#include "core/text/Format.h"
#include "core/text/InlineTextBuffer.h"
#include "core/text/paths.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"

namespace {

// Written with a new schema and compared on opening. Raise it with a change to the tables, or
// files with the old columns would still pass the check.
constexpr int databaseVersion = 1;
/// Raised when the same terrain gives other profiles than before: those are then made anew.
constexpr int samplingVersion = 2;
// The count is checked before a row is added: at 2048 rows the 128 oldest go, which leaves 1920,
// and the new row makes 1921. The next 127 additions then need no eviction.
constexpr int mostProfiles = 2047, evictedAtOnce = 128;

bool createCacheSchema(SQLWrapper* database) {
    return database->executeQuery(R"(
        BEGIN;
        CREATE TABLE "bake" ("creation_time" REAL_s, "version" INTEGER);
        CREATE TABLE IF NOT EXISTS "vectors" (
            "id" INTEGER PRIMARY KEY, "conf_id" TEXT, "vector_id" TEXT,
            "slon" REAL_deg, "slat" REAL_deg, "elon" REAL_deg, "elat" REAL_deg, "width" REAL_m,
            "samples_count" INTEGER, "extends" INTEGER, "elevations" BLOB, "maxElevation" REAL_m,
            "corridor" BLOB, "maxCorridor" REAL_m, "hasInvalid" INTEGER, "fullyLoaded" INTEGER, "timestamp" REAL_s);
        CREATE INDEX "configuration_idy" ON "vectors" ("conf_id");
        CREATE INDEX "vectors_idx" ON "vectors" ("vector_id");
        CREATE INDEX "loaded_idx" ON "vectors" ("fullyLoaded");
        CREATE INDEX "timestamps_idx" ON "vectors" ("timestamp");
        COMMIT;)"_S) &&
           database->executeQuery("INSERT INTO `bake` VALUES(?,?)"_S, BaseDate::currentTime(), databaseVersion);
}

// With sampling version 2 the configuration id abc becomes 2:abc, so load no longer finds a row
// written as 1:abc.
BaseString* sourceOf(BaseString* configurationId) { return formatted("%d:%S", samplingVersion, configurationId); }

bool hasRightVersion(SQLWrapper* database) {
    int version = 0;
    return database->executeQuery("SELECT version FROM bake"_S, &version) && version == databaseVersion;
}

BaseBuffer* bufferOf(const std::vector<double>& values) {
    return BaseBuffer::bufferWithBytes(values.data(), values.size() * sizeof(double));
}

/// False for a buffer that doesn't hold that many values.
bool readValues(BaseBuffer* buffer, uint32_t count, std::vector<double>& values) {
    // 1024 samples need exactly 8192 bytes. Without this check the copy could read past the end of
    // a shorter blob.
    if (!buffer || buffer->length() != count * sizeof(double)) return false;
    values.resize(count);
    std::copy_n(buffer->bytes(), buffer->length(), reinterpret_cast<uint8_t*>(values.data()));
    return true;
}

SQLWrapper* openDatabase() {
    BaseString* folder = StoragePaths::cacheDirectory();
    if (folder->isEmpty()) return nullptr;
    InlineTextBuffer path;
    path.appendString(folder);
    paths::appendComponent(path, "elevation_sampler.db");
    return SQLWrapper::open(path.toString(), SQLMode::Replaceable, createCacheSchema, hasRightVersion);
}

}  // namespace

ElevationCache::ElevationCache() : database(openDatabase()) {}

bool ElevationCache::tryReading(const std::function<void()>& work) const {
    if (database) return database->tryReading(work);
    work();
    return true;
}

std::optional<SampledLeg> ElevationCache::load(BaseString* legIdentifier, BaseString* configurationId) {
    if (!database) return {};
    SampledLeg found;
    auto& [leg, profile] = found;
    uint32_t count = 0;
    BaseBuffer *elevations = nullptr, *corridor = nullptr;
    // The first two arguments fill the question marks, and the pointers after them take the
    // columns in the order of the SELECT, so both lists must change together.
    const bool isFound = database->executeQuery(
        "SELECT slon,slat,elon,elat,width,samples_count,extends,elevations,maxElevation,corridor,maxCorridor,"
        "hasInvalid FROM vectors WHERE conf_id=? AND vector_id=?"_S,
        sourceOf(configurationId), legIdentifier, &leg.start.longitude, &leg.start.latitude, &leg.end.longitude,
        &leg.end.latitude, &leg.width, &count, &leg.extends, &elevations, &profile.maxElevation, &corridor,
        &profile.maxCorridor, &profile.hasInvalid);
    if (!isFound || !readValues(elevations, count, profile.elevations) ||
        !readValues(corridor, count, profile.corridor))
        return {};
    return found;
}

bool ElevationCache::store(const SampledLeg& sampled, BaseString* configurationId) {
    if (!database) return false;
    const auto& [leg, profile] = sampled;
    BaseString* identifier = leg.identifier();
    int stored = 0;
    if (database->executeQuery("SELECT count(*) from vectors"_S, &stored) && stored > mostProfiles)
        database->executeQuery("DELETE FROM vectors WHERE id IN (SELECT id FROM vectors ORDER BY timestamp LIMIT ?)"_S,
                               evictedAtOnce);
    // The table doesn't force vector_id to be unique: without this, load could still find the
    // earlier row.
    database->executeQuery("DELETE FROM vectors WHERE vector_id=?"_S, identifier);
    // The timestamp is the time of writing, which load doesn't renew, so eviction goes by age and
    // not by last use.
    return database->executeQuery(
        "INSERT INTO vectors (conf_id,vector_id,slon,slat,elon,elat,width,samples_count,extends,elevations,"
        "maxElevation,corridor,maxCorridor,hasInvalid,fullyLoaded,timestamp) "
        "VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?);"_S,
        sourceOf(configurationId), identifier, leg.start.longitude, leg.start.latitude, leg.end.longitude,
        leg.end.latitude, leg.width, profile.elevations.size(), leg.extends, bufferOf(profile.elevations),
        profile.maxElevation, bufferOf(profile.corridor), profile.maxCorridor, profile.hasInvalid, true,
        BaseDate::currentTime());
}

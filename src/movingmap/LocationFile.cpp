/*
 * Keeps the newest position in memory until `flush` writes it as JSON, at once or on another
 * thread. One mutex guards the waiting position, the other the file.
 */
#include "movingmap/LocationFile.h"

#include "core/formats/JSONParser.h"
#include "core/io/dataFolders.h"
#include "core/logging/log.h"
#include "core/objects/Description.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"

BaseString* LocationFile::path() const { return documentsFolderPath()->stringByAppendingPathComponent(name_); }

BaseGeoPoint LocationFile::read() {
    flush();
    BaseObject* content = JSONParser::parseForeignJSON(BaseFile::contentsAtPath(path()));
    return BaseGeoPoint::fromDictionaryKeys(castToBaseDictionary(content), "lon"_S, "lat"_S);
}

void LocationFile::write(const BaseGeoPoint& point) {
    exchangeUnwritten(point);
    flush();
}

void LocationFile::note(const BaseGeoPoint& point) {
    constexpr double secondsBetweenWrites = 5;
    exchangeUnwritten(point);
    const double now = BaseDate::currentTime();
    // The difference is taken without its sign, so a clock set back by an hour doesn't stop
    // writing for that hour. A skipped position waits for the next flush.
    if (std::abs(now - lastWriteTime_) < secondsBetweenWrites) return;
    lastWriteTime_ = now;
    runAsync([file = Retained(this)] { file->flush(); });
}

void LocationFile::flush() {
    const std::lock_guard lock(writing_);
    // Taken under the writing lock, so an older position can't overwrite a newer one. The invalid
    // point left behind means that nothing waits.
    const BaseGeoPoint point = exchangeUnwritten({});
    if (!point.isValid()) return;
    if (!BaseFile::writeStringToFile(path(), toString(point.toDictionary("lon"_S, "lat"_S), describe::JSON)))
        logWarning("Can't write %S", path());
}

BaseGeoPoint LocationFile::exchangeUnwritten(const BaseGeoPoint& point) {
    const std::lock_guard lock(unwrittenMutex_);
    return std::exchange(unwritten_, point);
}

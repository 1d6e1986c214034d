/*
 * Turns rows of the advisory database into styled shapes, tile by tile. `loadTile` queries the
 * tile's area, and `addActivity` encodes each row as a message that the style rules are matched
 * against; a matching style can add the tile's part of the circle, the sign, or both. Changes to
 * the rows, the radius setting or the display altitude post an update. The sign carries the row's
 * id, by which `payloadForFeature` finds the row again.
 */
#include "vectordata/loader/AdvisoriesLoader.h"

#include "aeronautics/briefing/PrivateNotamsCache.h"
#include "aeronautics/briefing/PrivateNotamsDatabase.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/BaseTimer.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/styledShapes.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectordataengine/messages/Aero.h"
#include "vectorengine/data/VectorEnginePointData.h"

namespace {

BaseString* const activityClass = "Aero.AdvisoryActivity"_S;
constexpr double circleTolerance = 2;  // metres: less than a pixel, however near the camera comes

/// Asks the cube itself: the longitudes and latitudes of neighbouring tiles overlap.
bool holdsPoint(TileCubic* tile, const VEVector3d& point) {
    // Builds the tile of the same level around the point and compares, so that a point near an
    // edge belongs to one tile only. A point that is not finite belongs to none.
    return isFinite(point) && tile->isEqual(make<TileCubic>(point.toCubic(anyFace), tile->lod));
}

}  // namespace

AdvisoriesLoader::AdvisoriesLoader() : Object(kAdvisory), database_(PrivateNotamsDatabase::shared()) {
    ensureAeroMessagesRegistered();
    NotificationCenter::subscribe(this, notification::advisoriesChanged,
                                  [this](NotificationMessage&) { postLoaderUpdated(); });
    NotificationCenter::subscribe(this, notification::displayAltitudeChanged,
                                  &AdvisoriesLoader::displayAltitudeChanged);
    ConfigurationManager::sharedInstance()->addObserver(this, database_->radiusSetting(),
                                                        [this](ConfigurationMessage&) { postLoaderUpdated(); });
    registerPayloadGetter(this);
}

// Defined here, where `PrivateNotamsDatabase` is a complete type; the header only declares it, and
// `database_` has to be released.
AdvisoriesLoader::~AdvisoriesLoader() = default;

bool AdvisoriesLoader::activate() {
    // The numbers tell the two timers of this loader apart. The first also fires at once, so that
    // activation does not wait for a fresh list.
    constexpr uint8_t fetching = 0, ageing = 1;
    BaseTimer::startTimer(
        30, this, [this] { database_->refreshIfDue(); }, fetching, BaseTimer::AlsoNow);
    // Activities begin and end also while the service can't be reached.
    BaseTimer::startTimer(
        300, this, [this] { postLoaderUpdated(); }, ageing);
    return true;
}

// Stops the timers only. The subscriptions from the constructor stay, so changes still post
// updates.
void AdvisoriesLoader::deactivate() { BaseTimer::cancelAllTimers(this); }

void AdvisoriesLoader::displayAltitudeChanged(NotificationMessage& message) {
    const double altitude = message.data->doubleForKey("displayAltitude"_S);
    // The new altitude is stored before the update is posted, so that reloaded tiles see it.
    // Hearing the same altitude again reloads nothing.
    if (displayAltitude_.exchange(altitude) != altitude) postLoaderUpdated();
}

BaseDictionary* AdvisoriesLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    // Tiles coarser than level 5 give null, while a finer one without activities gives an empty
    // dictionary.
    if (tile->lod < minimumLod) return nullptr;

    auto* results = make<BaseDictionary>();
    // Read once, so that both ends of the time window are measured from the same moment.
    const double now = BaseDate::currentTime();
    BaseArray* rows =
        database_->activitiesWithTopsInArea(tile->geoBounds(), now + PrivateNotamsDatabase::lookAhead, now);
    for (auto* row : ItemsOf<BaseDictionary>(rows)) addActivity(row, tile, results);
    return results;
}

// The message's types lie one above the database's activities: activity 0 becomes type 1. With the
// display at 1200 m, a top of 900 m makes the activity inactive, while one of exactly 1200 m
// leaves it active. A missing top counts as infinite, and so stays active.
BaseBuffer* AdvisoriesLoader::featureOf(BaseDictionary* row) const {
    auto* activity = make<Aero::AdvisoryActivity>();
    activity->type = static_cast<Aero::AdvisoryType>(PrivateNotamsDatabase::activityOf(row) + 1);
    // An altitude that is not known is above nothing.
    activity->active = !(row->doubleForKey("maximum_altitude_amsl_with_margin"_S, INFINITY) < displayAltitude_);
    return serializeProtobufMessage(activity);
}

void AdvisoriesLoader::addActivity(BaseDictionary* row, TileCubic* tile, BaseDictionary* results) {
    // Frees the temporaries of each row before the next one; what was added to `results` is kept
    // by it.
    BaseAutoreleaseInstance pool;
    const VEVector3d centre = BaseGeoPoint::fromDictionary(row).toCartesian();
    // Made once for all styles of the row. Null when the radius is switched off, which leaves just
    // the sign.
    BaseArray* circle = database_->isRadiusEnabled()
                            ? GeoCalculus::circleAround(centre, PrivateNotamsDatabase::radiusOf(row), circleTolerance)
                            : nullptr;
    BaseBuffer* feature = featureOf(row);

    StyleList* styles = style->stylesForClass(activityClass);
    style->forEachStyleOfObject(tile->lod, styles, feature, activityClass, [&](Style* found) {
        if (circle && found->borders())
            appendResults(results, "ch.orbelk.advisories.circles"_S,
                          convertGeometryFeatures(circle, found->borders(), tile));
        // A circle may cross several tiles and each draws its part, but the sign must appear once,
        // in the tile that holds the centre.
        if (holdsPoint(tile, centre))
            results->arrayForKeyCreating("ch.orbelk.advisories.points"_S)
                ->addObject(make<VectorEnginePointData>(orderOf(found), toFloat(centre), VEVector2{0, 0},
                                                        found->textureKey(), found->width(), 0.0, found->isOriented(),
                                                        layerOf(found), type, row->longLongForKey("id"_S)));
    });
}

BaseDictionary* AdvisoriesLoader::payloadForFeature(uint8_t loaderType, uint64_t rowId) {
    // The id means something only together with the loader type, so a feature of another loader
    // gets null. So does an id for which the database has no row.
    if (loaderType != static_cast<uint8_t>(type)) return nullptr;
    BaseDictionary* row = database_->getNotamById(static_cast<int64_t>(rowId));
    if (row) row->setObjectForKey("advisory_activities"_S, payloadKey::type);
    return row;
}

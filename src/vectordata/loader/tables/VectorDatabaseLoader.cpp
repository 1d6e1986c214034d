/*
 * Keeps a set of table readers in step with the source's metadata and lets each of them add its
 * features to a tile. Opening the source or an announcement leads through `updateMetadata` to
 * `takeMetadata`, which builds a new set and then publishes it in `readers_`. `loadTile` takes
 * that set once and runs its readers one after the other into one dictionary. Changes of the
 * filter, the textures or the height unit only post that the loader was updated.
 */
#include "vectordata/loader/tables/VectorDatabaseLoader.h"

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseFormatters.h"
#include "vectordata/filters/SelectedFields.h"
#include "vectordata/filters/VDAirspacesFilter.h"
#include "vectordata/filters/VDNotamFilter.h"
#include "vectordata/filters/VDWaypointFilter.h"
#include "vectordata/loader/tables/TableReader.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/messages/VMap0.h"
#include "vectordataengine/messages/VectorXyz.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// The readers of all tables, and the one filter that they share. Never changes once the loader has published it.
class TileReaders final : public Object<"TileReaders"> {
public:
    /// A filter of the right kind is taken over from the previous readers: it knows the aircraft's altitude.
    TileReaders(VDFeatureFilter* previousFilter, VectorLoaderAbstract::Type type)
        : filter(previousFilter), type_(type) {}

    // A table whose structure is missing or unknown gets no reader and is passed over without a
    // message.
    void addTable(const TableReader::Table& table) {
        const std::string_view structure = table.metadata->stringForKey(metadataKey::structure, ""_S)->view();
        if (structure == "cubic_tile") {
            tables.push_back(TableReader::ofCubicTiles(table));
        } else if (structure == "morton") {
            tables.push_back(TableReader::ofMortonPoints(table));
            // Made only where there is no filter yet, whereas `useFilter` also replaces one of
            // another kind.
            if (!filter && objectsAreEqual(table.metadata->objectForKey(metadataKey::featureClass), "Aero.Waypoint"_S))
                filter = make<VDWaypointFilter>(type_ == VEDataKind::kBuiltinWaypoint);
        } else if (structure == "rtree_areas") {
            tables.push_back(TableReader::ofAreas(table));
            BaseArray* classes = table.metadata->arrayForKey("feature_protobuf_classes"_S);
            // A table that lists both classes gets the filter for NOTAMs.
            if (classes->containsObject("Aero.Notam"_S))
                useFilter<VDNotamFilter>();
            else if (classes->containsObject("Aero.Airspace"_S))
                useFilter<VDAirspacesFilter>(false);
        }
    }

    std::vector<std::unique_ptr<TableReader>> tables;
    Retained<VDFeatureFilter> filter;

private:
    // Keeps the present filter if it is of the wanted kind. `takeMetadata` compares the pointers,
    // so a needless new one would make it post an update.
    template <class Filter, class... Arguments>
    void useFilter(Arguments... arguments) {
        if (!cast<Filter>(filter)) filter = make<Filter>(arguments...);
    }

    const VectorLoaderAbstract::Type type_;
};

namespace {

int32_t priorityOf(const Aero::Waypoint& waypoint) {
    constexpr int32_t greatCity = VectorDatabaseLoader::cityPriority + 1'000'000;
    // Ranks like a city of 1,000,000 inhabitants, at 101,000,000.
    if (waypoint.type == Aero::WaypointType::Helipad) return greatCity;
    constexpr uint32_t largest = 2;
    // Weight 0 gives the default less 2, weight 1 the default less 1, and 2 or more the default
    // itself. Without the limit a larger weight would wrap around in the unsigned subtraction.
    return VectorEngineElementData::defaultDeclutterPriority -
           static_cast<int32_t>(largest - std::min(waypoint.weight, largest));
}

}  // namespace

// Begins with an empty set of readers, so that `loadTile` and `filterChanged` find one even before
// there is metadata.
VectorDatabaseLoader::VectorDatabaseLoader(VDDatabaseSourceAbstract* source, Type type, bool useTextures)
    : Object(type), source(source), readers_(make<TileReaders>(nullptr, type)) {
    ensureVectorTileMessagesRegistered();
    ensureVectorXyzMessagesRegistered();
    ensureAeroMessagesRegistered();
    ensureVMap0MessagesRegistered();
    ensureGeoMessagesRegistered();
    ensureOSMMessagesRegistered();
    textureEnabled = useTextures;

    if (source) source->addListener(this);
    for (auto* name :
         {notification::waypointFilterChanged, notification::airspaceFilterChanged, notification::notamFilterChanged})
        NotificationCenter::subscribe(this, name, &VectorDatabaseLoader::filterChanged, NotifySubscriberThread);
    if (type == kGeoObjects)  // the heights of peaks are part of their labels
        ConfigurationManager::sharedInstance()->addObserver(this, setting::heightUnit,
                                                            [this](ConfigurationMessage&) { postLoaderUpdated(); });
}

// Defined here because the header only declares `TileReaders`.
VectorDatabaseLoader::~VectorDatabaseLoader() = default;

bool VectorDatabaseLoader::openSourceAndFollowMetadata(NotificationThread where) {
    if (!source || !source->open()) return false;
    // Other sources announce their metadata under the same name.
    const auto announced = [this](NotificationMessage& message) {
        if (message.sender() == source.get()) updateMetadata();
    };
    // Subscribed before the first look at the metadata, so that none is missed in between. If the
    // same metadata is seen twice, the comparison in `updateMetadata` stops it.
    NotificationCenter::subscribe(this, notification::metadataArrived, announced, where);
    updateMetadata();
    return true;
}

void VectorDatabaseLoader::updateMetadata() {
    std::lock_guard lock(updating_);
    BaseAutoreleaseInstance pool;
    BaseDictionary* metadata = source->getMetadata();
    if (!metadata || objectsAreEqual(metadata, metadata_)) return;
    // Remembered even if it proves unusable: the same damage is then not read and logged again
    // with each announcement.
    metadata_ = metadata;
    try {
        takeMetadata(metadata);
    } catch (const BaseException& damage) {
        logError("Unusable metadata in %S: %S", source->getPath(), damage.getDescription());
    }
}

void VectorDatabaseLoader::takeMetadata(BaseDictionary* metadata) {
    VDFeatureFilter* previousFilter = readers_.get()->filter;
    auto* readers = make<TileReaders>(previousFilter, type);
    // A table that throws ends the whole build before `readers_` is set, so the previous readers
    // stay in use.
    for (auto* name : *metadata->allKeysAsStrings())
        readers->addTable({name, metadata->dictionaryForKey(name), source});
    // Published before the update is posted, so that whoever reloads because of it gets the new
    // readers. Without a change of filter nothing is posted here.
    readers_.set(readers);
    if (readers->filter != previousFilter) postLoaderUpdated();
}

void VectorDatabaseLoader::filterChanged(NotificationMessage& message) {
    BaseObject* sender = message.sender();
    // Without the first test, a message that has no sender would match a loader that has no
    // filter.
    if (sender && sender == readers_.get()->filter.get()) postLoaderUpdated();
}

void VectorDatabaseLoader::deactivate() {
    if (source) source->endUse();
}

void VectorDatabaseLoader::setUseTextures(bool useTextures) {
    textureEnabled = useTextures;
    postLoaderUpdated();
}

void VectorDatabaseLoader::beginLoadingPass() {
    VectorLoaderAbstract::beginLoadingPass();
    // Copied once for each pass, so that `setUseTextures` can't mix painted and meshed tiles
    // within one.
    passUsesTextures_ = textureEnabled;
}

void VectorDatabaseLoader::pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature,
                                               BaseString* className) {
    if (className->view() != "Aero.Waypoint") return;
    // Decodes just the two fields that `priorityOf` reads. Never deleted, so that no destructor
    // runs at exit while a worker may still use it.
    static const auto& fields = *new SelectedFields<Aero::Waypoint>(Array("type"_S, "weight"_S));
    element->declutterPriority = priorityOf(*fields.decode(feature));
}

BaseDictionary* VectorDatabaseLoader::loadTile(TileAbstract* tile) {
    // Fetched once: the tables and the filter's rules then belong together, even if `takeMetadata`
    // publishes another set meanwhile.
    TileReaders* readers = readers_.get();
    const TileJob job{.loader = *this,
                      .source = source,
                      .tile = checkedCast<TileCubic>(tile),
                      .results = make<BaseDictionary>(),
                      .rules = readers->filter ? readers->filter->rules() : nullptr,
                      .styleKeySuffix = styleKeySuffix,
                      .usesTextures = passUsesTextures_,
                      .textureTint = textureTint};
    for (const auto& table : readers->tables) {
        // Frees what a reader leaves behind before the next one starts. The results were made
        // outside this pool and outlast it.
        BaseAutoreleaseInstance pool;
        table->read(job);
    }
    return job.results;
}

static const RemoteClass<VectorDatabaseLoader> remote{
    {"VDDatabaseSourceAbstract* getDatabaseSource()", &VectorDatabaseLoader::getDatabaseSource, describe::ByReference},
    {"void setUseTextures(bool useTextures)", &VectorDatabaseLoader::setUseTextures},
};

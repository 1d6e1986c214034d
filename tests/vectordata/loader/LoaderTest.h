#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <string>
#include <vector>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/ParallelFor.h"
#include "fixtures/eventually.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/messages/VectorXyz.h"
#include "vectorengine/data/VEVector.h"

/// Gives the loaders a style sheet of the test's own, and stands in for the background loader.
class LoaderTest : public testing::Test {
protected:
    LoaderTest() {
        ensureAeroMessagesRegistered();
        ensureGeoMessagesRegistered();
        ensureOSMMessagesRegistered();
        ensureVectorXyzMessagesRegistered();
        ensureVectorTileMessagesRegistered();
    }
    ~LoaderTest() override { loadSheet(originalSheet_); }

    /// The inside of a Lua table of sections by their names.
    void useStyles(const std::string& sections) {
        loadSheet(str("return {getSectionStyle = function(name) return ({" + sections + "})[name] end}"));
    }

    /// Opens it, and counts from then on how often it asks to be loaded again.
    template <class Loader>
    Loader* opened(Loader* loader) {
        BaseObject::setParentThread(loader, BaseThread::getRenderingThread());
        EXPECT_TRUE(loader->openSource());
        NotificationCenter::subscribe(listener_.get(), notification::loaderUpdated, [this, loader](auto& message) {
            updates_ += message.data->objectForKey("source"_S) == loader;
        });
        return loader;
    }
    /// Since the last call, once the loader's thread has served its messages.
    int updates() {
        BaseThread::getRenderingThread()->runQueuedFunctions();
        return updates_.exchange(0);
    }

    bool isUpdatedSoon() {
        return eventually([this] { return updates() > 0; });
    }

    static BaseDictionary* load(VectorLoaderAbstract* loader, TileCubic* tile) {
        loader->beginLoadingPass();
        return loader->loadTile(tile);
    }
    /// Whether a worker that has been told to stop gives the tile up.
    static bool givesUpWhenCancelled(VectorLoaderAbstract* loader, TileCubic* tile) {
        std::atomic<bool> isGivenUp = false;
        make<ParallelFor>(1)->run(0, 2, [&](int32_t) {
            BaseThread::getCurrentThread()->signalStop();
            try {
                loader->loadTile(tile);
            } catch (const BaseThread::ThreadCancelException&) {
                isGivenUp = true;
                throw;
            }
        });
        return isGivenUp;
    }
    static TileCubic* tileAt(const BaseGeoPoint& place, int lod) {
        return make<TileCubic>(place.toCartesian().toCubic(anyFace), lod);
    }
    /// Where a vertex lies in a tile, from 0 to 1.
    static BasePointT<double> placeIn(TileCubic* tile, const VEVector3& vertex) {
        return tile->localPointForCubicPoint(toDouble(vertex).toCubic(tile->face));
    }
    static std::vector<std::string> keysOf(BaseDictionary* results) {
        std::vector<std::string> keys;
        for (const auto [key, elements] : BaseDictionaryKeyIterator(results))
            keys.emplace_back(cast<BaseString>(key)->view());
        return keys;
    }
    /// Of an array, or of all arrays of a loader's results.
    template <class Element>
    static std::vector<Element*> elementsOf(BaseObject* results) {
        std::vector<Element*> elements;
        auto* byKey = cast<BaseDictionary>(results);
        for (auto* array : ItemsOf<BaseArray>(byKey ? byKey->allValues() : Array(results)))
            for (auto* element : ItemsOf<Element>(array)) elements.push_back(element);
        return elements;
    }

    static BaseBuffer* encoded(BaseString* className, BaseDictionary* fields) {
        return ProtobufEngine::sharedInstance()->serializeDictionary(fields, className);
    }
    static ProtobufMessage* message(BaseString* className, BaseDictionary* fields = Dict()) {
        return ProtobufEngine::sharedInstance()->parseNewObject(encoded(className, fields), className);
    }

    VectorEngineLuaStyle* const styles = VectorEngineLuaStyle::sharedInstance();

private:
    void loadSheet(BaseString* path) {
        styles->setStylePath(path);
        EXPECT_TRUE(styles->loadStyle());
    }

    const Retained<BaseString> originalSheet_ = styles->stylePath();
    const Retained<BaseObject> listener_ = makeRetained<BaseObject>();
    std::atomic<int> updates_ = 0;  ///< a source may post from its own thread
};

/*
 * Builds a diagnostic label and an outline for each tile from what the tile server's caches
 * report. While the loader is active, a timer keeps declaring its output out of date, so the tiles
 * are described anew. For each style of its section, loadTile adds the outline and, if the style
 * has a label, a text made of the cache totals and the tile's own entries. The helpers append to
 * one shared mutable string, so the order of their calls is the order of the lines on screen.
 */
#include "vectordata/loader/TileCacheInfoLoader.h"

#include <set>

#include "core/geometry/BasePolygonT.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/text/BaseMutableString.h"
#include "core/threads/BaseTimer.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectorengine/data/VectorEngineTextData.h"

namespace {

using Server = VDDatabaseServerSource;

constexpr double refreshInterval = 0.3;  // seconds

/// The sources' answers to a query, always in the same order.
std::vector<BaseDictionary*> inOrder(BaseDictionary* answers) {
    std::vector<BaseDictionary*> sorted;
    // Values that are not dictionaries are dropped here, so the callers can read fields without
    // checking the type.
    for (const auto [source, answer] : BaseDictionaryKeyIterator(orEmpty(answers)))
        if (auto* values = cast<BaseDictionary>(answer)) sorted.push_back(values);
    return sorted;
}

// An entry without a name yields an empty string rather than null, because describeTile calls
// view() on the result.
BaseString* nameOf(BaseDictionary* source) { return source->stringForKey("name"_S, ""_S); }

void describeCaches(BaseMutableString* text) {
    text->appendFormat("Total cache size: % 4kB / % 4kB\n", static_cast<double>(Server::getTotalAutoCacheSize()),
                       static_cast<double>(Server::getAutoCacheSizeLimit()));
    auto* disk = LowDiskSpaceMonitor::instance();
    text->appendFormat("Remaining disk space: % 4kB / % 4kB\n", static_cast<double>(disk->availableForImportantData()),
                       static_cast<double>(disk->availableForOpportunisticData()));
    for (BaseDictionary* source : inOrder(Server::getGenericCacheInformation())) {
        BaseString* tag = source->stringForKey("latest_tag"_S, ""_S);
        // With a latest tag "a" and a user tag "b", the brackets read "b instead of a"; without a
        // user tag they hold just "a".
        if (BaseString* chosen = source->stringForKey("user_tag"_S)) tag = formatted("%S instead of %S", chosen, tag);
        // The counts arrive as doubles; %.10g prints them as whole numbers up to ten digits, where
        // a plain %g would turn 1234567 into 1.23457e+06.
        text->appendFormat("%S [%S]: %.10g+%.10g requests % 4kB, cache % 4kB, queue %d\n", nameOf(source), tag,
                           source->doubleForKey("get_tiles_cnt"_S), source->doubleForKey("downloaded_cnt"_S),
                           source->doubleForKey("downloaded"_S), source->doubleForKey("size"_S),
                           source->intForKey("queue_size"_S));
    }
}

/// One line about what one source has of a tile.
void describeEntry(BaseMutableString* text, BaseDictionary* entry) {
    text->appendFormat("%S: ", nameOf(entry));
    // An entry with a single field or none has nothing to report beyond the name, so a dash ends
    // its line.
    if (entry->count() <= 1) return text->append("—\n");

    const double length = entry->doubleForKey("data_length"_S);
    const std::string_view digest = entry->stringForKey("data_md5"_S, ""_S)->view();
    // A code takes the place of length and digest. Otherwise eight characters of the digest are
    // shown, after skipping a leading underscore: "_0123456789" becomes "01234567". A digest that
    // is empty or shorter than that is shown as far as it goes.
    if (BaseString* code = entry->stringForKey("code"_S))
        text->appendString(code);
    else if (digest.starts_with('_'))
        text->appendFormat("% .1kB from macro %S", length, str(digest.substr(1, 8)));
    else
        text->appendFormat("% .1kB %S", length, str(digest.substr(0, 8)));

    // The first area gets a space before it and later ones a comma, so the areas a and b come out
    // as " a,b".
    const char* separator = " ";
    for (auto* area : entry->itemsForKey<BaseString>("retainedIn"_S))
        text->appendFormat("%s%S", std::exchange(separator, ","), area);
    text->append(entry->arrayForKey("retainedIn"_S)->count() > 0 ? " \n" : " — \n");
}

/// The tile, and its ancestors for as long as a source says that there is no such tile: those are what it draws.
void describeTile(BaseMutableString* text, TileCubic* tile) {
    // Names of the sources that have given an answer other than "non-existent". They are skipped
    // at the ancestors and cannot prolong the climb. If A lacks the tile and B has it, the
    // parent's lines cover A but no longer B.
    std::set<std::string> settled;
    for (bool isWanted = true; tile && isWanted; tile = tile->parent()) {
        // One unsettled source that answers "non-existent" is enough to go on to the parent;
        // otherwise the loop ends here, and at the latest when there is no parent.
        isWanted = false;
        text->appendFormat("%S (%u)\n", tile->key(), tile->packedId());
        for (BaseDictionary* entry : inOrder(Server::getCacheInformationAboutTile(tile))) {
            const std::string name(nameOf(entry)->view());
            if (settled.contains(name)) continue;
            describeEntry(text, entry);
            if (objectsAreEqual(entry->objectForKey("code"_S), "non-existent"_S))
                isWanted = true;
            else
                settled.insert(name);
        }
    }
}

BaseString* labelText(TileCubic* tile) {
    auto* text = make<BaseMutableString>();
    describeCaches(text);
    text->append("\n");
    describeTile(text, tile);
    return str(text->view());
}

BaseArray* outlineOf(TileCubic* tile) {
    auto* outline = make<BasePolygonT<VEVector3d>>();
    // The corners are in the tile's local coordinates, from 0 to 1. The first is repeated at the
    // end because the outline is drawn as a line, which would otherwise lack its fourth side.
    for (const auto& corner : {BasePointT<double>{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}})
        outline->appendPoint(tile->cartesianPointForLocalPoint(corner));
    return Array(outline);
}

}  // namespace

bool TileCacheInfoLoader::activate() {
    // The timer is registered under this loader, the same key by which deactivate cancels it.
    BaseTimer::startTimer(refreshInterval, this, [this] { postLoaderUpdated(); });
    return true;
}

void TileCacheInfoLoader::deactivate() { BaseTimer::cancelAllTimers(this); }

BaseDictionary* TileCacheInfoLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    auto* results = make<BaseDictionary>();
    // Created up front, so the results have this array even when no style applies; the array of
    // labels appears with the first label.
    BaseArray* lines = results->arrayForKeyCreating("cubicLineGrid"_S);

    for (Style* overlay : stylesAtLevel("TileCacheInfoLoader"_S, tile->lod)) {
        lines->addObjectsFromArray(convertGeometryFeatures(outlineOf(tile), overlay, tile));
        Style* label = overlay->label();
        if (!label) continue;
        // A style may leave the width as NaN, and converting that to an integer is undefined
        // behaviour, so it becomes 0.
        const int32_t outlineWidth = std::isnan(label->width()) ? 0 : static_cast<int32_t>(label->width());
        auto* element = make<VectorEngineTextData>(
            orderOf(label), labelText(tile), label->font(), static_cast<int32_t>(label->size()), outlineWidth,
            label->color(), label->outline(), toFloat(tile->cartesianPointForLocalPoint({0.5, 0.5})), label->align(),
            label->offset(), layerOf(label), kNone, noIdentifier);
        element->declutterPriority = std::numeric_limits<int32_t>::max();
        results->arrayForKeyCreating("cubicLineGridLabel"_S)->addObject(element);
    }
    return results;
}

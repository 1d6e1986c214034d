/*
 * Builds one texture and one surface for a tile out of the user's map packages, and renews its
 * list of packages when files, settings or choices change. refresh() opens the files into a new
 * Shelf, has arrange() order and enable them, and only then puts it into `shelf_`. loadTile()
 * takes that shelf once and lets composeImage() collect pictures from the top until one has no
 * gaps, then join them from the bottom. A shelf in `shelf_` is only read, so a tile can be
 * composed while the next shelf is being prepared.
 */
#include "vectordata/loader/raster/AllHPKFilesLoader.h"

#include <algorithm>
#include <set>
#include <span>

#include "addon/packages/BaseInstalledAddon.h"
#include "addon/services/OrbelkServicesController.h"
#include "core/images/BaseImage.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectordata/contentSettings.h"
#include "vectordata/loader/raster/HPKFile.h"
#include "vectordata/loader/raster/styledPicture.h"
#include "vectordata/sources/HPKLowLodDatabase.h"
#include "vectordata/sources/MapChoices.h"
#include "vectordata/sources/mapPackages.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace {

using Picture = AllHPKFilesLoader::HPKFile::Picture;

// The limit is the picture's own: at a `coveringAlpha` of 1 only a fully transparent pixel is a
// gap, at 128 one of alpha 127 is too.
bool hasGaps(const Picture& picture) {
    for (uint32_t y = 0; y < picture.image->height(); ++y) {
        const std::span pixels(picture.image->pixelRow(y), picture.image->width());
        if (std::ranges::any_of(pixels, [&](const ImagePixel& pixel) { return pixel.alpha < picture.coveringAlpha; }))
            return true;
    }
    return false;
}

/// With the lower picture in the gaps, as fine as the finer of the two. The upper one may be changed.
BaseImage* withGapsFilled(const Picture& upper, BaseImage* lower) {
    const uint32_t width = std::max(upper.image->width(), lower->width());
    const uint32_t height = std::max(upper.image->height(), lower->height());
    // One size for both makes x and y the same place in each: 256 x 256 over 512 x 512 gives 512 x
    // 512. If either can't be scaled, the upper picture is used with its gaps.
    BaseImage *result = upper.image->scaledImage(width, height), *filling = lower->scaledImage(width, height);
    if (!result || !filling) return upper.image;
    for (uint32_t y = 0; y < height; ++y) {
        ImagePixel* pixels = result->pixelRow(y);
        for (uint32_t x = 0; x < width; ++x)
            if (pixels[x].alpha < upper.coveringAlpha) pixels[x] = filling->pixelRow(y)[x];
    }
    return result;
}

// Starts with the lowest picture and lays each higher one over the result, so a gap can show
// through several. Null for an empty list.
BaseImage* joined(const std::vector<Picture>& fromTop) {
    BaseImage* composite = nullptr;
    for (auto picture = fromTop.rbegin(); picture != fromTop.rend(); ++picture)
        composite = composite ? withGapsFilled(*picture, composite) : picture->image;
    return composite;
}

}  // namespace

/// The packages in the user's order, as one refresh found them. Replaced as a whole, so a worker sees one state of it.
class AllHPKFilesLoader::Shelf final : public BaseObject {
public:
    /// Opens the files of the maps folder. Those that the previous shelf had keep their place and stay as enabled.
    explicit Shelf(const Shelf* previous) : generation(previous ? previous->generation + 1 : 1) {
        // New files count down from -1, while arrange() numbers the user's order from 0 up, so new
        // ones sort before it. Of two new files, the later in filesByAge() gets -2 and stands on
        // top.
        int32_t lastNewPlace = 0;
        for (BaseString* path : mapPackages::filesByAge()) {
            HPKFile* file = isTakenOff(path) ? nullptr : open(path);
            if (!file) continue;
            // Points into the previous shelf, so erasing from `packages_` below leaves it valid.
            const Package* known = previous ? previous->packageAt(path) : nullptr;
            const auto isOlderEdition = [=](const Package& other) { return other.file->name->isEqual(file->name); };
            if (std::erase_if(packages_, isOlderEdition) > 0)
                logWarning("Several files hold the map %S: the latest is shown, %S", file->name.get(), path);
            packages_.push_back({file, known ? known->place : --lastNewPlace, !known || known->isEnabled});
        }
        // Editions side by side share an id, and by that the pictures for views from far away: those of the latest.
        std::set<std::string_view> composed;
        // Goes backwards, so that the last file with an id is the one to insert it; earlier ones
        // find it taken and compose nothing.
        for (auto package = packages_.rbegin(); package != packages_.rend(); ++package)
            if (composed.insert(package->file->packageId->view()).second) package->file->composeCoarseLevels();
    }

    /// Sorts and enables the packages. Returns the choices that tell how they stand now.
    MapChoices arrange(const MapChoices& choices) {
        // Only entries that match a package use up a place: of A, a missing one and B, A gets 0
        // and B gets 1. A package in the order is disabled here and needs the second list to be
        // enabled again; one outside it keeps its place.
        int32_t place = 0;
        for (const std::string& entry : choices.order)
            if (Package* package = packageFor(entry)) *package = {package->file, place++, false};
        // Goes up only for entries that match a package, so missing ones take nothing from
        // `mostEnabled`.
        std::ptrdiff_t enabledCount = 0;
        for (const std::string& entry : choices.enabled)
            if (Package* package = packageFor(entry); package && enabledCount++ < MapChoices::mostEnabled)
                package->isEnabled = true;
        std::stable_sort(packages_.begin(), packages_.end(),
                         [](const Package& a, const Package& b) { return a.place < b.place; });
        // Must follow the sort, as the new choices are written in the order of `packages_`.
        return revised(choices);
    }

    /// Null where no package has anything to show.
    BaseImage* composeImage(TileOrbelk* tile) const {
        std::vector<Picture> pictures;  // from the top
        std::vector<std::pair<const HPKFile*, Picture>> unfinished;
        for (const HPKFile* file : filesInTurnFor(tile)) {
            const Picture picture = file->pictureOf(tile);
            if (!picture.image) continue;
            if (!picture.isStandIn) pictures.push_back(picture);
            if (!picture.isStandIn && !hasGaps(picture)) return joined(pictures);
            unfinished.emplace_back(file, picture);
        }
        // What is coarser lies below all of these, wherever it comes from.
        for (auto& [file, picture] : unfinished) {
            if (picture.isStandIn) pictures.push_back(picture);
            // Steps down the package's levels until a picture has no gaps or none is left. A null
            // image afterwards means that gaps remain, so the next package gets its turn;
            // otherwise the search is over.
            while (picture.image && hasGaps(picture)) {
                picture = file->pictureBelow(picture, tile);
                if (picture.image) pictures.push_back(picture);
            }
            if (picture.image) break;
        }
        return joined(pictures);
    }

    const uint32_t generation;  ///< in every texture id, so that no texture of an earlier shelf stays on the screen

private:
    struct Package {
        Retained<HPKFile> file;
        int32_t place = 0;
        bool isEnabled = true;
    };

    static bool isTakenOff(BaseString* path) {
        const auto lock = MapChoices::lock();
        return MapChoices::filesTakenOff().contains(path->view());
    }

    HPKFile* open(BaseString* path) {
        if (!mapPackages::isPackage(path)) return nullptr;
        HPKFile* file = HPKFile::open(path);
        if (!file) logWarning("%S is no map package that can be shown", path);
        // Stays set once a package fails to open. An entry without a match may then belong to that
        // package, and revised() keeps it, so that a failed read doesn't lose the user's choice.
        hasUnreadPackage_ |= !file;
        return file;
    }

    const Package* packageAt(BaseString* path) const {
        for (const Package& package : packages_)
            if (package.file->path->isEqual(path)) return &package;
        return nullptr;
    }

    // The pointer holds only until `packages_` is sorted or changed, so arrange() is done with the
    // entries before it sorts.
    Package* packageFor(std::string_view entry) {
        for (Package& package : packages_)
            if (MapChoices::refersTo(entry, package.file->name, package.file->path)) return &package;
        return nullptr;
    }

    /// Entries that name no package are dropped, unless there is one that can't be read.
    MapChoices revised(const MapChoices& before) {
        MapChoices after;
        for (const Package& package : packages_) after.append(package.file->name->view(), package.isEnabled);
        if (hasUnreadPackage_)
            after.keepUnknown(before, [this](const std::string& entry) { return packageFor(entry) != nullptr; });
        return after;
    }

    /// First the packages that are detailed enough for the tile, in the user's order; then the others, by their detail.
    std::vector<const HPKFile*> filesInTurnFor(TileOrbelk* tile) const {
        constexpr int32_t finerThanAnyPackage = -1000;
        const int64_t wantedLevel = prioritizesDetail_ ? tile->level : finerThanAnyPackage;
        // Levels grow as detail falls. For a `wantedLevel` of 3, packages with the finest levels
        // 5, 2 and 3 lack 2, 0 and 0, which puts them in the order 2, 3, 5. The stable sort leaves
        // equal ones as the user has them.
        const auto lack = [=](const HPKFile* file) { return std::max<int64_t>(file->finestLevel() - wantedLevel, 0); };
        std::vector<const HPKFile*> files;
        for (const Package& package : packages_)
            if (package.isEnabled) files.push_back(package.file.get());
        std::stable_sort(files.begin(), files.end(), [=](auto* a, auto* b) { return lack(a) < lack(b); });
        return files;
    }

    const bool prioritizesDetail_ = ConfigurationManager::sharedInstance()->getBoolValue(setting::detailedMapsFirst);
    std::vector<Package> packages_;
    bool hasUnreadPackage_ = false;
};

AllHPKFilesLoader::AllHPKFilesLoader() : Object(kHPK) {}

AllHPKFilesLoader::~AllHPKFilesLoader() = default;

bool AllHPKFilesLoader::openSource() {
    NotificationCenter::subscribeLambdaToNames(
        this, {notification::mapInstalled, notification::mapReloadRequested, notification::loggedOut},
        [this](NotificationMessage&) { refresh(); }, NotifySubscriberThread);
    const auto resourcesRemoved = [this](NotificationMessage& message) {
        logDebug("Removed resources: %@", message.data->objectForKey("resource-files"_S));
        refresh();
    };
    NotificationCenter::subscribe(this, notification::packageFilesGone, resourcesRemoved, NotifySubscriberThread);

    auto* settings = ConfigurationManager::sharedInstance();
    // refresh() stores choices itself; the comparison keeps it from answering its own change with
    // another refresh.
    const auto choicesChanged = [this](ConfigurationMessage&) {
        if (MapChoices::stored() != choices_) refresh();
    };
    for (BaseString* key : {MapChoices::orderKey, MapChoices::enabledKey})
        settings->addObserver(this, key, choicesChanged, NotifySubscriberThread);
    settings->addObserver(
        this, setting::detailedMapsFirst, [this](ConfigurationMessage&) { refresh(); }, NotifySubscriberThread);

    // The first read follows the subscriptions, so that a change during it is still noticed.
    refresh();
    return true;
}

void AllHPKFilesLoader::refresh() {
    const BaseAutoreleaseInstance pool;
    auto* shelf = make<Shelf>(shelf_.get());
    {
        // One lock spans reading, arranging and storing, so that a change made under the same lock
        // can't fall in between and be overwritten. `choices_` is set before the store because the
        // observers compare with it.
        const auto lock = MapChoices::lock();
        choices_ = shelf->arrange(MapChoices::stored());
        choices_.store();
    }
    // Set only when arranged, since workers read it without the lock above. The update is posted
    // last, so that tiles loaded in answer to it meet the new shelf.
    shelf_.set(shelf);
    postLoaderUpdated();
}

BaseDictionary* AllHPKFilesLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileOrbelk>(anyTile);
    const Shelf* shelf = shelf_.get();
    // Read before composing: if the count goes up meanwhile, this texture still carries the old
    // one, and the next load gets a different id.
    const uint32_t replacementCount = HPKLowLodDatabase::sharedInstance()->replacementCount();
    const auto zoom = static_cast<uint8_t>(tile->packedId() & 31);
    const std::vector<Style*> styles = stylesAtLevel("HPK"_S, zoom);
    // Without a style there is no picture either, so `styles.back()` is reached only when the list
    // has an entry.
    BaseImage* picture = shelf && !styles.empty() ? shelf->composeImage(tile) : nullptr;
    if (!picture) return Dict();

    Style* chartStyle = styles.back();
    tintInStyle(picture, chartStyle);
    const auto textureId =
        static_cast<int64_t>(tile->packedId() ^ chartStyle->hash() ^ (shelf->generation + replacementCount));
    auto* texture = textureInStyle(picture, chartStyle, textureId);
    if (!texture) return Dict();
    auto* surface = VectorEngineUtilities::createLatLonTileSurfaceData(
        tile, orderOf(chartStyle), nullptr, layerOf(chartStyle), textureId,
        chartStyle->dictionary()->doubleForKey("altitude"_S));
    return Dict("textures"_S, Array(texture), "surfaces"_S, Array(surface));
}

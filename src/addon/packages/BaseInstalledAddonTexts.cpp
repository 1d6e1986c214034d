// The texts and images that show a package's state.

#include "addon/packages/BaseInstalledAddon.h"
#include "core/text/BaseLocalizationManager.h"

using Addon = BaseInstalledAddon;

namespace {

constexpr BaseString* downloadingImage = "downloading@3x.png"_S;
constexpr BaseString* outdatedImage = "st_orange_big@3x.png"_S;
constexpr BaseString* installedImage = "st_green_big@3x.png"_S;
constexpr BaseString* absentImage = "st_gray_big@3x.png"_S;
constexpr BaseString* unknownImage = "st_red_big@3x.png"_S;

// By InstalledResourceState
constexpr BaseString* resourceImages[] = {absentImage, outdatedImage, installedImage};
constexpr BaseString* resourceTexts[] = {"Not installed"_S, "Update available"_S, "Installed"_S};

/// Services and the application itself have nothing to download.
bool needsNoFiles(BaseString* key) {
    return BaseString::containsString(key, ".briefing"_S) || BaseString::containsString(key, "com.brevik.corvane"_S);
}

BaseString* downloadingText(uint32_t count) {
    return formatted("%S %u %S", localizedText("Downloading"_S), count, localizedIndexedText("kItems"_S, count));
}

}  // namespace

BaseString* Addon::getStatusText() {
    if (const uint32_t downloads = downloadsInProgress()->count()) return downloadingText(downloads);
    if (const uint32_t updates = updateCount())
        return formatted("%u %S", updates, localizedIndexedText("kUpdatesAvailable"_S, updates));
    return hasLocalResources() ? nullptr : localizedText("Not installed"_S);
}

BaseString* Addon::getDescription() {
    BaseString* text = updateCount() > 0 ? localizedText("Update available"_S) : installedText();
    const uint32_t downloads = downloadsInProgress()->count();
    return downloads > 0 ? formatted("%s - %s", text, downloadingText(downloads)) : text;
}

bool Addon::hasAnyResource() {
    for (Addon* package : packages()) {
        const auto locked = package->takeTurn();
        if (package->presentCount_ > 0) return true;
    }
    return false;
}

bool Addon::lacksAnyResource() {
    for (Addon* package : packages()) {
        if (package->uninstalledCount() > 0) return true;
        const auto locked = package->takeTurn();
        const bool isDescribed = package->getCatalogBundleInformation();
        const int32_t knownCount = isDescribed ? 0 : orEmpty(package->summary_.get())->intForKey("allCnt"_S);
        if (knownCount > package->presentCount_) return true;
    }
    return false;
}

BaseString* Addon::installedText() {
    const bool isPresent = hasAnyResource();
    // Of a package that the catalogue has not described, nothing is known to be missing, and nothing to be there.
    const bool isComplete = !lacksAnyResource() && (isPresent || getCatalogBundleInformation());
    BaseString* text = localizedText(isComplete ? "Installed"_S : isPresent ? "kPartlyInstalled"_S : "Not installed"_S);
    const auto locked = takeTurn();  // not before: who waits for a part may have this package
    if (presentCount_ > 0) text = formatted("%s, %.1kB", text, totalSize_.load());
    BaseString* released = orEmpty(getCatalogBundleInformation())->stringForKey("release_date"_S);
    return released ? formatted("%s, %s %s", text, localizedText("kReleaseDate"_S), released) : text;
}

BaseString* Addon::getStateImageName() {
    if (needsNoFiles(key)) return installedImage;
    if (hasSubAddons()) {
        auto* images = make<BaseArray>();
        for (Addon* leaf : leaves())
            if (!needsNoFiles(leaf->key)) images->addObject(leaf->getStateImageName());
        for (BaseString* image : {downloadingImage, outdatedImage, installedImage, absentImage})
            if (images->containsObject(image)) return image;
        return unknownImage;
    }
    if (downloadsInProgress()->count() > 0) return downloadingImage;
    if (updateCount() > 0) return outdatedImage;
    return hasLocalResources() || key->isEqual("ch.orbelk.vector.standard"_S) ? installedImage : absentImage;
}

BaseString* Addon::getStateImageNameForResource(BaseString* resourceKey) {
    for (Addon* leaf : leaves()) {
        if (leaf->downloadsInProgress()->containsKey(resourceKey)) return downloadingImage;
        const InstalledResourceState state = leaf->getStateForResource(resourceKey);
        if (state != InstalledResourceState::NotInstalled) return resourceImages[static_cast<uint32_t>(state)];
    }
    return absentImage;
}

BaseString* Addon::getStateStringForResource(BaseString* resourceKey) {
    BaseString* image = getStateImageNameForResource(resourceKey);
    for (std::size_t state = 0; state < std::size(resourceImages); ++state)
        if (image == resourceImages[state]) return localizedText(resourceTexts[state]);
    return localizedText("Download in progress"_S);
}

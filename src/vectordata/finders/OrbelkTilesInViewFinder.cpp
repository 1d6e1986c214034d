#include "vectordata/finders/OrbelkTilesInViewFinder.h"

#include <vector>

#include "geography/tiles/TileOrbelk.h"
#include "vectordata/finders/GlobeView.h"

namespace {

constexpr double topTileDegrees = 512;

/// The largest ratio at the rectangle's corners, its centre and its point that is nearest to the camera.
double largestRatio(const GlobeView& view, const BaseGeoRect& rect) {
    const auto at = [&](double longitude, double latitude) {
        return view.apparentAreaRatio(BaseGeoPoint{longitude, latitude}.toCartesian());
    };
    const BaseGeoPoint centre{(rect.west + rect.east) / 2, (rect.south + rect.north) / 2};
    const BaseGeoPoint nearest = view.nearestGround().toGeoPoint();
    const double nearestLongitude = degreesFrom(centre.longitude - 180, nearest.longitude);
    const double ratio = std::max(
        {at(rect.west, rect.south), at(rect.west, rect.north), at(rect.east, rect.north), at(rect.east, rect.south),
         at(centre.longitude, centre.latitude),
         at(std::clamp(nearestLongitude, rect.west, rect.east), std::clamp(nearest.latitude, rect.south, rect.north))});
    if (ratio > 0) return ratio;

    // A meridian comes nearest further towards the pole, and may cut through a corner of the view there.
    const auto alongMeridian = [&](double longitude) {
        return view.ratioAlongEdge(BaseGeoPoint{longitude, rect.south}.toCartesian(),
                                   BaseGeoPoint{longitude, rect.north}.toCartesian());
    };
    return std::max(alongMeridian(rect.west), alongMeridian(rect.east));
}

/// The grid's level of the tiles that are left when the top tile is halved that many times.
double gridLevel(double halvings) {
    constexpr double finestWithIdentifier = -16;
    return halvings < 13 ? std::exp2(13 - halvings) : std::max(14 - halvings, finestWithIdentifier);
}

}  // namespace

double OrbelkTilesInViewFinder::texelsPerRightAngle() const { return tileResolution_ * 90.0 / topTileDegrees; }

double OrbelkTilesInViewFinder::distanceForLevel(double level) const {
    return GlobeView::distanceForLevel(camera(), texelsPerRightAngle(), level);
}

BaseSet* OrbelkTilesInViewFinder::findTiles(const CameraState& state) const {
    auto* tiles = make<BaseSet>();
    const GlobeView view(state, texelsPerRightAngle());
    if (!view.maySeeGround()) return tiles;

    std::vector<Retained<TileOrbelk>> pending{make<TileOrbelk>(BaseGeoPoint{0, 0}, TileOrbelk::wholeWorld)};
    while (!pending.empty()) {
        BaseAutoreleaseInstance pool;
        const Retained<TileOrbelk> tile = std::move(pending.back());
        pending.pop_back();
        const double ratio = largestRatio(view, tile->geoBounds());
        if (ratio == 0) continue;
        if (tile->level <= gridLevel(view.levelForRatio(ratio)))
            tiles->addObject(tile);
        else
            for (auto* child : *tile->children()) pending.emplace_back(child);
    }
    return tiles;
}

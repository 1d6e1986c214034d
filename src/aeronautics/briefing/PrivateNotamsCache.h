#pragma once

#include "core/text/BaseString.h"
#include "geography/AreaCache.h"

namespace notification {
/// On the main thread. The sender is the cache.
inline constexpr BaseString* advisoriesChanged = "kNotamsCacheDidUpdate"_S;
}  // namespace notification

class PrivateNotamsDatabase;

/// Fetches the activities from the web services, on a thread of its own: always all of them, whatever the position.
///
/// Belongs to the database, which it fills after each answer. `notification::advisoriesChanged` then follows on the
/// main thread. A request that fails changes nothing there.
class PrivateNotamsCache final : public Object<"PrivateNotamsCache", AreaCache> {
public:
    explicit PrivateNotamsCache(PrivateNotamsDatabase* database);

private:
    BaseArray* updateCacheForCoordinates(const BaseGeoPoint& centre, double radius) override;
    void cacheDidUpdate() override;

    const Weak<PrivateNotamsDatabase> database_;
};

#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoRect.h"
#include "core/text/BaseString.h"
#include "core/values/BaseDate.h"
#include "core/values/LockedObjectSlot.h"

namespace notification {
/// Both are posted on the main thread after a database was opened; the sender is the database.
inline constexpr BaseString* airspaceStyleChanged = "AIRSPACES_STYLE_DID_UPDATE_NOTIFICATION"_S;
/// Posted right after `airspaceStyleChanged`.
inline constexpr BaseString* briefingNotamsChanged = "notamsDBDidUpdate"_S;
}  // namespace notification

class SQLWrapper;

/// A file of notices, each for a place and a period, in the table "notams".
///
/// Any thread may ask. Rows come as dictionaries by column; there are none while the file is not open.
class NotamsDatabaseAbstract : public BaseObject {
public:
    /// A notice is of interest from this many seconds before it begins.
    static constexpr double lookAhead = 12 * 3600;

    ~NotamsDatabaseAbstract() override;

    /// Makes the file if need be, and drops what ended more than a day ago. Null stands for the briefings folder.
    void open(BaseString* folder = nullptr);

    /// Null where there is no such row.
    BaseDictionary* getNotamById(int64_t rowId);
    /// Those whose centre lies in the area, and whose period meets the time window.
    BaseArray* getNotamsInArea(const BaseGeoRect& area);
    /// Unless both are set, the window reaches from now to `lookAhead`.
    void setTimeWindow(BaseDate* start, BaseDate* end);

    /// Those that reach into the area, begin before one time and end after another, each with the highest altitude that
    /// it concerns as "maximum_altitude_amsl_with_margin". Null from a database that knows no altitudes.
    virtual BaseArray* activitiesWithTopsInArea(const BaseGeoRect& area, double beginBefore, double endAfter);
    virtual BaseString* iconNameForRow(BaseDictionary* row);

    /// Whether the map shows their circles.
    bool isRadiusEnabled() const;
    BaseString* radiusSetting() const { return radiusKey_; }
    void setRadiusEnabled(bool isEnabled);

protected:
    /// The name is that of the setting that puts these notices on the map.
    explicit NotamsDatabaseAbstract(BaseString* name);

    virtual BaseString* databasePath(BaseString* folder) const = 0;
    virtual BaseString* creationScript() const = 0;
    /// Takes the end and the start of the window, then west, east, south and north.
    virtual BaseString* areaQuery() const;

    /// Runs the query for the area's west and east, and for both moved by 360 degrees each way: stored longitudes begin
    /// at -180 or at 0, and go on beyond the antimeridian. Returns each row once.
    BaseArray* rowsAtLongitudes(
        const BaseGeoRect& area,
        const std::function<void(SQLWrapper*, double west, double east, BaseArray* rows)>& query);

    SQLWrapper* database();  ///< null while it is not open

private:
    const Retained<BaseString> radiusKey_;
    LockedObjectSlot<SQLWrapper> database_;
    LockedObjectSlot<BaseDate> windowStart_, windowEnd_;
};

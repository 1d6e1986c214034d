#pragma once

#include "core/text/BaseString.h"
#include "vectordata/filters/VDFeatureFilter.h"

namespace notification {
/// The sender is the filter.
inline constexpr BaseString* notamFilterChanged = "kVNotamFilterChanged"_S;
}  // namespace notification

/// Lets the style sheet ask whether a NOTAM is "active", "inactive" or "expired" in the time that the user looks at,
/// and whether its aerodrome is shown ("ad_displayed"). The sheet decides: the filter itself lets everything pass.
///
/// The answers are the same for the whole process. Any such filter keeps them current and posts
/// `notification::notamFilterChanged`.
class VDNotamFilter final : public Object<"VDNotamFilter", VDFeatureFilter> {
public:
    enum Activeness : uint8_t { kActive, kInactive, kExpired };

    VDNotamFilter();

    /// In seconds since 1970; the end 0 stands for none. "Now" is the moment of the last `refreshNotamWindow`. An
    /// estimated end doesn't count: such a NOTAM holds until it is replaced or cancelled, and then leaves the database.
    static Activeness classifyValidity(int64_t start, int64_t end, bool isEndEstimated = false);

private:
    void settingsChanged() override;
};

/// Moves the time window on to the present; one that the user chose is forgotten once it has passed. Posts nothing.
void refreshNotamWindow();

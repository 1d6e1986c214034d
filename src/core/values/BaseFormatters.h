#pragma once

#include "core/text/BaseString.h"

namespace setting {
inline constexpr BaseString* heightUnit = "heightUnit"_S;
}  // namespace setting

/// Keeps the formats that the whole program shows values with, such as "kDistance" or "kETA", in the units that the
/// user chose.
///
/// It follows the settings "units" and `setting::heightUnit`: from the moment of a change on, whatever is formatted
/// shows the new unit. The first call of `sharedInstance` registers the formats.
class BaseFormatters final : public Object<"BaseFormatters"> {
public:
    static BaseFormatters* sharedInstance();
    BaseFormatters();

private:
    void configurationChanged(BaseString* key, BaseObject* value, int change) override;
};

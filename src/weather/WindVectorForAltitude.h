#pragma once

#include "core/formats/BaseSerializableModuleAbstract.h"

/// The wind at one altitude: an entry of a weather model, whose thread it shares.
class WindVectorForAltitude final : public Object<"WindVectorForAltitude", BaseSerializableModuleAbstract> {
public:
    WindVectorForAltitude() = default;
    WindVectorForAltitude(double altitude, double orientation, double speed)
        : altitude_(altitude), orientation_(orientation), speed_(speed) {}

    /// The direction turns the short way round; below and above the two winds, this extrapolates. Returns the lower
    /// wind where the upper one isn't above it.
    static WindVectorForAltitude* interpolate(WindVectorForAltitude* lower, WindVectorForAltitude* upper,
                                              double altitude);

    double getAltitude() const { return altitude_; }        ///< metres
    double getOrientation() const { return orientation_; }  ///< degrees that the wind comes from
    double getSpeed() const { return speed_; }              ///< metres a second

    bool isEqualTyped(BaseObject* other) override;
    BaseObject* copy(CopyMode) override { return make<WindVectorForAltitude>(altitude_, orientation_, speed_); }

private:
    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override;
    BaseDictionary* _saveToDictionaryInternal() override;

    double altitude_ = 0, orientation_ = 0, speed_ = 0;
};

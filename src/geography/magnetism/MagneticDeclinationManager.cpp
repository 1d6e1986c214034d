/*
 * Loads the coefficients at construction, then answers each query by turning the date into a
 * fractional year and asking the model for the field there. After a failed load the model stays
 * empty, and its horizontal intensity of 0 falls below the threshold, so the answer is NaN.
 */
#include "geography/magnetism/MagneticDeclinationManager.h"

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

void MagneticDeclinationManager::init(BaseString* coefficientsPath) {
    BaseAutoreleaseInstance pool;
    BaseBuffer* const coefficients =
        coefficientsPath ? BaseFile::contentsAtPath(coefficientsPath) : StoragePaths::bufferFromResources("WMM.COF"_S);
    if (coefficients)
        model_.read(coefficients->view());
    else if (!coefficientsPath)
        logWarning("MagneticDeclinationManager : no file path found, will not provide declination.");
}

double MagneticDeclinationManager::declinationAt(const BaseGeoPoint& position, BaseDate* date) {
    constexpr double none = std::numeric_limits<double>::quiet_NaN();
    constexpr double closestToPole = 0.001;  // degrees
    // The synthesis divides by the sine of the polar distance, which vanishes at the poles.
    if (!position.isValid() || 90 - std::abs(position.latitude) <= closestToPole) return none;

    const double seconds = date ? date->seconds() : BaseDate::currentTime();
    // Whole days over the mean Gregorian year: day 19000 gives 19000 / 365.2425 + 1970, about
    // 2022.02.
    double year = std::floor(seconds / 86400) / 365.2425 + 1970;
    if (!date) year = std::max<double>(year, model_.firstYear());  // or the clock has not been set yet
    const auto field = model_.synthesizeField(position, static_cast<float>(year));
    constexpr float weakest = 100;  // nanotesla: below, the direction means nothing
    return field.horizontalIntensity < weakest ? none : field.declination;
}

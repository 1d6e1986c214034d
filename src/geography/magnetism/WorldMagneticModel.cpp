// The synthesis that the model is published with: The US/UK World Magnetic Model for 2020-2025, NOAA technical report.
#include "geography/magnetism/WorldMagneticModel.h"

#include <algorithm>

#include "core/text/TextScanner.h"

namespace {

constexpr float referenceRadius = 6371.2f;   // kilometres
constexpr float a2 = 6378.137f * 6378.137f;  // of the WGS 84 ellipsoid
constexpr float b2 = 6356.7523142f * 6356.7523142f;

/// Takes the first line off a text.
std::string_view takeLine(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // A last line without a line break has no character to skip after it. The minimum keeps the
    // prefix within the text and leaves it empty, which ends the loop in read.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

/// The factor between a Legendre function as the recursion gives it and Schmidt's half-normalised one.
float schmidtFactor(int degree, int order) {
    float factor = 1;
    // For degree 2 and order 1 this loop gives 1 · 3/2 = 1.5, and the next multiplies by √(2 · 2 /
    // 3), which makes √3.
    for (int n = 1; n <= degree; ++n) factor *= float(2 * n - 1) / float(n);
    for (int m = 1; m <= order; ++m)
        factor *= std::sqrt(float((degree - m + 1) * (m == 1 ? 2 : 1)) / float(degree + m));
    return factor;
}

}  // namespace

void WorldMagneticModel::read(std::string_view text) {
    epoch = static_cast<float>(TextScanner(takeLine(text)).number().value_or(0));
    while (!text.empty()) {
        const std::string_view line = takeLine(text);
        if (line.starts_with("9999")) return;
        TextScanner numbers(line);
        const int64_t n = numbers.integer().value_or(-1), m = numbers.integer().value_or(-1);
        // A missing integer has become -1, so lines that hold no coefficients end here. The check
        // also keeps both indices inside the tables.
        if (m < 0 || m > n || n > highestDegree) continue;
        // Multiplying the factor into the coefficients once lets synthesizeField run the plain
        // recursion without any normalisation.
        const float factor = schmidtFactor(static_cast<int>(n), static_cast<int>(m));
        // The tables stand in the order of the columns on a line. A number that can't be read
        // counts as 0.
        for (Table* table : {&g, &h, &yearlyG, &yearlyH})
            (*table)[n][m] = static_cast<float>(numbers.number().value_or(0)) * factor;
    }
}

WorldMagneticModel::Field WorldMagneticModel::synthesizeField(const BaseGeoPoint& position, float year) const {
    const double latitude = position.latitude * degreesToRadians;
    const float longitude = static_cast<float>(position.longitude * degreesToRadians);
    const float sine = static_cast<float>(std::sin(latitude)), cosine = static_cast<float>(std::cos(latitude));
    const float sine2 = sine * sine, cosine2 = cosine * cosine;

    // The harmonics count from the Earth's centre: radius r and polar distance θ. There the vertical is tilted.
    const float d2 = a2 * cosine2 + b2 * sine2;
    // At the equator this is the larger half-axis, 6378.137, and at the poles the smaller,
    // 6356.752.
    const float r = std::sqrt((a2 * a2 * cosine2 + b2 * b2 * sine2) / d2);
    // Turns the latitude on the ellipsoid into that seen from the centre: 45 degrees become about
    // 44.81.
    const float stretched = cosine * (a2 / b2), length = std::hypot(stretched, sine);
    const float cosineOfTheta = sine / length, sineOfTheta = stretched / length;
    // The angle between the two verticals. It vanishes at the equator and at the poles, where the
    // product of sine and cosine is 0.
    const float cosineOfTilt = std::sqrt(d2) / r, sineOfTilt = (a2 - b2) * cosine * sine / (r * std::sqrt(d2));

    float sines[highestDegree + 1], cosines[highestDegree + 1];  // of the multiples of the longitude
    for (int m = 0; m <= highestDegree; ++m) {
        sines[m] = std::sin(float(m) * longitude);
        cosines[m] = std::cos(float(m) * longitude);
    }

    const float years = year - epoch;
    // The recursion starts from P[0][0] = 1. The zeros elsewhere matter too, as rows are read
    // beyond their diagonal.
    Table P = {{1}}, slope = {};  // Legendre functions of θ and their derivatives
    float north = 0, east = 0, down = 0;
    float strength = referenceRadius / r * (referenceRadius / r);
    for (int n = 1; n <= highestDegree; ++n) {
        // Starting from the square, degree n gets the power n + 2 of the ratio, so degree 1 has
        // its cube.
        strength *= referenceRadius / r;
        for (int m = 0; m <= n; ++m) {
            if (m == n) {
                P[n][m] = sineOfTheta * P[n - 1][m - 1];
                // The product rule applied to the line above; each slope must follow its function
                // through the same steps.
                slope[n][m] = sineOfTheta * slope[n - 1][m - 1] + cosineOfTheta * P[n - 1][m - 1];
            } else {
                P[n][m] = cosineOfTheta * P[n - 1][m];
                slope[n][m] = cosineOfTheta * slope[n - 1][m] - sineOfTheta * P[n - 1][m];
                // Degree 1 has no row n - 2 to read. For degree 2 and order 0, k is 1/3 and P
                // becomes cos²θ - 1/3, which the factor 1.5 in the coefficient turns into (3cos²θ
                // - 1) / 2.
                if (n > 1) {
                    const float k = float((n - 1) * (n - 1) - m * m) / float((2 * n - 1) * (2 * n - 3));
                    P[n][m] -= k * P[n - 2][m];
                    slope[n][m] -= k * slope[n - 2][m];
                }
            }
            const float gNow = g[n][m] + years * yearlyG[n][m], hNow = h[n][m] + years * yearlyH[n][m];
            const float along = gNow * cosines[m] + hNow * sines[m];
            const float across = gNow * sines[m] - hNow * cosines[m];
            north += strength * along * slope[n][m];
            // The derivative by longitude brings down the factor m, so order 0 adds nothing to the
            // east.
            east += strength * float(m) * across * P[n][m] / sineOfTheta;
            down -= strength * float(n + 1) * along * P[n][m];
        }
    }
    // Turns the vector from the centre's vertical back to that of the ellipsoid. The tilt lies in
    // the plane of the meridian, so east stays as it is.
    const float levelNorth = north * cosineOfTilt + down * sineOfTilt;
    return {.declination = std::atan2(east, levelNorth) * static_cast<float>(radiansToDegrees),
            .horizontalIntensity = std::hypot(levelNorth, east)};
}

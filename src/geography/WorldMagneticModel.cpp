// The synthesis that the model is published with: The US/UK World Magnetic Model for 2020-2025, NOAA technical report.
#include "geography/WorldMagneticModel.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace {

constexpr float referenceRadius = 6371.2f;   // kilometres
// Kilometres squared; the formulas below need the half axes only in this form.
constexpr float a2 = 6378.137f * 6378.137f;  // of the WGS 84 ellipsoid
constexpr float b2 = 6356.7523142f * 6356.7523142f;

/// The numbers of a line, one after another.
class NumberReader {
public:
    explicit NumberReader(std::string_view line) : rest(line) {}

    template <class T>
    std::optional<T> next() {
        // from_chars doesn't skip blanks itself. If nothing else is left, the search gives npos,
        // and min turns that into the whole length.
        rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
        T number;
        const auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), number);
        // The rest stays where it is, so asking again for the same type fails again.
        if (error != std::errc()) return std::nullopt;
        rest.remove_prefix(static_cast<std::size_t>(end - rest.data()));
        return number;
    }

private:
    std::string_view rest;
};

/// Takes the first line off a text.
std::string_view takeLine(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its line break; min keeps the cut within the text.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

/// The factor between a Legendre function as the recursion gives it and Schmidt's half-normalised one.
float schmidtFactor(int degree, int order) {
    // Degree 2 and order 1 give 1 * 3/2 = 1.5, then 1.5 * sqrt(2 * 2 / 3) = 1.732, the square root
    // of 3.
    float factor = 1;
    for (int n = 1; n <= degree; ++n) factor *= float(2 * n - 1) / float(n);
    for (int m = 1; m <= order; ++m)
        factor *= std::sqrt(float((degree - m + 1) * (m == 1 ? 2 : 1)) / float(degree + m));
    return factor;
}

}  // namespace

void WorldMagneticModel::read(std::string_view text) {
    epoch = NumberReader(takeLine(text)).next<float>().value_or(0);
    while (!text.empty()) {
        const std::string_view line = takeLine(text);
        // A row of nines ends the coefficients.
        if (line.starts_with("9999")) return;
        NumberReader numbers(line);
        const auto n = numbers.next<int>(), m = numbers.next<int>();
        float values[4] = {};
        for (float& value : values) value = numbers.next<float>().value_or(0);
        // Has to come before the tables are indexed. A negative degree fails too, as the order
        // would have to be both at least 0 and no greater.
        if (!n || !m || *m < 0 || *m > *n || *n > highestDegree) continue;
        // Scaling the coefficients once here lets fieldAt use the plain recursion for every
        // position.
        const float factor = schmidtFactor(*n, *m);
        g[*n][*m] = values[0] * factor;
        h[*n][*m] = values[1] * factor;
        yearlyG[*n][*m] = values[2] * factor;
        yearlyH[*n][*m] = values[3] * factor;
    }
}

// Sums the field in north, east and down parts as seen from the Earth's centre, then turns them to
// the local vertical. The point is taken to lie on the ellipsoid, without a height.
WorldMagneticModel::Field WorldMagneticModel::fieldAt(const BaseGeoPoint& position, float year) const {
    const double latitude = position.latitude * degreesToRadians;
    const float longitude = static_cast<float>(position.longitude * degreesToRadians);
    const float sine = static_cast<float>(std::sin(latitude)), cosine = static_cast<float>(std::cos(latitude));
    const float sine2 = sine * sine, cosine2 = cosine * cosine;

    // The harmonics count from the Earth's centre: radius r and polar distance θ. There the vertical is tilted.
    const float d2 = a2 * cosine2 + b2 * sine2;
    // At the equator this gives the long half axis, at the poles the short one.
    const float r = std::sqrt((a2 * a2 * cosine2 + b2 * b2 * sine2) / d2);
    const float stretched = cosine * (a2 / b2), length = std::hypot(stretched, sine);
    const float cosineOfTheta = sine / length, sineOfTheta = stretched / length;
    const float cosineOfTilt = std::sqrt(d2) / r, sineOfTilt = (a2 - b2) * cosine * sine / (r * std::sqrt(d2));

    float sines[highestDegree + 1], cosines[highestDegree + 1];  // of the multiples of the longitude
    for (int m = 0; m <= highestDegree; ++m) {
        sines[m] = std::sin(float(m) * longitude);
        cosines[m] = std::cos(float(m) * longitude);
    }

    const float years = year - epoch;
    Table P = {{1}}, slope = {};  // Legendre functions of θ and their derivatives
    float north = 0, east = 0, down = 0;
    // The loop multiplies once more per degree, so degree n gets the ratio to the power n + 2.
    float strength = referenceRadius / r * (referenceRadius / r);
    for (int n = 1; n <= highestDegree; ++n) {
        strength *= referenceRadius / r;
        for (int m = 0; m <= n; ++m) {
            if (m == n) {
                P[n][m] = sineOfTheta * P[n - 1][m - 1];
                slope[n][m] = sineOfTheta * slope[n - 1][m - 1] + cosineOfTheta * P[n - 1][m - 1];
            } else {
                P[n][m] = cosineOfTheta * P[n - 1][m];
                slope[n][m] = cosineOfTheta * slope[n - 1][m] - sineOfTheta * P[n - 1][m];
                // Degree 1 has no row two above it. For n = 2 and m = 0, k is 1/3, and P becomes
                // cos²θ - 1/3.
                if (n > 1) {
                    const float k = float((n - 1) * (n - 1) - m * m) / float((2 * n - 1) * (2 * n - 3));
                    P[n][m] -= k * P[n - 2][m];
                    slope[n][m] -= k * slope[n - 2][m];
                }
            }
            // The coefficients change linearly from the epoch on.
            const float gNow = g[n][m] + years * yearlyG[n][m], hNow = h[n][m] + years * yearlyH[n][m];
            const float along = gNow * cosines[m] + hNow * sines[m];
            const float across = gNow * sines[m] - hNow * cosines[m];
            north += strength * along * slope[n][m];
            // The quotient stays finite close to the poles: order 0 is cancelled by the factor m,
            // and higher orders carry sin θ within P.
            east += strength * float(m) * across * P[n][m] / sineOfTheta;
            down -= strength * float(n + 1) * along * P[n][m];
        }
    }
    // The tilt lies in the plane of the meridian, so it mixes north and down but leaves east
    // alone.
    const float levelNorth = north * cosineOfTilt + down * sineOfTilt;
    return {.declination = std::atan2(east, levelNorth) * static_cast<float>(radiansToDegrees),
            .horizontalIntensity = std::hypot(levelNorth, east)};
}

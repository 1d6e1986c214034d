// The way from the stored samples of an elevation tile to its heights.

#include <algorithm>
#include <vector>

#include "vectordataengine/messages/Elevation.h"

namespace {

// Sums are kept modulo 65536, so 32767 + 2 becomes -32767 and any height can be reached from any
// prediction.
constexpr int16_t wrapped(int value) { return static_cast<int16_t>(value); }

// Picks the neighbour nearest to left + above - aboveLeft; ties go to left, then above. For 10, 20
// and 12 the estimate is 18, the distances are 8, 2 and 6, and the result is 20.
int paethPredictor(int left, int above, int aboveLeft) {
    const int16_t estimate = wrapped(left + above - aboveLeft);
    const auto distance = [estimate](int neighbour) { return wrapped(std::abs(estimate - neighbour)); };
    if (distance(left) <= distance(above) && distance(left) <= distance(aboveLeft)) return left;
    return distance(above) <= distance(aboveLeft) ? above : aboveLeft;
}

/// The predictor gets the heights to the left, above, and above to the left.
template <class Predictor>
void addPredictions(std::span<int16_t> samples, std::size_t width, Predictor predict) {
    // Stands in for the row above the first one. The width must be above 0 and divide the number
    // of samples, or the loop would not end or a row would be cut short.
    const std::vector<int16_t> zeros(width);
    std::span<const int16_t> above = zeros;
    for (std::size_t start = 0; start < samples.size(); start += width) {
        const std::span<int16_t> row = samples.subspan(start, width);
        row[0] = wrapped(row[0] + predict(0, above[0], 0));
        // Works in place from left to right, since the predictor needs restored neighbours: with
        // `Sub`, 5, 2, -1 becomes 5, 7, 6.
        for (std::size_t i = 1; i < width; ++i) row[i] = wrapped(row[i] + predict(row[i - 1], above[i], above[i - 1]));
        above = row;
    }
}

}  // namespace

void Elevation::Tile::undoRowFilter(GridSize size) {
    if (!matrice || !size.isValid()) return;
    if (matrice->count() != size.count()) {
        matrice->clear(true);
        matrice->setLength(size.count() * sizeof(int16_t));
        return;
    }
    const std::span<int16_t> samples = matrice->values();
    switch (filter) {
        case Filter::None:
            return;
        case Filter::Sub:
            return addPredictions(samples, size.width, [](int left, int, int) { return left; });
        case Filter::Up:
            return addPredictions(samples, size.width, [](int, int above, int) { return above; });
        case Filter::Average:
            return addPredictions(samples, size.width, [](int left, int above, int) { return (left + above) / 2; });
        case Filter::Paeth:
            return addPredictions(samples, size.width, paethPredictor);
    }
    // Reached when no case matches the stored filter: the samples cannot be restored, so none is
    // kept.
    std::ranges::fill(samples, noData);
}

#include "core/geometry/Orientation.h"

#include <tuple>

namespace {

/// a + b as its rounded value and what rounding lost.
std::pair<double, double> exactSum(double a, double b) {
    const double sum = a + b, bPart = sum - a, aPart = sum - bPart;
    return {sum, (a - aPart) + (b - bPart)};
}

/// Splits a number into two halves of 26 bits each.
std::pair<double, double> halves(double a) {
    const double scaled = a * 134217729.0;  // 2^27 + 1
    const double high = scaled - (scaled - a);
    return {high, a - high};
}

/// a * b as its rounded value and what rounding lost.
std::pair<double, double> exactProduct(double a, double b) {
    const double product = a * b;
    const auto [aHigh, aLow] = halves(a);
    const auto [bHigh, bLow] = halves(b);
    return {product, aLow * bLow - (((product - aHigh * bHigh) - aLow * bHigh) - aHigh * bLow)};
}

/// A sum without rounding, held as up to 12 numbers that do not overlap, the smallest first.
class ExactNumber {
public:
    void addProduct(double a, double b) {
        const auto [product, error] = exactProduct(a, b);
        add(error);
        add(product);
    }
    double sign() const {
        for (int i = count; i-- > 0;)
            if (parts[i] != 0) return parts[i];
        return 0;
    }

private:
    void add(double number) {
        for (int i = 0; i < count; i++) std::tie(number, parts[i]) = exactSum(number, parts[i]);
        parts[count++] = number;
    }

    double parts[12];
    int count = 0;
};

}  // namespace

double exactOrientation(double ax, double ay, double bx, double by, double cx, double cy) {
    ExactNumber area;
    area.addProduct(ax, by);
    area.addProduct(-ay, bx);
    area.addProduct(bx, cy);
    area.addProduct(-by, cx);
    area.addProduct(cx, ay);
    area.addProduct(-cy, ax);
    return area.sign();
}

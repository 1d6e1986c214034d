/*
 * Checks the magnetic field computed from a set of coefficients, and the reading of these from
 * text. The first test reads the real coefficients and compares with known values, the second
 * mixes lines into a small model that must not change its field.
 */
#include "geography/magnetism/WorldMagneticModel.h"

#include <gtest/gtest.h>

#include "platform/module_resources.h"

namespace {

// The view copies nothing, so it can be used only as long as the resource's bytes stay where they
// are.
std::string_view publishedCoefficients() {
    const auto bytes = platform::moduleResource("WMM.COF");
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace

TEST(WorldMagneticModel, MeetsThePublishedTestValues) {
    WorldMagneticModel model;
    model.read(publishedCoefficients());
    const struct {
        float year;
        BaseGeoPoint position;
        float declination, horizontalIntensity;
    } cases[] = {
        {2020, {0, 80}, -1.28f, 6572.0f},      {2020, {120, 0}, 0.16f, 39624.4f},
        {2020, {240, -80}, 69.36f, 16853.8f},  {2022.5f, {0, 80}, 0.01f, 6529.9f},
        {2022.5f, {120, 0}, -0.06f, 39684.7f}, {2022.5f, {240, -80}, 69.13f, 16885.0f},
    };
    for (const auto& c : cases) {
        const auto field = model.synthesizeField(c.position, c.year);
        // The expected values are rounded to two decimals and so up to 0.005 off, which leaves
        // 0.0005 for the calculation.
        EXPECT_NEAR(field.declination, c.declination, 0.0055) << c.position.latitude << " in " << c.year;
        EXPECT_NEAR(field.horizontalIntensity, c.horizontalIntensity, 0.1) << c.position.latitude << " in " << c.year;
    }
}

TEST(WorldMagneticModel, PassesOverLinesThatAreNoCoefficients) {
    // After the line with the epoch, each line holds degree, order, two coefficients and their
    // yearly changes.
    const char* const dipole = "2020.0 MODEL 01/01/2020\n1 0 -30000 0 0 0\n1 1 -1500 4600 0 0\n";
    WorldMagneticModel plain, disturbed;
    plain.read(dipole);
    // These are a degree of 13, an order above its degree, a negative order, a word and an empty
    // line. The nines end the list, so the valid line after them must not replace the first
    // coefficient.
    disturbed.read(std::string(dipole) +
                   "13 1 9000 9000 0 0\n1 2 9000 9000 0 0\n2 -1 9 9 9 9\nnothing\n\n9999999\n1 0 5 5 5 5\n");
    const BaseGeoPoint position{6, 46};
    // The comparison is exact because both models must hold the same coefficients, and a single
    // accepted line would show.
    EXPECT_EQ(disturbed.synthesizeField(position, 2021).declination, plain.synthesizeField(position, 2021).declination);
    EXPECT_EQ(WorldMagneticModel().synthesizeField(position, 2021).horizontalIntensity, 0);
}

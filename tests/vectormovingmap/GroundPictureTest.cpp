/*
 * Draws made-up roads, railways, a built-up area, a town and a peak, and measures how strongly
 * each stands out from the ground by day and by night. Features are given in pixels of the
 * picture; show converts them to places, packs them into a single in-memory tile and adds it as a
 * source to a freshly started map. The ink methods then sum colour differences around a pixel or
 * along a row, so that line styles can be compared without fixing their exact colours.
 */
#include <gtest/gtest.h>

#include "fixtures/HostedMap.h"
#include "fixtures/TilesInMemory.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "writer/TileBuilder.h"

namespace {

/// What the sample world has no source for, drawn with the library's own sheet from 12 km above a made-up valley.
class GroundPicture : public HostedMap {
protected:
    struct Feature {
        ProtobufMessage* attributes;
        std::vector<Pixel> pixels;  ///< one for a point
    };

    GroundPicture() {
        ensureGeoMessagesRegistered();
        ensureOSMMessagesRegistered();
    }

    // Every feature needs at least one pixel. Dark mode has to be set before the call, which
    // starts the map anew.
    void show(const std::vector<Feature>& features) {
        auto* tile = make<TileCubic>(BaseGeoPoint{8, 47}.toCartesian().toCubic(anyFace), 0);
        TileBuilder builder(tile, 1 << 20);
        for (const auto& [attributes, pixels] : features) {
            TileBuilder::Path path;
            for (const Pixel pixel : pixels) path.push_back(builder.pointAt(placeAt(pixel)));
            // The shape follows from the data: a single pixel makes a point, a Geo::BuildupArea an
            // area, and the rest lines. The area's corners are listed without repeating the first.
            if (path.size() == 1)
                builder.addPoint(attributes, path[0]);
            else if (cast<Geo::BuildupArea>(attributes))
                builder.addArea(attributes, {path});
            else
                builder.addLines(attributes, {path});
        }
        auto* source = make<TilesInMemory>();
        // Lowest and highest level are both 0, so the one tile has to serve at any camera
        // distance.
        source->describe(Dict("data_structure"_S, "cubic_tile"_S, "protobuf_class"_S, "VectorTile.Tile"_S, "min_lod"_S,
                              0, "max_lod"_S, 0));
        source->store(tile, builder.encoded());
        settings.set("camera.distance"_S, distance);
        start();
        background()->addSource(make<VectorDatabaseLoader>(source, VectorLoaderAbstract::kOSM));
        settle();
    }

    /// How many pixels of a column, around a row, differ from the bare ground; each counts by how much it does.
    double inkAcross(Pixel pixel) {
        const auto green = [&](Pixel at) { return static_cast<int>(colorAt(at) >> 8 & 0xFF); };
        // The corner pixel stands for the bare ground, so no feature may reach it.
        const int ground = green({2, 2});
        int sum = 0;
        // Looks at 17 rows. Features have to be further apart than that, or a neighbour's ink is
        // counted too.
        for (int32_t y = pixel.y - 8; y <= pixel.y + 8; ++y) sum += std::abs(green({pixel.x, y}) - ground);
        // A sum of 255 counts as one pixel: three rows that differ by 85 each give 1.0.
        return sum / 255.0;
    }

    /// The mean for a line that slants about a row: in one column it covers whole pixels, whatever its width.
    double inkAlong(int32_t row) {
        // Columns 30 to 109 lie within the first stretch of the test's lines, which sinks 4 rows
        // over 100 columns. The line thus stays within 1.6 rows of the measured one.
        constexpr int32_t first = 30, count = 80;
        double sum = 0;
        for (int32_t x = first; x < first + count; ++x) sum += inkAcross({x, row});
        return sum / count;
    }

    // Field is deduced from both parameters, so the value must have exactly the field's type.
    template <class Message, class Field>
    static Message* with(Field Message::*field, Field value) {
        auto* message = make<Message>();
        message->*field = value;
        return message;
    }

private:
    static constexpr double distance = 12'000;

    static BaseGeoPoint placeAt(Pixel pixel) {
        // At a distance of 12,000 m the picture spans 12,000 * 1.1547, about 13,856 m, across its
        // width. That is divided into pixels and then into degrees of 111,200 m.
        constexpr double degreesPerPixel = distance * 1.1547 / width / 111'200, cosineOfLatitude = 0.682;
        // A degree of longitude is shorter than one of latitude by the cosine, so the step
        // eastward is larger in degrees. Rows count downward while latitude grows northward, hence
        // the minus.
        return {8 + (pixel.x - middle.x) * degreesPerPixel / cosineOfLatitude,
                47 - (pixel.y - middle.y) * degreesPerPixel};
    }
};

}  // namespace

TEST_F(GroundPicture, RoadsRailwaysBuiltUpAreasAndPeaksShowByDayAndNightAndLesserOnesFainter) {
    using Road = OSM::HighwayType;
    const auto road = [](Road type) { return with(&OSM::Highway::type, type); };
    const auto railway = [](OSM::Usage usage) { return with(&OSM::Railway::usage, usage); };
    // Passes exactly through row y at column 70, where the motorway's colour is read.
    const auto across = [](int32_t y) {
        return std::vector<Pixel>{{20, y - 2}, {120, y + 2}, {260, y + 40}, {400, y + 10}};
    };
    auto* peak = with(&Geo::Peak::major, true);
    peak->name = "Sample Horn"_S;
    peak->altitude = 2128;
    auto* town = with(&Geo::Locality::hidden, true);
    town->name = "Sampleton"_S;
    town->population = 30'000;

    for (const bool isNight : {false, true}) {
        SCOPED_TRACE(isNight);
        settings.set(setting::darkMode, isNight);
        // The built-up area begins at column 170, to the right of the columns that inkAlong
        // measures, so it adds nothing to the lines' ink.
        show({
            {road(Road::motorway), across(140)},
            {road(Road::primary), across(180)},
            {road(Road::secondary), across(220)},
            {road(Road::footway), across(260)},
            {railway(OSM::Usage::main), across(300)},
            {railway(OSM::Usage::branch), across(340)},
            {make<Geo::BuildupArea>(), {{200, 150}, {330, 130}, {370, 240}, {320, 410}, {210, 420}, {170, 280}}},
            {town, {{270, 280}}},
            {peak, {{70, 60}}},
        });
        picture().keepAs(isNight ? "ground by night" : "ground by day");

        // The same value is expected in both modes.
        EXPECT_EQ(colorAt({70, 140}), 0x886E60u);
        EXPECT_GT(inkAlong(180), inkAlong(220));
        EXPECT_GT(inkAlong(220), 0);
        EXPECT_EQ(inkAlong(260), 0) << "footways come later";
        EXPECT_GT(inkAlong(300), inkAlong(340));
        EXPECT_GT(inkAlong(340), 0);
        // Inside the area and clear of the lines: the lowest one crosses column 260 at row 380,
        // and the area's lower edge is there at about row 415.
        EXPECT_EQ(colorAt({260, 400}),
                  VectorEngineLuaStyle::sharedInstance()->firstStyle("Geo.BuildupArea"_S)->packedColor());
        EXPECT_GT(inkAcross({70, 60}), 0.5) << "the peak's sign";
    }
}

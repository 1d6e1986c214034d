/*
 * Tests how gridded weather is packed, described, fetched and cached. PackedTile and answerWith()
 * build answers bit by bit, which gives the decoder known values to reproduce. For the fetching
 * tests a local server answers three kinds of request: the definition, the list of finished
 * forecasts and the tiles by number. The source works in its own thread; a test posts messages to
 * it, lets settle() wait until it is idle, and then reads the request log or the database. Time
 * comes from a stepped clock, so hours of renewal, expiry and retry pass at once.
 */
#include <gmock/gmock.h>

#include <random>

#include "core/formats/JSONParser.h"
#include "core/formats/byteOrder.h"
#include "core/io/dataFolders.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/SteppedClock.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "server/SampleServer.h"
#include "weather/gridded/WeatherDataSource.h"
#include "weather/gridded/Zorvet.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;

constexpr uint32_t columns = 8, rows = 12;
constexpr uint32_t hour = 3600, noon = 1'931'083'200;

/// A tile as the service packs it, bit by bit.
struct PackedTile {
    GridTileId id = {};
    int32_t timeOffset = 0, reference = 0, binaryExponent = 0, decimalExponent = 0;
    uint32_t bits = 8;
    std::vector<uint32_t> values = std::vector<uint32_t>(columns * rows);  ///< row by row

    // Appends a header of 16 bytes and then one plane of 96 cells, or 12 bytes, per bit of the
    // values. With a width of 0 there are no planes, and the header alone describes the tile.
    void appendTo(std::vector<uint8_t>& bytes) const {
        const std::size_t start = bytes.size(), planeSize = columns * rows / 8;
        bytes.resize(start + 16 + bits * planeSize);
        // The variable takes the low byte and the time offset the upper 24 bits; the shift keeps a
        // negative offset as two's complement.
        byteOrder::writeLittleEndian(static_cast<uint32_t>(timeOffset) << 8 | id.variable, &bytes[start]);
        bytes[start + 4] = id.level;
        byteOrder::writeLittleEndian(static_cast<uint32_t>(reference), &bytes[start + 8]);
        byteOrder::writeLittleEndian(id.tile, &bytes[start + 12]);
        // Two bytes hold the binary exponent in 6 bits, the decimal one in 5 and the width in 5.
        // Negative exponents are cut to two's complement, so -2 becomes 62 in the first field.
        byteOrder::writeLittleEndian(
            static_cast<uint16_t>((binaryExponent & 63) | (decimalExponent & 31) << 6 | bits << 11),
            &bytes[start + 14]);
        for (uint32_t i = 0; i < values.size(); ++i) {
            // Cells are stored in blocks of 4 x 4, block after block. For x = 5, y = 6 the block
            // is 1 x 2 + 1 = 3 and the place in it 2 x 4 + 1 = 9, so the bit is 16 x 3 + 9 = 57:
            // bit 1 of byte 7 in the plane.
            const uint32_t x = i % columns, y = i / columns,
                           bit = 16 * (y / 4 * (columns / 4) + x / 4) + y % 4 * 4 + x % 4;
            for (uint32_t plane = 0; plane < bits; ++plane)
                if (values[i] >> plane & 1)
                    bytes[start + 16 + plane * planeSize + bit / 8] |= static_cast<uint8_t>(1 << bit % 8);
        }
    }
};

std::vector<uint8_t> answerWith(const std::vector<PackedTile>& tiles, uint32_t referenceTime = noon) {
    std::vector<uint8_t> bytes(24);
    for (const PackedTile& tile : tiles) tile.appendTo(bytes);
    // The header is filled in last because it names the total length, for one tile of 8 bits 24 +
    // 16 + 96 = 136.
    bytes[0] = 3;
    byteOrder::writeLittleEndian(static_cast<uint16_t>(tiles.size()), &bytes[2]);
    byteOrder::writeLittleEndian(static_cast<uint32_t>(bytes.size()), &bytes[4]);
    byteOrder::writeLittleEndian(referenceTime, &bytes[8]);
    bytes[20] = columns;
    bytes[22] = rows;
    return bytes;
}

/// Null when it refuses them.
Zorvet* clientWith(const std::vector<uint8_t>& bytes) {
    auto* client = make<Zorvet>(10.0, 10.0, std::span<const int64_t>());
    return client->takeAnswer(BaseBuffer::bufferWithBytes(bytes.data(), bytes.size())) ? client : nullptr;
}

std::vector<float> decoded(Zorvet* client, std::size_t number) {
    auto* buffer = make<BaseMutableBuffer>();
    client->copyTileData(number, buffer, true);
    std::vector<float> cells(buffer->length() / sizeof(float));
    std::memcpy(cells.data(), buffer->bytes(), buffer->length());
    return cells;
}

TEST(GridTiles, ValuesOfEveryWidthComeBackInTheirCells) {
    std::mt19937 random(1);
    for (uint32_t bits = 0; bits <= 24; ++bits) {
        PackedTile tile{.reference = -5, .bits = bits};
        const uint32_t highest = (1u << bits) - 1;
        for (uint32_t& value : tile.values) value = static_cast<uint32_t>(random()) & highest;
        // At least one cell gets the highest value. From three bits on it marks a cell without a
        // value and comes back as NaN; in narrower tiles it is an ordinary number.
        tile.values[9] = highest;
        std::vector<float> expected;
        for (const uint32_t value : tile.values)
            expected.push_back(bits >= 3 && value == highest ? NAN : static_cast<float>(value - 5.0));
        // The tile under test is the second one, so its start has to be found from the size of the
        // first.
        EXPECT_THAT(decoded(clientWith(answerWith({PackedTile{}, tile})), 1),
                    testing::Pointwise(testing::NanSensitiveFloatEq(), expected))
            << bits;
    }
}

TEST(GridTiles, BothExponentsHaveASign) {
    // A value is (reference + stored x 2^binary) x 10^decimal: (100 + 50) / 10 = 15, 100 + 50 / 4
    // = 112.5 and (100 + 50 x 8) x 100 = 50,000.
    for (const auto& [binary, decimal, value] : {std::tuple{0, -1, 15.0f}, {-2, 0, 112.5f}, {3, 2, 50'000.0f}}) {
        PackedTile tile{.reference = 100, .binaryExponent = binary, .decimalExponent = decimal};
        tile.values[0] = 50;
        EXPECT_EQ(decoded(clientWith(answerWith({tile})), 0)[0], value);
    }
}

TEST(GridTiles, AnAnswerThatPromisesMoreThanItHoldsIsRefused) {
    const auto changed = [](std::size_t place, uint8_t value) {
        auto bytes = answerWith({PackedTile{}});
        bytes[place] = value;
        return bytes;
    };
    EXPECT_NE(clientWith(answerWith({})), nullptr);
    EXPECT_EQ(clientWith(std::vector<uint8_t>(23, 3)), nullptr);
    EXPECT_EQ(clientWith(changed(4, 0)), nullptr) << "length";
    EXPECT_EQ(clientWith(changed(2, 2)), nullptr) << "tiles";
    // Zero columns make no grid, 6 is no multiple of the block side 4, and 12 x 12 cells need
    // planes of 18 bytes where the answer has 12.
    for (const uint8_t width : std::array<uint8_t, 3>{0, 6, 12})
        EXPECT_EQ(clientWith(changed(20, width)), nullptr) << int{width};
    EXPECT_EQ(clientWith(answerWith({PackedTile{.bits = 25}})), nullptr);

    // A tile without planes has the same 40 bytes whatever the grid, so its length gives nothing
    // away: 65,288 x 65,292 cells would take about 17 thousand million bytes once decoded.
    auto vast = answerWith({PackedTile{.bits = 0}});
    vast[21] = vast[23] = 255;
    EXPECT_EQ(clientWith(vast), nullptr);
}

TEST(GridTiles, WhatIsTakenOfDamagedAnswersCanBeDecoded) {
    const auto sound = answerWith({PackedTile{.bits = 1}, PackedTile{.bits = 3}});
    std::mt19937 random(1);
    int taken = 0;
    for (int round = 0; round < 3000; ++round) {
        BaseAutoreleaseInstance pool;
        auto bytes = sound;
        // The first 68 bytes are the answer's header (24), the first tile (16 + 12) and the second
        // tile's header (16), so the flips reach the fields that steer the decoding. The fixed
        // seed makes the rounds repeatable.
        for (int change = 0; change < 4; ++change) bytes[random() % 68] ^= static_cast<uint8_t>(1 << random() % 8);
        Zorvet* client = clientWith(bytes);
        for (std::size_t i = 0; client && i < client->tileCount(); ++i, ++taken)
            ASSERT_EQ(decoded(client, i).size(), std::size_t{byteOrder::littleEndian<uint16_t>(&bytes[20])} *
                                                     byteOrder::littleEndian<uint16_t>(&bytes[22]));
    }
    // Without this the test would also pass if the client refused every round.
    EXPECT_GT(taken, 100);
}

constexpr char definitionText[] = R"({"datasize": [1440, 720], "area": [0, 360, -90, 90], "time": [0, 0, 3600, 0, 0, 0],
    "variables": [{"abbr": "NEW"}, {"abbr": "TMP"}, {"abbr": "U-GWD"}, {"abbr": "4LFTX"}],
    "levels": [{"desc": "850 mb"}, {"desc": "surface"}, {"desc": "2 m above ground"},
               {"desc": "1829 m above mean sea level"}, {"desc": "10 mb above ground"}]})";

TEST(GridDefinitions, VariablesLevelsAndTimesGetTheirNumbers) {
    auto* description = cast<BaseDictionary>(JSONParser::parseJSON(str(definitionText), false));
    const GridDefinition definition = GridDefinition::parse(description).value();
    const auto indexOf = [&](GridVariable variable) {
        return definition.indexOfVariable(static_cast<int64_t>(variable));
    };
    // The index is the position in the description, so NEW takes 0 and TMP gets 1. Names are
    // matched with a hyphen turned into an underscore, and with one put before a leading digit.
    EXPECT_EQ(indexOf(GridVariable::TMP), 1);
    EXPECT_EQ(indexOf(GridVariable::U_GWD), 2);
    EXPECT_EQ(indexOf(GridVariable::_4LFTX), 3);
    EXPECT_FALSE(indexOf(GridVariable::RH) || indexOf(GridVariable::Max));
    int position = 0;
    // Codes keep the kinds of level apart: 850 mb is 850 - 10,000, the surface is 100,000 with a
    // height above ground added to it, and a height above sea level stays as it is.
    for (const double code : {-9150, 100'000, 100'002, 1829, -19'996})
        EXPECT_EQ(definition.levelCodeAt(position++), code);
    EXPECT_TRUE(std::isnan(definition.levelCodeAt(position)));
    // 1,000,000,000 / 3600 is hour 277,777, and in 16 bits that leaves 277,777 - 4 x 65,536 =
    // 15,633.
    EXPECT_EQ(definition.timeIndex(1'000'000'000), 15633);

    auto* manyVariables = make<BaseArray>();
    manyVariables->resize(256);
    for (BaseDictionary* change : {Dict("time"_S, Array(0, 0, 0)), Dict("levels"_S, 1), Dict("area"_S, Array(0, 360)),
                                   Dict("variables"_S, manyVariables)}) {
        // Changing a copy leaves the description whole for the next round.
        auto* damaged = cast<BaseDictionary>(description->copy(ShareValues));
        damaged->addEntriesFromDictionary(change);
        EXPECT_FALSE(GridDefinition::parse(damaged)) << BaseObject::toString(change)->view();
    }
}

/// The service has three forecast times from noon on, and every tile but number 666. Each cell holds its tile's number.
class GriddedWeather : public testing::Test {
protected:
    using enum WeatherDataSource::MessageType;
    static constexpr GridVariable all = WeatherDataSource::allVariables, temperature = GridVariable::TMP;
    // Forecast times are numbered by the hour in 16 bits: noon is hour 536,412, which wraps to
    // 12,124.
    static constexpr uint16_t noonIndex = noon / hour % 65536;

    GriddedWeather() {
        StoragePaths::setPathForKey(str(folder.path()), "vsk_sp_path_key_documents"_S);
        settings.set("VoskelZorvetURL"_S, server.url("/zorvet"));
        server.recordRequests();
        server.serve("/zorvet", [](const HttpServer::Request& request) -> HttpServer::Response {
            if (request.path == "/zorvet?format=def&compr=1")
                return {.body = std::string("[0,") + definitionText + "]"};
            // Level 99 is not among the five of the definition, so no tile of it may turn up in
            // the cache.
            if (request.path == "/zorvet?format=levels&compr=1&srcid=1")
                return {.body = R"({"updated": 1931083200, "times": [1931083200, 1931086800, 1931090400],
                                    "complete": {"1": [0, 2, 3, 99], "2": [1]}})"};
            return {.body = tilesFor(request.body)};
        });
    }
    ~GriddedWeather() override {
        // The thread has to end before the clock offset and the path that it works with are reset.
        if (source) source->stopThread();
        clockLead = 0;
        StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_documents"_S);
    }

    static std::string tilesFor(const std::string& form) {
        // The service's clock runs behind ours by clockLead, and the tile times in the answer are
        // offsets from it.
        const auto now = static_cast<uint32_t>(BaseDate::currentTime()) - clockLead;
        std::vector<PackedTile> tiles;
        // A run is written as first and last number with a hyphen, or as a single number, for
        // which both ends are the same.
        for (BaseString* run : *str(form.substr(form.rfind('=') + 1))->componentsSeparatedByString(","_S)) {
            auto* ends = run->componentsSeparatedByString("-"_S);
            for (int64_t id = ends->longLongAtIndex(0); id <= ends->longLongAtIndex(ends->count() - 1); ++id) {
                // From the lowest bit up, an id holds the tile in 16 bits, the level in 8, the
                // variable in 8 and the hour above them.
                const GridTileId asked{static_cast<uint16_t>(id), static_cast<uint8_t>(id >> 16),
                                       static_cast<uint8_t>(id >> 24)};
                const int64_t time = noon + ((id >> 32) - noonIndex) * hour;
                if (asked.tile != 666)
                    tiles.push_back(
                        {.id = asked, .timeOffset = static_cast<int32_t>(time - now), .reference = asked.tile});
            }
        }
        const auto bytes = answerWith(tiles, now);
        return {bytes.begin(), bytes.end()};
    }

    /// Also in place of a running source.
    void start(double tileSide = 2.5) {
        const BaseAutoreleaseInstance pool;  // lets go of the file
        if (source) source->stopThread();
        source = nullptr;
        source = makeRetained<WeatherDataSource>(1, tileSide, tileSide);
        settle();
    }
    /// Until the source has done all that there is to do at this time.
    void settle() {
        // No test enables ABSV, so the message changes nothing, but it gives the source a reason
        // to act on a clock that has just been advanced.
        source->postMessage(Disable, GridVariable::ABSV);
        ASSERT_TRUE(eventually([&] { return source->isIdle(); }));
    }
    /// The temperature at 850 mb, at noon.
    void askFor(BaseArray* tiles) {
        source->postMessage(SetPosition, all, Dict("tiles"_S, tiles));
        source->postMessage(SetTime, all, Dict("min"_S, noon, "max"_S, noon));
        // Codes up to 0 take in the level of 850 mb at -9150 and leave out the surface at 100,000.
        // The Enable without a variable switches on the requester as a whole; until then nothing
        // is fetched for it.
        source->postMessage(SetLevel, all, Dict("max"_S, 0));
        source->postMessage(Enable, temperature);
        source->postMessage(Enable);
        settle();
    }
    SQLWrapper* cache() { return SQLWrapper::open(str(folder.path("zorvet_cache_1.db")), SQLMode::ReadWrite); }
    std::vector<int64_t> stored() {
        const BaseAutoreleaseInstance pool;
        auto* numbers = make<BaseTypedArray<BaseNumber>>();
        // Ordering by id sorts by hour, then variable, level and tile, which is the order the
        // tests expect.
        cache()->executeQuery("SELECT id FROM zorvet WHERE data NOTNULL ORDER BY id"_S, numbers);
        std::vector<int64_t> identifiers;
        for (BaseNumber* number : *numbers) identifiers.push_back(number->longLongValue());
        return identifiers;
    }
    static int64_t idOf(uint16_t tile, uint8_t level = 0, uint8_t variable = 1, int hours = 0) {
        return GridTileId{tile, level, variable, static_cast<uint16_t>(noonIndex + hours)}.packed();
    }
    std::size_t requests() const { return server.requests("/zorvet").size(); }

    static inline uint32_t clockLead = 0;  ///< seconds that our clock is ahead of the service's
    SteppedClock clock{noon};
    const TemporaryFolder folder;
    ChangedSettings settings;
    SampleServer server;
    Retained<WeatherDataSource> source;
};

TEST_F(GriddedWeather, ATileIsFetchedAndItsGridRead) {
    const auto news = makeRetained<Heard>(notification::griddedWeatherArrived);
    start();
    askFor(Array(42));
    EXPECT_EQ(news->all->count(), 1u);

    BaseBuffer *header = nullptr, *data = nullptr;
    ASSERT_TRUE(cache()->executeQuery("SELECT imgHeader, data FROM zorvet WHERE id = ?"_S, idOf(42), &header, &data));
    ASSERT_EQ(header->length(), 16u);
    const Zorvet::TileHeader packing(std::span<const uint8_t, 16>(header->bytes(), 16));
    EXPECT_EQ(Zorvet::decodeTile({data->bytes(), data->length()}, columns, rows, packing)->at(rows - 1, columns - 1),
              42);
    // Four more rows would need planes of 16 bytes instead of 12, so the data does not fit that
    // grid and there is nothing to return.
    EXPECT_EQ(Zorvet::decodeTile({data->bytes(), data->length()}, columns, rows + 4, packing), nullptr);
}

TEST_F(GriddedWeather, RequestsNameRunsOfTilesAndAtMostAHundred) {
    start();
    source->postMessage(DownloadTiles, all, Dict("request"_S, Array(5, 6, 7, 9, 12, 13)));
    settle();
    EXPECT_EQ(server.requests("/zorvet").back().body, "format=tiles&twidth=2.5&theight=2.5&compr=1&tileid=5-7,9,12-13");

    // Of the 130 tiles a hundred go out first, and the last request holds the remaining 30,
    // numbers 100 to 129.
    auto* tiles = make<BaseArray>();
    for (int tile = 0; tile < 130; ++tile) tiles->addObject(boxed(tile));
    askFor(tiles);
    EXPECT_THAT(server.requests("/zorvet").back().body,
                EndsWith("=" + std::to_string(idOf(100)) + "-" + std::to_string(idOf(129))));
}

TEST_F(GriddedWeather, EachRequesterGetsWhatItSetForAVariableOrElseForAll) {
    start();
    source->postMessage(SetPosition, all, Dict("tiles"_S, Array(1)));
    // Times this small count from now, so 1 to 3600 s takes in the forecast one hour after noon
    // but not the one at noon.
    source->postMessage(SetTime, all, Dict("min"_S, 1, "max"_S, hour));
    // Temperature gets a level setting of its own, codes from 0 up, which leaves levels 2 and 3 of
    // its finished ones. U_GWD has its own tile but takes the time from the common settings, and
    // RH is not in the definition, so nothing is stored for it.
    source->postMessage(SetLevel, temperature, Dict("min"_S, 0));
    source->postMessage(SetPosition, GridVariable::U_GWD, Dict("tiles"_S, Array(2)));
    for (const auto variable : {temperature, GridVariable::U_GWD, GridVariable::RH})
        source->postMessage(Enable, variable);
    settle();
    EXPECT_THAT(stored(), testing::IsEmpty());

    source->postMessage(Enable);
    // Requesters are told apart by their thread, so the same kind of messages from another one add
    // tile 9 and leave the settings made above as they are.
    struct Other final : BaseObject, BaseThread {
        void threadMethod() override { serveCalls(); }
    };
    const auto other = makeRetained<Other>();
    std::atomic<bool> hasAsked = false;
    other->startThread();
    other->runOnThread([&] {
        askFor(Array(9));
        hasAsked = true;
    });
    ASSERT_TRUE(eventually([&] { return hasAsked.load(); }));
    EXPECT_THAT(stored(), ElementsAre(idOf(9), idOf(1, 2, 1, 1), idOf(1, 3, 1, 1), idOf(2, 1, 2, 1)));
}

TEST_F(GriddedWeather, TilesAreRenewedEachHourAndDroppedAfterSix) {
    LoggedMessages log(LogLevel::Warning);
    start();
    askFor(Array(1, 2, 666));
    // Tile 2 is no longer wanted from here on: it stays in the cache but is not renewed.
    askFor(Array(1, 666));
    EXPECT_EQ(log.count("Asked for 3 tiles, got 2"), 1);

    const std::size_t before = requests();
    clock.advance(hour + 1);
    settle();
    // A second round at the same time must not send anything more.
    settle();
    EXPECT_EQ(requests(), before + 4) << "the definition, the levels, the missing tile and the old one, each once";
    EXPECT_THAT(server.requests("/zorvet").back().body, EndsWith("=" + std::to_string(idOf(1))));
    EXPECT_THAT(stored(), ElementsAre(idOf(1), idOf(2)));
    // It is now six hours and a second since tile 2 came, so it is dropped; tile 1 was renewed
    // five hours ago and stays.
    clock.advance(5 * hour);
    settle();
    EXPECT_THAT(stored(), ElementsAre(idOf(1)));
}

TEST_F(GriddedWeather, TheListOfForecastsIsRenewedEachHourAlsoByAClockThatIsWrong) {
    // The service's tile answers are six hours behind our clock. The list must still be good for
    // one hour of our own time: one request at the start, one after the hour, and none in the
    // round after that.
    clockLead = 6 * hour;
    start();
    askFor(Array(1));
    clock.advance(hour + 1);
    settle();
    settle();
    EXPECT_EQ(std::ranges::count(server.requests("/zorvet"), "/zorvet?format=levels&compr=1&srcid=1",
                                 &HttpServer::Request::path),
              2);
}

TEST_F(GriddedWeather, TilesOfAnotherDescriptionAreReplaced) {
    start();
    askFor(Array(1));
    server.serve("/zorvet", [](const HttpServer::Request& request) -> HttpServer::Response {
        // VIS is inserted at the front, which moves TMP from index 1 to 2. Under the new
        // definition the cached tile's variable 1 means NEW, so the tile has to go and be fetched
        // again under its new number.
        if (request.path.ends_with("format=def&compr=1"))
            return {.body = "[0," +
                            std::string(definitionText)
                                .replace(std::string_view(definitionText).find("{\"abbr"), 0, "{\"abbr\": \"VIS\"}, ") +
                            "]"};
        if (request.path.ends_with("srcid=1"))
            return {.body = R"({"updated": 1931083200, "times": [1931083200], "complete": {"2": [0]}})"};
        return {.body = tilesFor(request.body)};
    });
    clock.advance(hour + 1);
    settle();
    settle();
    EXPECT_THAT(stored(), ElementsAre(idOf(1, 0, 2)));
}

TEST_F(GriddedWeather, AListThatRepeatsItselfIsWalkedOnce) {
    server.serve("/zorvet", [](const HttpServer::Request& request) -> HttpServer::Response {
        if (request.path.ends_with("format=def&compr=1")) return {.body = std::string("[0,") + definitionText + "]"};
        if (!request.path.ends_with("srcid=1")) return {.body = tilesFor(request.body)};
        std::string times = "1931083200", levels = "0";
        // Walking 50,001 times with as many levels would make 2,500 million pairs, far more than
        // settle() could wait for, though they all name the same forecast.
        for (int i = 0; i < 50'000; ++i) {
            times += ",1931083200";
            levels += ",0";
        }
        return {.body = R"({"updated": 1931083200, "times": [)" + times + R"(], "complete": {"1": [)" + levels + "]}}"};
    });
    start();
    askFor(Array(1));
    EXPECT_THAT(stored(), ElementsAre(idOf(1)));
}

TEST_F(GriddedWeather, AFailingServiceIsAskedAgainAfterGrowingPauses) {
    server.setFault("/zorvet", SampleServer::Fault::WebPage);
    start();
    // The first pause is 10 s and the second 20: after 9 s there is still one request, after 11
    // the second, 19 s later nothing new, and after 21 the third. The 41 s further down get past
    // the next pause.
    for (const auto& [seconds, expected] : {std::pair{9, 1u}, {2, 2u}, {19, 2u}, {2, 3u}}) {
        clock.advance(seconds);
        settle();
        EXPECT_EQ(requests(), expected);
    }
    server.setFault("/zorvet", SampleServer::Fault::None);
    clock.advance(41);
    settle();

    server.setFault("/zorvet", SampleServer::Fault::BrokenLink);
    askFor(Array(1));
    EXPECT_THAT(stored(), testing::IsEmpty());
    server.setFault("/zorvet", SampleServer::Fault::None);
    // Eleven seconds are enough again, so the success in between has set the pause back to its
    // first length.
    clock.advance(11);
    settle();
    EXPECT_THAT(stored(), ElementsAre(idOf(1)));
}

TEST_F(GriddedWeather, AnotherVersionOfTheFormatIsNotStored) {
    start();
    // The definition and the list were fetched by start(), so this handler has to answer tile
    // requests alone. The first byte of an answer is the format version.
    server.serve("/zorvet", [](const HttpServer::Request& request) {
        return HttpServer::Response{.body = tilesFor(request.body).replace(0, 1, "\4")};
    });
    LoggedMessages log(LogLevel::Error);
    askFor(Array(1));
    EXPECT_EQ(log.count("Format version mismatched between server (4) and client (3)"), 1);
    EXPECT_THAT(stored(), testing::IsEmpty());
}

TEST_F(GriddedWeather, TheCacheOutlastsARestartUnlessTheTileSizeChanges) {
    start();
    askFor(Array(1));
    source->requestStop();
    EXPECT_TRUE(eventually([&] { return source->isFinished(); }));

    std::size_t before = requests();
    // With the same tile size and an unchanged clock, the new source finds the definition, the
    // list and the tile in the cache and sends nothing.
    start();
    askFor(Array(1));
    EXPECT_EQ(requests(), before);

    server.setFault("/zorvet", SampleServer::Fault::BrokenLink);
    // Seven hours are more than the six a tile lasts, but as long as no answer comes from the
    // service the old tile is kept.
    clock.advance(7 * hour);
    start();
    askFor(Array(1));
    EXPECT_THAT(stored(), ElementsAre(idOf(1))) << "it is the clock that may be wrong";
    server.setFault("/zorvet", SampleServer::Fault::None);
    before = requests();
    // With another tile size the same numbers mean other areas, so the cache is emptied. The two
    // requests are for the definition and the list.
    start(5);
    EXPECT_THAT(stored(), testing::IsEmpty());
    EXPECT_EQ(requests(), before + 2);
}

}  // namespace

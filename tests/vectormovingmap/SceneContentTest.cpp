/*
 * Feeds results of render data to a SceneContent, draws the scene off screen and checks the
 * pixels, the layers' lists and what a pick returns. Each call of show is a complete new result:
 * what it repeats stays, what it lacks goes, and what is new is added before the frame is drawn.
 * The helpers make surfaces, lines, areas and icons from pixel positions, with y counting upward
 * from the lower edge of a picture of 256 by 256. Since they make new objects each time, the tests
 * also show that content is recognised by what it holds and not by its address.
 */
#include "core/objects/WeakRefObject.h"
#include "core/values/Base64.h"
#include "fixtures/ScenePicture.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectorengine/data/VectorEngine2DTileData.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectormovingmap/drawing/SceneContent.h"

namespace {

using Picture = ScenePicture;
constexpr ColorRGBA red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1}, transparent{};
constexpr VEDataKind kind = VEDataKind::kTestLayer;

/// Hands results to the content of a scene with the layers 1 and 2, which don't fade.
class TakeOver : public SceneOffScreen {
protected:
    void SetUp() override {
        SceneOffScreen::SetUp();
        // The content works on the scene that the base's SetUp has made, and is given up before
        // the base's TearDown.
        content.emplace(scene);
        setLayers(VEFadeMode::kNone);
    }
    void TearDown() override {
        content.reset();
        SceneOffScreen::TearDown();
    }

    void setLayers(VEFadeMode transition, std::optional<VectorEngineLayerData::DistanceFade> fade = {}) {
        // Layers are described through the same takeOver as the results, under a key of their own.
        // Only layer 1 gets the fade by distance.
        content->takeOver(Dict("layers"_S, Array(make<VectorEngineLayerData>(uint8_t{1}, transition, fade),
                                                 make<VectorEngineLayerData>(uint8_t{2}, transition))));
    }
    /// A result of these objects.
    Picture show(std::initializer_list<BaseObject*> objects) {
        auto* result = make<BaseDictionary>();
        // The count is taken before the insertion, so the keys run 0, 1, 2 and each object is
        // alone in its array. An empty list makes an empty result, which clears the layers.
        for (BaseObject* object : objects) result->setObjectForKey(Array(object), boxed(result->count()));
        uploadedPolygons = content->takeOver(result).count;
        return frame();
    }
    VERenderGroup3D* layer(int32_t number) { return scene->getRenderGroup3D(formatted("layer_%d", number)); }

    // Render data, placed by pixels of the picture

    VectorEngineSurfaceData* square(float x, float y, const ColorRGBA& color, int64_t textureId = noIdentifier,
                                    uint8_t onLayer = 1) {
        // A square of 20 pixels around the given point, its texture coordinates running from 0 to
        // 1 across it.
        const VETexturedVertex corners[] = {{placeAt(x - 10, y - 10), {0, 0}},
                                            {placeAt(x + 10, y - 10), {1, 0}},
                                            {placeAt(x + 10, y + 10), {1, 1}},
                                            {placeAt(x - 10, y + 10), {0, 1}}};
        // Two triangles that share the diagonal from corner 0 to corner 2.
        const uint32_t triangles[] = {0, 1, 2, 0, 2, 3};
        return VectorEngineSurfaceData::create(0, color, corners, triangles, onLayer, kind, noIdentifier, textureId);
    }
    VectorEngineStyledLineData* styledLine(float y, bool hasBorderOnBothSides) {
        const VectorEngineStyledLineData::Point points[] = {{placeAt(20, y), 0}, {placeAt(230, y), 0.01f}};
        auto* line = VectorEngineStyledLineData::create(0, points, twoPoints, 1, kind, noIdentifier);
        line->setLine(10, red, nullptr, true);
        line->setBorder(6, green, nullptr, true, hasBorderOnBothSides);
        return line;
    }
    /// Blue squares of 60 pixels, by their lower left corners, whose ids count from 100.
    VectorEngineStyledPolygonData* areas(std::initializer_list<VEVector2> corners, BaseString* label = nullptr) {
        using Data = VectorEngineStyledPolygonData;
        auto* polygons = make<Data::Polygons>();
        auto* ids = make<Data::FeatureIds>();
        for (const auto [x, y] : corners) {
            // The count is read before the id is added: the first square gets 100, the second 101.
            ids->addObject(BaseNumber::numberWithInteger(100 + ids->count()));
            // The first corner is repeated at the end to close the ring.
            polygons->addObject(make<Data::Polygon>(std::initializer_list<VEVector3>{
                placeAt(x, y), placeAt(x + 60, y), placeAt(x + 60, y + 60), placeAt(x, y + 60), placeAt(x, y)}));
        }
        auto* data = make<Data>(0, uint8_t{1}, kind, polygons, ids, nullptr, 0);
        data->setFilling(blue, nullptr);
        data->setOutline(2, red, nullptr, true);
        // An area gets either a label on its outline or a green border, not both. The test on
        // areas relies on this to tell the label's white from a border.
        if (label)
            data->setOutlineLabel(label, "OpenSans-Bold.ttf"_S, 12, 0, opaqueWhite, transparent, red);
        else
            data->setBorder(8, green, nullptr, true, false);
        // A single entry goes in, so the first of the merged array is the one wanted.
        return Data::mergeAll(Array(data))->objectAtIndex(0);
    }
    // A size of NAN asks for the default. The 7 is the identifier that a pick returns.
    VectorEnginePointData* icon(BaseString* key, float size) {
        return make<VectorEnginePointData>(0, placeAt(128, 128), VEVector2{0, 0}, key, size, 0.0, false, uint8_t{1},
                                           kind, 7);
    }

    // Points per line: one line of two points.
    static constexpr uint32_t twoPoints[] = {2};
    std::optional<SceneContent> content;
    uint32_t uploadedPolygons = 0;
};

/// An image file in Base64 whose upper half is red, and whose lower half is green.
BaseString* encodedIcon() {
    BaseImage* image = BaseImage::imageWithSize(8, 8, 4);
    for (uint32_t y = 0; y < 8; ++y)
        std::fill_n(image->pixelRow(y), 8, y < 4 ? ImagePixel{255, 0, 0, 255} : ImagePixel{0, 255, 0, 255});
    return base64EncodeBuffer(BaseImage::encodedImageData(image, BaseImage::PNG));
}

}  // namespace

TEST_F(TakeOver, KeepsWhatIsOnScreenDropsWhatIsGoneAndPassesOverUnknownLayers) {
    show({square(50, 50, red), square(100, 50, green), areas({{100, 100}})});
    // Retained, so that its address can't be given to a new object after a release, which would
    // make the later comparison pass wrongly.
    const Retained<VERenderObject> first = layer(1)->overlaySolidList.objects()[0];
    EXPECT_EQ(uploadedPolygons, 1u);

    // Of the first result the red square and the area are repeated, the green square is missing
    // and a blue one is new. Layer 9 doesn't exist, and a string isn't render data; neither may
    // disturb the rest.
    const Picture picture = show({square(50, 50, red), square(150, 50, blue), areas({{100, 100}}),
                                  square(200, 50, red, noIdentifier, 9), "other"_S});
    EXPECT_EQ(layer(1)->overlaySolidList.objects()[0].get(), first.get());
    // The area was uploaded with the first result, so the equal one that came now needs no new
    // upload.
    EXPECT_EQ(uploadedPolygons, 0u);
    EXPECT_EQ(picture.at(50, 50), Picture::red);
    EXPECT_EQ(picture.at(100, 50), Picture::black);
    EXPECT_EQ(picture.at(150, 50), Picture::blue);
    EXPECT_EQ(picture.at(200, 50), Picture::black);
}

TEST_F(TakeOver, ANewSurfaceFindsATextureThatCameWithAnEarlierResult) {
    // A single green texel, so the whole square turns green wherever the texture is sampled.
    const uint8_t texel[] = {0, 255, 0, 255};
    show({square(50, 50, opaqueWhite, 5), VectorEngineTextureData::createRGBA(5, 1, 1, texel)});
    // The texture isn't sent again, but the square that stays still uses it. That keeps it for the
    // new square in the next result.
    show({square(50, 50, opaqueWhite, 5)});
    EXPECT_EQ(show({square(100, 50, opaqueWhite, 5)}).at(100, 50), Picture::green);
    // With the last square gone nothing uses texture 5, so a later surface naming it can't find
    // it.
    show({});
    EXPECT_NE(show({square(100, 50, opaqueWhite, 5)}).at(100, 50), Picture::green) << "unused, it has gone";
}

TEST_F(TakeOver, PaintsTheFlatContentOfEachTileIntoAPictureOfItsOwn) {
    const auto flatTile = [this](float x, const ColorRGBA& color) {
        auto* tile = make<TileCubic>(toDouble(placeAt(x, 128)).toCubic(anyFace), 8);
        const BaseNewRectT<double> bounds = tile->faceRect();
        const auto size = static_cast<float>(bounds.x1 - bounds.x0);
        // Tile content is given in coordinates of the cube's face, so the point is projected onto
        // the face of this very tile.
        const CubicGeoPointT<float> middle = placeAt(x, 128).toCubic(tile->face);
        // The triangle reaches a tenth of the tile's side from its middle and leaves the rest to
        // the tile's blue background.
        const float reach = size / 10;
        const VEVector2 corners[] = {
            {middle.u - reach, middle.v - reach}, {middle.u + reach, middle.v - reach}, {middle.u, middle.v + reach}};
        const uint32_t triangle[] = {0, 1, 2};
        auto* surfaces = make<VectorEngine2DTileData::Surfaces>();
        surfaces->addObject(VectorEngine2DSurfaceData::create(0, color, corners, triangle));
        const VERect rect{static_cast<float>(bounds.x0), static_cast<float>(bounds.y0), size, size};
        return make<VectorEngine2DTileData>(rect, tile, surfaces, nullptr, blue, uint8_t{1});
    };
    // If the two tiles shared one painted picture, both triangles would show the same colour.
    const Picture picture = show({flatTile(60, red), flatTile(200, green)});
    picture.keepAs("flat tiles");
    EXPECT_EQ(picture.at(60, 128), Picture::red);
    EXPECT_EQ(picture.at(200, 128), Picture::green);
    EXPECT_GT(picture.ink(Picture::Blue).amount, 5000);

    auto* northEast = make<TileOrbelk>(BaseGeoPoint{8.5, 47.5}, 16);
    // This tile has no surfaces, just its background. Its rectangle, one degree wide and high from
    // 8 east and 47 north, begins in the middle of the picture, so it fills the upper right
    // quarter from 128 to 256.
    const Picture quarter =
        show({make<VectorEngine2DTileData>(VERect{8, 47, 1, 1}, northEast, nullptr, nullptr, green, uint8_t{1})});
    EXPECT_EQ(quarter.ink(Picture::Green).box, (BaseNewRectT<float>{128, 128, 256, 256}));
}

TEST_F(TakeOver, LinesHaveTheirBordersAroundOrBesideThem) {
    const VEVector3 ends[] = {placeAt(20, 200), placeAt(230, 200)},
                    hairEnds[] = {placeAt(20, 240.5f), placeAt(230, 240.5f)};
    auto* simple = VectorEngineSimpleLineData::create(0, ends, twoPoints, 1, kind, noIdentifier);
    simple->setLine(10, red);
    simple->setBorder(6, green);
    const uint32_t pair[] = {0, 1};
    const Picture picture = show({simple, styledLine(128, true), styledLine(50, false),
                                  VectorEngineLineListData::create(0, 3, blue, hairEnds, pair, 1, kind, noIdentifier)});
    picture.keepAs("lines");
    // The line reaches 5 pixels to either side and its border 6 more, up to 11. So y + 9 is still
    // green and y + 12 is black.
    for (const uint32_t y : {200u, 128u}) {
        for (const uint32_t inside : {y - 4, y + 3}) EXPECT_EQ(picture.at(128, inside), Picture::red) << inside;
        for (const uint32_t border : {y - 10, y + 9}) EXPECT_EQ(picture.at(128, border), Picture::green) << border;
        EXPECT_EQ(picture.at(128, y + 12), Picture::black);
    }
    // With a border on one side the two lie beside each other along y = 50: the line covers the 10
    // pixels above, the border the 6 below, down to 44.
    EXPECT_EQ(picture.at(128, 58), Picture::red) << "on the left";
    EXPECT_EQ(picture.at(128, 46), Picture::green);
    EXPECT_EQ(picture.at(128, 42), Picture::black);
    EXPECT_EQ(picture.at(128, 240), Picture::blue);
}

TEST_F(TakeOver, AreasHaveABorderInsideOrALabelOnTheirOutlineAndArePickedOneByOne) {
    const Picture picture = show({areas({{20, 20}, {120, 20}}), areas({{100, 150}}, "CTR"_S)});
    picture.keepAs("areas");
    // Goes outward through the left edge at x = 20: filling at 50, border at 25, outline at 19 and
    // nothing at 16.
    EXPECT_EQ(picture.at(50, 50), Picture::blue);
    EXPECT_EQ(picture.at(25, 50), Picture::green);
    EXPECT_EQ(picture.at(19, 50), Picture::red);
    EXPECT_EQ(picture.at(16, 50), Picture::black);
    // The squares with a green border end at y = 80, so green above 150 can only come from the
    // label.
    EXPECT_GT(picture.ink(Picture::Green).box.y1, 150) << "the label's white";

    // Both squares are in one merged object, yet the pick has to name the one that was hit: 150
    // lies in the second, from 120 to 180. At 100 it falls into the gap.
    auto* hits = scene->pick({150, 50});
    ASSERT_EQ(hits->count(), 1u);
    EXPECT_EQ(hits->objectAtIndex(0)->identifier, 101);
    EXPECT_EQ(hits->objectAtIndex(0)->category, kind);
    EXPECT_EQ(scene->pick({100, 50})->count(), 0u);
}

TEST_F(TakeOver, AnIconComesFromItsKeyOrIsAPlaceholderAndTurnsWithTheMapIfOriented) {
    MapTextures::prepareFor(Array(icon(encodedIcon(), NAN)));  // as a worker does
    const Picture upright = show({icon(encodedIcon(), NAN)});
    // At 40 pixels the icon covers 108 to 148 each way, so 146 is in its upper, red half, 109 in
    // its lower, green one, and 149 is outside.
    EXPECT_EQ(upright.at(128, 146), Picture::red);
    EXPECT_EQ(upright.at(109, 109), Picture::green);
    EXPECT_EQ(upright.at(128, 149), Picture::black) << "40 pixels by default";
    EXPECT_EQ(scene->pick({128, 128})->objectAtIndex(0)->identifier, 7);

    show({icon("no such icon.png"_S, 20)});
    // A key that leads to no image still has to yield a sprite.
    EXPECT_FALSE(layer(1)->sprites.isEmpty());

    // Turned by 90 degrees and oriented, the icon's red top points to the right, so red is
    // expected at x = 143.
    auto* pointingEast = make<VectorEnginePointData>(0, placeAt(128, 128), VEVector2{0, 0}, encodedIcon(), 40.0f, 90.0,
                                                     true, uint8_t{1}, kind, noIdentifier);
    EXPECT_EQ(show({pointingEast}).at(143, 128), Picture::red);
    scene->setCameraMatrix(scene->cameraMatrix() * VEMatrix4d::rotationZ(-90));  // east at the top
    // Only the camera has turned since the last result, so the sprite has to follow the map by
    // itself.
    EXPECT_EQ(frame().at(128, 143), Picture::red);
}

TEST_F(TakeOver, IconsOutliveANewStyleUntilEditsOfItsColoursHaveMadeTooMany) {
    MapTextures textures;
    // Each icon is asked for in a pool of its own, so that afterwards nothing but the textures
    // keeps it. The weak reference then tells whether they still do.
    const auto iconAfterReload = [&](int color) {
        const BaseAutoreleaseInstance pool;
        textures.styleReloaded();
        return Weak(textures.icon(formatted("airport@D2x.png|%08x", color)));
    };
    const Weak first = iconAfterReload(0);
    const auto isFirstKept = [&] {
        // Reading the weak reference may leave a temporary hold on the icon; the pool ends it with
        // the check.
        const BaseAutoreleaseInstance pool;
        return first.get() != nullptr;
    };
    iconAfterReload(1);
    EXPECT_TRUE(isFirstKept());
    // Brings the number of different keys to 500, far more than are kept. The test leaves open
    // where the limit lies.
    for (int color = 2; color < 500; ++color) iconAfterReload(color);
    EXPECT_FALSE(isFirstKept());
}

TEST_F(TakeOver, BothLabelsOfAPointGoToTheirOwnLayerAndStayThroughAReload) {
    const auto labelled = [this] {
        // Without a key and a size the point has no icon, just its two labels.
        auto* point = icon(nullptr, 0);
        point->setLabelFont(nullptr, 2);
        // The labels start 20 pixels above and below the point and are aligned to extend away from
        // it.
        point->setLabel("Above"_S, 16, {0, 20}, {0, -1}, red, transparent);
        point->setSecondLabel("Below"_S, 16, {0, -20}, {0, 1}, green, transparent);
        return point;
    };
    auto* text =
        make<VectorEngineTextData>(0, "Alone"_S, nullptr, 16, 2, blue, transparent, placeAt(40, 40),
                                   BaseVectorT<VETextAlignment>{0, 0}, VEVector2{0, 0}, uint8_t{2}, kind, noIdentifier);
    const Picture picture = show({labelled(), text});
    EXPECT_TRUE(layer(1)->labels.isEmpty());
    EXPECT_NEAR(picture.ink(Picture::Red).y, 153, 4);
    EXPECT_NEAR(picture.ink(Picture::Green).y, 97, 4);
    EXPECT_NEAR(picture.ink(Picture::Blue).x, 40, 4);
    // New but equal data has to give the identical picture, so the labels may neither vanish nor
    // begin to fade in again.
    EXPECT_TRUE(show({labelled(), text}) == picture);
}

TEST_F(TakeOver, ANameThatStaysGoesToWhereTheNewResultHasIt) {
    const auto nameAt = [this](float x) {
        return make<VectorEngineTextData>(0, "Zug"_S, nullptr, 16, 2, blue, transparent, placeAt(x, 40),
                                          BaseVectorT<VETextAlignment>{0, 0}, VEVector2{0, 0}, uint8_t{2}, kind,
                                          noIdentifier);
    };
    float x = 40;
    while (x < 200 && nameAt(x)->contentId() != nameAt(x + 3)->contentId()) ++x;
    ASSERT_LT(x, 200) << "no two places share an id";
    const double before = show({nameAt(x)}).ink(Picture::Blue).x;
    EXPECT_NEAR(show({nameAt(x + 3)}).ink(Picture::Blue).x, before + 3, 1);
}

TEST_F(TakeOver, NewLayersBeginEmptyAndFadeWithTheCamerasDistance) {
    show({square(50, 50, red)});
    // The square is already on the old layer 1; the new layer has to begin without it.
    setLayers(VEFadeMode::kCrossFade, {{100, 0.2f, 200, 0.8f}});
    // The cross-fade has only begun in the first frame, so nothing shows yet; 0.4 later the square
    // is there in full.
    EXPECT_EQ(show({square(50, 50, red)}).at(50, 50), Picture::black);
    EXPECT_EQ(frame(0.4).at(50, 50), Picture::red);
    content->fadeLayers(150, 1);
    // Halfway between 100 and 200 the target is halfway between 0.2 and 0.8, which is 0.5. The
    // first call moves the opacity only part of the way, from 1 to 0.75; the second, with a larger
    // step, reaches it and stops there.
    EXPECT_FLOAT_EQ(layer(1)->opacity, 0.75f);
    content->fadeLayers(150, 5);
    EXPECT_FLOAT_EQ(layer(1)->opacity, 0.5f);
    // Layer 2 was given no fade by distance and keeps its full opacity.
    EXPECT_EQ(layer(2)->opacity, 1);
}

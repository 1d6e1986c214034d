/*
 * Checks what the codec knows about message classes and how message objects compare, copy and
 * encode by that knowledge. The registry tests look up definitions, units and enumerations and
 * register small classes of their own, some with schemas that contradict their members. The
 * message tests then show that equality, copying and encoding go through the registered definition
 * and not through the C++ members alone. The codec is one shared instance, so the trial names must
 * not clash between tests.
 */
#include <thread>

#include "fixtures/LoggedMessages.h"
#include "vectordataengine/codec/ProtobufTest.h"

namespace {

using namespace protobuf::vocabulary;
using ProtobufRegistry = ProtobufTest;
using ProtobufMessages = ProtobufTest;

// The members stay the same while the schema is whatever text the test passes, so the two can be
// made to disagree.
template <FixedText Name, FixedText Schema>
struct WithSchema final : Message<WithSchema<Name, Schema>, Name> {
    PROTOBUF_FIELDS((flag, bool, 1)(count, uint32, 2));
    BaseString* getSchema() override { return str(Schema.text); }
};

// Each name yields a class of its own, which a test can register or leave unregistered.
template <FixedText Name>
struct Plain final : Message<Plain<Name>, Name> {
    PROTOBUF_FIELDS((count, uint32, 1));
};

TEST_F(ProtobufRegistry, LayoutFollowsTheRowsNotTheNumbers) {
    const auto& feature = codec->getDefinition("VectorTile.Feature#poly"_S);
    std::vector<int> offsets;
    for (const auto& [number, field] : feature.fields) offsets.push_back(field.offset);
    // The offsets come in the order in which the definition lists its fields. They do not rise
    // steadily, 80 being followed by 64 and 48, because memory follows the rows of the
    // declaration. The eight bytes from offset 80 end at the size, 88.
    EXPECT_EQ(offsets, (std::vector{32, 36, 40, 44, 56, 72, 80, 64, 48}));
    EXPECT_EQ(feature.size, 88u);
    EXPECT_EQ(sizeof(VectorTile::Feature), 88u);
    EXPECT_STREQ(make<Aero::Mora>()->getSchema()->utf8(),
                 "[\n[\"label\",\"string\",1,0],\n[\"safe_altitude\",\"float_m\",2,0],\n]");
}

TEST_F(ProtobufRegistry, UnitsOfTheTypesBecomeKinds) {
    // The result of fieldNamed is dereferenced unchecked, so only existing fields may be asked
    // for.
    const auto kindOf = [&](BaseString* message, BaseString* field) {
        return codec->getDefinition(message).fieldNamed(field)->second.unitKind;
    };
    EXPECT_EQ(kindOf("Aero.Waypoint"_S, "elevation"_S), unitKind::Distance);
    EXPECT_EQ(kindOf("Aero.Waypoint"_S, "mag_dec"_S), unitKind::Angle);
    EXPECT_EQ(kindOf("Aero.Airspace"_S, "frequency"_S), unitKind::Frequency);
    EXPECT_EQ(kindOf("Aero.Threshold"_S, "lda"_S), unitKind::Scalar);
}

TEST_F(ProtobufRegistry, SchemaThatDoesNotFitItsMembersIsRefused) {
    LoggedMessages log;
    // The first schema names a type that does not exist, the second gives count 64 bits where the
    // member has 32, and the third is no array. The first two leave no definition at all, the
    // third one without fields.
    codec->registerClasses<WithSchema<"Trial.Unknown", R"([["flag","boolean",1,0]])">,
                           WithSchema<"Trial.Wider", R"([["flag","bool",1,0],["count","uint64",2,0]])">,
                           WithSchema<"Trial.NoArray", "{}">>();
    EXPECT_EQ(log.count("Unknown type 'boolean' of Trial.Unknown.flag"), 1);
    EXPECT_EQ(log.count("Trial.Wider.count has no member"), 1);
    // findDefinition answers null for an unknown name, where getDefinition throws.
    EXPECT_EQ(codec->findDefinition("Trial.Unknown"_S), nullptr);
    EXPECT_EQ(codec->findDefinition("Trial.Wider"_S), nullptr);
    EXPECT_TRUE(codec->getDefinition("Trial.NoArray"_S).fields.empty());
}

TEST_F(ProtobufRegistry, UnknownNameIsThrownWithoutItsSuffix) {
    try {
        codec->getDefinition("Trial.Nobody#line"_S);
        FAIL();
    } catch (const BaseException& exception) {
        // The part from # on is cut off before the lookup, so the error names only the message.
        EXPECT_EQ(textOf(exception.info), R"({error:"Unknown message name",type:"Trial.Nobody"})");
    }
}

TEST_F(ProtobufRegistry, EnumerationsAreFoundByTheirNamesAndByTheirFields) {
    // An enumeration is found by its own name or by message and field, and both lead to the same
    // numbers.
    for (BaseString* name : {"VectorTile.ShapeType"_S, "VectorTile.Section.shapeType"_S})
        EXPECT_EQ(codec->enumerationForName(name).convert("OutlinedPolygons"_S), 3);
    EXPECT_EQ(codec->enumerationForName("VectorTile.Tile.face"_S).numberForName("Point"_S), nullptr);
}

TEST_F(ProtobufRegistry, ClassesMayBeRegisteredWhileOthersDecode) {
    // The thread registers Point again and again while the loop below decodes that very class. The
    // jthread joins when the test ends, so it cannot outlive the fixture that it captures.
    std::jthread registering([this] {
        for (int i = 0; i < 200; ++i) codec->registerClasses<Plain<"Trial.Late">, VectorTile::Point>();
    });
    // 08 is field 1 as a varint, and the zigzag value 2 stands for 1.
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(parseProtobufMessage<VectorTile::Point>(bytesOfHex("08 02"))->x, 1);
}

TEST_F(ProtobufMessages, UnregisteredClassHasNoFields) {
    // No test may register this name, or the expectations below fail.
    auto* message = parseProtobufMessage<Plain<"Trial.Never">>(bytesOfHex("08 05"));
    EXPECT_EQ(message->count, 0u);
    message->count = 7;
    // Without a definition the 7 is neither written nor compared; only copying reports the missing
    // class.
    EXPECT_EQ(serializeProtobufMessage(message)->length(), 0u);
    EXPECT_TRUE(message->isEqual(make<Plain<"Trial.Never">>()));
    EXPECT_EQ(errorOf([&] { message->copy(CopyValues); }), "Unknown message name");
}

TEST_F(ProtobufMessages, EmptyEqualsAbsentButZeroHasASign) {
    auto *a = make<Trial::Scalars>(), *b = make<Trial::Scalars>();
    // Empty text, empty bytes and a message without values count the same as null.
    a->text = ""_S;
    a->data = bytesOf("");
    a->inner = make<VectorTile::Point>();
    EXPECT_TRUE(a->isEqual(b));
    a->inner->y = 5;
    EXPECT_FALSE(a->isEqual(b));
    EXPECT_EQ(textOf(a), "{inner:{y:5}}");
    a->inner = nullptr;
    // With == the two zeros would be equal, so the comparison has to tell them apart in another
    // way.
    a->metres = -0.0f;
    EXPECT_FALSE(a->isEqual(b));

    auto* line = make<VectorTile::Line>();
    line->outline = make<DynamicArray<signed char>>();
    EXPECT_TRUE(line->isEqual(make<VectorTile::Line>()));
    // Both are empty, but the class counts too.
    EXPECT_FALSE(line->isEqual(make<VectorTile::PolyLine>()));
}

TEST_F(ProtobufMessages, CopySharesItsObjectsOnlyWhenAsked) {
    // 08 03 sets face to 3. Inside field 6 lies one line whose x is the run 02 04, so 1 and 2.
    auto* feature = parseProtobufMessage<VectorTile::Feature>(bytesOfHex("08 03  32 06 0a 04 0a 02 02 04"));
    auto* shallow = cast<VectorTile::Feature>(feature->copy(ShareValues));
    auto* deep = cast<VectorTile::Feature>(feature->copy(CopyValues));
    EXPECT_TRUE(shallow->isEqual(feature) && deep->isEqual(feature));

    // The shallow copy shares the array and sees the third number, while the deep one keeps its
    // two.
    feature->polyline->lines->objectAtIndex(0)->x->add(9);
    EXPECT_TRUE(shallow->isEqual(feature));
    EXPECT_EQ(deep->polyline->lines->objectAtIndex(0)->x->count(), 2u);
    EXPECT_EQ(deep->face, 3u);
}

}  // namespace

/*
 * Pins down how the decoder treats valid, odd, damaged and random bytes. Most rules are checked on
 * two paths, into message objects and into dictionaries, which are expected to agree except where
 * a test shows a difference. Other tests cover the callback that may refuse a value, the reading
 * of a single field, and masks that pick fields from the encoded bytes. The last test mutates
 * messages at random and holds both paths against each other.
 */
#include <random>

#include "core/containers/BaseSet.h"
#include "vectordataengine/codec/ProtobufTest.h"

namespace {

using ProtobufDecoding = ProtobufTest;

TEST_F(ProtobufDecoding, InstancesAndDictionariesAgreeOnTheRules) {
    // The column again holds what decoding and encoding must give. For the narrow field, 90 01 is
    // the tag of field 18 and 81 02 is 257, of which uint8 keeps 1. For the rest of a run, six
    // bytes of floats hold one whole number, and the other two bytes are dropped. A bool of 80 02
    // is 256 and must become true, although its low byte is 0.
    const struct {
        const char* rule;
        BaseString* message;
        const char *bytes, *again;
    } cases[] = {
        {"the later value wins", "Trial.Scalars"_S, "08 01  62 01 41  08 02  62 01 42", "08 02  62 01 42"},
        {"a later message replaces the first", "Trial.Scalars"_S, "72 02 08 02  72 02 10 04", "72 02 10 04"},
        {"the schema says how to read, not the tag", "Trial.Scalars"_S, "0d 07", "08 07"},
        {"any number is true", "Trial.Scalars"_S, "38 80 02", "38 01"},
        {"narrow fields keep the low bits", "Trial.Scalars"_S, "90 01 81 02", "90 01 01"},
        {"an enumeration keeps a value without a name", "Trial.Scalars"_S, "40 63", "40 63"},
        {"unknown fields are passed over", "VectorTile.Point"_S,
         "18 ff 01  21 0000000000000000  2a 01 08  35 00000000  10 02", "10 02"},
        {"one that runs past the end ends the message", "VectorTile.Point"_S,
         "08 02  1a ff ff ff ff ff ff ff ff ff 01  10 02", "08 02"},
        {"runs and elements add up", "Trial.Lists"_S, "0a 01 01  3a 01 41  0a 02 02 03  3a 00",
         "0a 03 01 02 03  3a 01 41  3a 00"},
        {"an unpacked number is the length of a run", "Trial.Lists"_S, "08 01 05", "0a 01 05"},
        {"the rest of a run is dropped", "Trial.Lists"_S, "0a 02 01 88  2a 06 0000803f 3a00  1a 02 80 02",
         "0a 01 01  1a 01 01  2a 04 0000803f"},
    };
    for (const auto& c : cases) {
        BaseBuffer *bytes = bytesOfHex(c.bytes), *again = bytesOfHex(c.again);
        EXPECT_EQ(serializeProtobufMessage(codec->parseNewObject(bytes, c.message))->view(), again->view()) << c.rule;
        EXPECT_EQ(codec->serializeDictionary(codec->parse(c.message, bytes), c.message)->view(), again->view())
            << c.rule;
    }
}

TEST_F(ProtobufDecoding, DamagedBytesThrowAndLeaveWhatCameBefore) {
    // In the last row the inner length 5 would still fit into the buffer, but not into the 3 bytes
    // of the message around it. Lengths must therefore be checked against the enclosing message.
    // The row 5b carries wire type 3, which is refused.
    const struct {
        const char *bytes, *error;
    } cases[] = {
        {"10 80", "Unexpected end of data in readVarInt"},
        {"10 ff ff ff ff ff ff ff ff ff ff 01", "Varint of more than ten bytes in readVarInt"},
        {"4d 00 00 00", "Unexpected end of data in parseNumber"},
        {"5b", "Unexpected encoding type"},
        {"3a 02 00", "Unexpected end of data in parseObject"},
        {"3a ff ff ff ff ff ff ff ff ff 01", "Unexpected end of data in parseObject"},
        {"42 ff ff ff ff ff ff ff ff 7f", "Unexpected end of data in packed array"},
        {"32 03 0a 05 00  00 00 00 00", "Unexpected end of data in parseObject"},
    };
    // Fails if a value is handed over before its length was checked, as with the length 5 in the
    // last row.
    const auto neverBeyond = [](ProtobufCallback value) {
        EXPECT_LT(value.length, 5u);
        return true;
    };
    for (const auto& c : cases) {
        // Each case follows a sound field, face = 5, which must stay in the object although
        // decoding throws.
        BaseBuffer* bytes = bytesOfHex(std::string("08 05 ") + c.bytes);
        auto* feature = make<VectorTile::Feature>();
        EXPECT_EQ(errorOf([&] { parseProtobufMessage(feature, bytes, neverBeyond); }), c.error) << c.bytes;
        EXPECT_EQ(feature->face, 5u);
        EXPECT_EQ(errorOf([&] { codec->parse("VectorTile.Feature"_S, bytes); }), c.error) << c.bytes;
    }
}

TEST_F(ProtobufDecoding, EndlessNestingThrows) {
    std::string bytes;
    // Builds from the inside out: each round puts the tag of children, 0x42, and the length of
    // everything so far in front. At 20000 levels the decoder has to stop at a limit of its own
    // before the stack runs out.
    for (int depth = 0; depth < 20000; ++depth) {
        std::string head = "\x42";
        protobuf::writeVarInt(bytes.size(), head);
        bytes.insert(0, head);
    }
    EXPECT_EQ(errorOf([&] { parseProtobufMessage<Trial::Lists>(bytesOf(bytes)); }),
              "Messages nested too deeply in parseObject");
}

TEST_F(ProtobufDecoding, BeginsAtThePositionAndLeavesIt) {
    BaseBuffer* bytes = bytesOfHex("08 02 10 04");
    // Skips x, so only 10 04 is read, which is y = 2.
    bytes->setOffset(2);
    EXPECT_EQ(textOf(parseProtobufMessage<VectorTile::Point>(bytes)), "{y:2}");
    EXPECT_EQ(bytes->getOffset(), 2);
    // Without a buffer this call still gives an empty message, while the dictionary path gives
    // null.
    EXPECT_EQ(textOf(parseProtobufMessage<VectorTile::Point>(nullptr)), "{}");
    EXPECT_EQ(codec->parse("VectorTile.Point"_S, nullptr), nullptr);
}

TEST_F(ProtobufDecoding, CallbackKeepsSectionsAsBytesThatEncodeUnchanged) {
    BaseBuffer* bytes = bytesOfHex("08 02  32 03 0a 01 41  32 02 10 01");
    auto* tile = make<VectorTile::Tile>();
    // The callback adds to this list, so it has to exist before decoding starts.
    tile->sections = make<BaseTypedArray<VectorTile::Section>>();
    parseProtobufMessage(tile, bytes, [&](ProtobufCallback value) {
        EXPECT_TRUE(value.kind == ProtobufCallback::Message && value.parent == tile);
        EXPECT_EQ(textOf(Array(value.name, value.typeName)), R"(["sections","VectorTile.Section"])");
        // The call names BaseArray to get past the typed list, as a buffer is no Section.
        // Returning false then keeps the decoder from building the section itself.
        tile->sections->BaseArray::addObject(BaseBuffer::bufferWithBytes(value.data, value.length));
        return false;
    });
    EXPECT_EQ(tile->sections->count(), 2u);
    // The kept buffers are written as the content of their sections, so the result equals the
    // input byte for byte.
    EXPECT_EQ(serializeProtobufMessage(tile)->view(), bytes->view());
}

TEST_F(ProtobufDecoding, RefusedValueCountsAsNull) {
    const auto refuse = [](ProtobufCallback) { return false; };
    auto* scalars = make<Trial::Scalars>();
    scalars->text = "before"_S;
    // The refused text replaces "before" with null, while the number is set although the callback
    // refuses whatever it is asked.
    parseProtobufMessage(scalars, bytesOfHex("62 01 41  08 03"), refuse);
    EXPECT_EQ(textOf(scalars), "{i32:3}");

    // In the object the refused run leaves null and the refused string an empty list. The
    // dictionary keeps the run, so there the refusal does not touch it.
    BaseBuffer* bytes = bytesOfHex("0a 01 05  3a 01 41");
    auto* lists = parseProtobufMessage<Trial::Lists>(bytes, refuse);
    EXPECT_TRUE(!lists->i32 && lists->texts && lists->texts->count() == 0);
    EXPECT_EQ(textOf(codec->parse("Trial.Lists"_S, bytes, refuse)), "{i32:[5],texts:[]}");
}

TEST_F(ProtobufDecoding, SingleFieldIsItsFirstOccurrenceOrAllItsObjects) {
    const auto single = [&](BaseString* message, const char* bytes, BaseString* field) {
        return codec->parseSingleObject(message, bytesOfHex(bytes), field);
    };
    // The first value counts, 01 for -1, whereas a full parse would take the last. Likewise only
    // the first run of s16 is read, but strings are collected from the whole message.
    EXPECT_EQ(textOf(single("Trial.Scalars"_S, "62 01 41  28 01  28 04", "s32"_S)), "-1");
    EXPECT_EQ(textOf(single("Trial.Scalars"_S, "72 02 08 02", "inner"_S)), "{x:1}");
    EXPECT_EQ(textOf(single("Trial.Lists"_S, "32 02 01 04  32 01 06", "s16"_S)), "[-1,2]");
    EXPECT_EQ(textOf(single("Trial.Lists"_S, "3a 01 41  0a 01 05  3a 01 42", "texts"_S)), R"(["A","B"])");
    // The length 7f reaches past the end while the field is still being sought, which gives null
    // and no error.
    EXPECT_EQ(single("Trial.Scalars"_S, "08 01  62 7f", "s32"_S), nullptr);
    // The number carries the unit of its field, not just its value.
    EXPECT_EQ(cast<BaseNumber>(single("Aero.Mora"_S, "15 0000803f", "safe_altitude"_S))->value().typeId,
              unitKind::Distance);
}

TEST_F(ProtobufDecoding, MaskSelectsFieldsAndTheirDefaults) {
    // The unknown name is ignored, and the order of the names does not matter, as the comparison
    // with the set shows.
    BaseArray* names = Array("text"_S, "flag"_S, "i32"_S, "inner"_S, "nothing"_S);
    BaseBuffer* mask = codec->fieldMaskForNames("Trial.Scalars"_S, names);
    EXPECT_TRUE(mask->isEqual(codec->fieldMaskForNames("Trial.Scalars"_S, BaseSet::setWithArray(names))));
    // Fields 2 and 1000 are not in the mask and drop out. Both texts stay in their order, so the
    // later parse yields "B".
    BaseBuffer* bytes = bytesOfHex("62 01 41  10 05  08 01  62 01 42  c0 3e 02");
    BaseBuffer* selection = ProtobufEngine::extractFields(bytes, mask);
    EXPECT_EQ(selection->view(), bytesOfHex("62 01 41  08 01  62 01 42")->view());

    BaseDictionary* values = codec->parse("Trial.Scalars"_S, selection);
    // Only selected fields that are absent get a default: flag and inner, but not i64. The values
    // already there remain.
    codec->addDefaultValues("Trial.Scalars"_S, values, mask);
    EXPECT_EQ(textOf(values), R"({flag:false,i32:1,inner:{},text:"B"})");

    // A selected field that runs past the end throws, while an unselected one, field 13 below,
    // just ends the selection and keeps the two bytes before it.
    EXPECT_EQ(errorOf([&] { ProtobufEngine::extractFields(bytesOfHex("62 05 41"), mask); }),
              "Unexpected end of data in extractFields");
    EXPECT_EQ(ProtobufEngine::extractFields(bytesOfHex("08 01  6a 05 41"), mask)->length(), 2u);
}

TEST_F(ProtobufDecoding, EmptyMaskSelectsNothingAndNullAllDefaults) {
    BaseBuffer* empty = codec->fieldMaskForNames("VectorTile.Line"_S, Array("nothing"_S));
    // Null means opposite things to the two calls: extractFields selects nothing, addDefaultValues
    // fills in every field.
    for (BaseBuffer* mask : {empty, static_cast<BaseBuffer*>(nullptr)}) {
        EXPECT_EQ(ProtobufEngine::extractFields(bytesOfHex("0a 01 02"), mask)->length(), 0u);
        BaseDictionary* values = Dict();
        codec->addDefaultValues("VectorTile.Line"_S, values, mask);
        EXPECT_EQ(textOf(values), mask ? "{}" : "{outline:[],x:[],y:[]}");
    }
}

/// Whatever the bytes, each way of decoding ends or throws, and what it gives encodes to bytes that decode to the same.
TEST_F(ProtobufDecoding, SurvivesMutatedMessages) {
    const std::pair<BaseString*, const char*> seeds[] = {
        {"Trial.Scalars"_S,
         "08 ff01 10 05 28 03 38 01 49 0102030405060708 62 02 4142 72 04 08021004 8d01 0000803f c03e 03"},
        {"Trial.Lists"_S, "0a 03 018002 1a 02 0100 22 08 000000000000f03f 32 02 0304 3a 01 41 42 07 42 05 0a03010203"},
        {"VectorTile.Tile"_S, "08 02 32 14 0a0141 1002 220a 0a08 0a020204 12020103 2a0100"},
    };
    // The seed comes from the flag of GoogleTest, so a failing run can be repeated with the same
    // value.
    std::mt19937 random(GTEST_FLAG_GET(random_seed));
    for (int round = 0; round < 3000; ++round) {
        // Frees the objects of each round, which would otherwise pile up over 3000 rounds.
        BaseAutoreleaseInstance turn;
        BaseString* name = seeds[round % 3].first;
        std::string text(bytesOfHex(seeds[round % 3].second)->view());
        // Each change replaces up to two bytes with up to two copies of another. Half of the new
        // bytes are below 16, which are more often plausible tags and lengths. Three changes
        // remove at most six bytes, fewer than the seeds have, so the modulo never divides by
        // zero.
        for (auto changes = 1 + random() % 3; changes-- > 0;)
            text.replace(random() % text.size(), random() % 3, random() % 3,
                         static_cast<char>(random() % 2 ? random() : random() % 16));
        BaseBuffer* bytes = bytesOf(text);

        ProtobufMessage* message = nullptr;
        const std::string error = errorOf([&] { message = codec->parseNewObject(bytes, name); });
        // Both paths must fail with the same message, or both succeed with an empty one.
        ASSERT_EQ(errorOf([&] { codec->parse(name, bytes); }), error) << bytes->hexDump()->utf8();
        // The outcome is ignored; what matters is that the call returns or throws a BaseException.
        errorOf([&] { ProtobufEngine::extractFields(bytes, bytesOfHex("00 01 00 01 00 01 01")); });
        for (const auto& entry : codec->getDefinition(name).fields)
            if (random() % 4 == 0) errorOf([&] { codec->parseSingleObject(name, bytes, entry.second.name); });
        // Decoding threw, so there is nothing to encode.
        if (!message) continue;
        BaseBuffer* encoded = serializeProtobufMessage(message);
        // Compares with the first encoding and not with the mutated bytes, since decoding drops
        // unknown fields and shortens values. From then on the bytes must not change.
        ASSERT_EQ(serializeProtobufMessage(codec->parseNewObject(encoded, name))->view(), encoded->view())
            << bytes->hexDump()->utf8();
    }
}

}  // namespace

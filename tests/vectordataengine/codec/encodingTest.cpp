/*
 * Checks the bytes that serializeDictionary makes from dictionaries. A table pairs values with
 * their exact encoding, written as hex text; the later tests take values that do not suit their
 * field, and flags that mend strings. LoggedMessages counts what was reported, since most
 * unsuitable values are logged and do not end the call.
 */
#include "core/objects/BaseNull.h"
#include "fixtures/LoggedMessages.h"
#include "vectordataengine/codec/ProtobufTest.h"

namespace {

using ProtobufEncoding = ProtobufTest;

// Key order in the dictionary does not matter: attributes (tag 3a, field 7) comes out before
// mortonID (tag 50, field 10). A plain zero is left out, yet the string "7" for i32 is written as
// 0.
TEST_F(ProtobufEncoding, DictionariesAreWrittenInTheOrderOfNumbersWithoutEmptyValues) {
    const struct {
        BaseString* message;
        BaseDictionary* values;
        const char* bytes;
    } cases[] = {
        {"VectorTile.Feature"_S, Dict("mortonID"_S, 5, "attributes"_S, bytesOf("A"), "other"_S, 1), "3a 01 41  50 05"},
        {"Trial.Scalars"_S,
         Dict("i32"_S, 0, "flag"_S, false, "text"_S, ""_S, "inner"_S, Dict("x"_S, 0), "data"_S,
              BaseNull::sharedInstance()),
         ""},
        {"Trial.Scalars"_S, Dict("i32"_S, -1, "s32"_S, -1), "08 ff ff ff ff ff ff ff ff ff 01  28 01"},
        {"Trial.Scalars"_S, Dict("u32"_S, 3e9, "metres"_S, 1), "18 80 bc c1 96 0b  8d 01 0000803f"},
        {"Trial.Scalars"_S, Dict("colour"_S, "red"_S, "i32"_S, "7"_S), "08 00  40 01"},
        {"Trial.Scalars"_S, Dict("colour"_S, ""_S), "40 00"},
        {"Trial.Lists"_S, Dict("i32"_S, Array(), "s16"_S, Array(0, -1)), "32 02 00 01"},
        {"Trial.Lists"_S, Dict("children"_S, Array(Dict(), bytesOfHex("3a 00"), make<Trial::Lists>())),
         "42 00  42 02 3a 00  42 00"},
    };
    LoggedMessages log(LogLevel::Warning);
    for (const auto& c : cases)
        EXPECT_EQ(codec->serializeDictionary(c.values, c.message)->view(), bytesOfHex(c.bytes)->view())
            << textOf(c.values);
    // The empty colour name becomes number 0 without counting as unknown.
    EXPECT_EQ(log.count("Unknown enumeration value"), 0);
}

TEST_F(ProtobufEncoding, ValuesThatDoNotSuitAreReported) {
    LoggedMessages log;
    BaseDictionary* values = Dict("colour"_S, "blue"_S, "text"_S, 5, "data"_S, "A"_S);
    EXPECT_EQ(codec->serializeDictionary(values, "Trial.Scalars"_S)->view(), bytesOfHex("40 00")->view());
    EXPECT_EQ(codec->serializeDictionary(Dict("i32"_S, 5), "Trial.Lists"_S)->length(), 0u);
    EXPECT_EQ(log.count("Unknown enumeration value 'blue' in Trial.Colour, message="), 1);
    // The three are the number for text, the string for data, and the single number for a list.
    EXPECT_EQ(log.count("does not suit the field"), 3);
    // A string in place of a nested message ends the whole call.
    EXPECT_EQ(errorOf([&] { codec->serializeDictionary(Dict("inner"_S, "A"_S), "Trial.Scalars"_S); }),
              "Unknown message type for serialization");
}

TEST_F(ProtobufEncoding, FlagsMendTheMessagesOwnStringsOnly) {
    // Puts the same text into the outer message and into a child, so that a test can see which of
    // them a flag reaches.
    const auto encoded = [&](const char* text, uint32_t flags) {
        BaseDictionary* values =
            Dict("texts"_S, Array(str(text)), "children"_S, Array(Dict("texts"_S, Array(str(text)))));
        return parseProtobufMessage<Trial::Lists>(codec->serializeDictionary(values, "Trial.Lists"_S, flags));
    };
    const auto textIn = [](Trial::Lists* lists) { return lists->texts->objectAtIndex(0)->view(); };
    EXPECT_EQ(textIn(encoded("ZÃ¼rich", 1)), "Zürich");
    // The lone byte FC becomes U+FFFD, which takes three bytes in UTF-8; with the Z that makes
    // four.
    EXPECT_EQ(textIn(encoded("Z\xFCrich", 1)).substr(0, 4), "Z\uFFFD");
    EXPECT_EQ(textIn(encoded("Zu\u0308rich", 2)), "Zürich");
    EXPECT_EQ(textIn(encoded("Zu\u0308rich", 3)->children->objectAtIndex(0)), "Zu\u0308rich");
}

}  // namespace

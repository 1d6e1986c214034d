/*
 * Feeds known inputs to the MD5, CRC-64, TEA and scrambling code and compares the results with
 * fixed values or with a second way to the same result. The MD5 tests cover text, bytes and
 * objects, and show that splitting the input does not change the digest. The TEA and scrambling
 * tests go there and back and then hand in foreign bytes, which must come back as null and not as
 * wrong content.
 */
#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseCRC64.h"
#include "core/formats/BaseMD5.h"
#include "core/formats/BaseTEA.h"
#include "core/formats/scrambling.h"
#include "core/values/BaseBuffer.h"

TEST(BaseMD5, KnownDigests) {
    const struct {
        std::string text, digest;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
         "57edf4a22be3c955ac49da2e2107b67a"},
        {std::string(1000000, 'a'), "7707d6ae4e027c70eea2a935c2296f21"},
    };
    for (const auto& c : cases) EXPECT_EQ(BaseMD5::md5HexOfString(str(c.text))->view(), c.digest);
    EXPECT_EQ(BaseMD5::md5HexOfString(nullptr), nullptr);
}

TEST(BaseMD5, PiecesOfAnySizeGiveTheSameDigest) {
    const std::string text(200, 'x');
    // MD5 works on blocks of 64 bytes and keeps the last 8 of the final block for the length, so
    // 55, 56, 63, 64 and 65 lie on both sides of those borders. With 130 one piece spans two
    // blocks and leaves a remainder.
    for (const std::size_t size : {1, 55, 56, 63, 64, 65, 130}) {
        BaseMD5 md5;
        for (std::size_t i = 0; i < text.size(); i += size) md5.appendString(str(text.substr(i, size)));
        EXPECT_TRUE(md5.hexDigest()->isEqual(BaseMD5::md5HexOfString(str(text)))) << size;
    }
}

TEST(BaseMD5, TakesAndGivesBytes) {
    BaseMD5 md5;
    md5.appendBuffer(BaseBuffer::bufferWithBytes("abc", 3));
    md5.appendBuffer(nullptr);
    // The literal ends at its first zero byte when it is compared, which works because this digest
    // contains none.
    EXPECT_EQ(md5.digestBuffer()->view(), "\x90\x01\x50\x98\x3c\xd2\x4f\xb0\xd6\x96\x3f\x7d\x28\xe1\x7f\x72");
}

TEST(BaseMD5, ADictionaryHasOneDigestWhateverTheOrder) {
    // SortKeys makes the text independent of insertion order, and Compact leaves out the spaces,
    // so both dictionaries hash the same bytes as the literal below.
    const uint32_t form = describe::JSON | describe::Compact | describe::SortKeys;
    auto* digest = BaseMD5::md5HexOfObject(Dict("a"_S, 1, "b"_S, 2), form);
    EXPECT_TRUE(digest->isEqual(BaseMD5::md5HexOfObject(Dict("b"_S, 2, "a"_S, 1), form)));
    EXPECT_TRUE(digest->isEqual(BaseMD5::md5HexOfString("{\"a\":1,\"b\":2}"_S)));
}

TEST(BaseCRC64, KnownValues) {
    const char digits[] = "123456789";
    EXPECT_EQ(BaseCRC64::sharedInstance()->update(0, digits, 9), 0xE9C6D914C4B8D9CA);
    EXPECT_EQ(BaseCRC64::sharedInstance()->update(7, nullptr, 9), 7u);

    uint64_t whole = 0, parts = 0;
    crc64UpdateWithValues(whole, str(digits));
    EXPECT_EQ(whole, 0x3558E8E979F60D7E);
    // The values are hashed one after the other without separators: '1', nothing for the null
    // string, then "23456789", which together are the nine digits of the whole.
    crc64UpdateWithValues(parts, '1', static_cast<BaseString*>(nullptr), BaseBuffer::bufferWithBytes(digits + 1, 8));
    EXPECT_EQ(parts, whole);
}

TEST(BaseTEA, EnvelopeRecordsTheLength) {
    BaseTEA tea("secret"_S);
    BaseBuffer* envelope = tea.encipherString("hello"_S);
    // After one 8-byte cipher block come four bytes with the length, lowest byte first. It tells
    // how much of the padded block is content, here 5 of 8.
    EXPECT_EQ(envelope->view().substr(8), std::string_view("\5\0\0\0", 4));
    EXPECT_STREQ(tea.decipherString(envelope)->utf8(), "hello");
    EXPECT_TRUE(envelope->isEqual(tea.encipherString("hello"_S))) << "an unchanged password must show as unchanged";
    EXPECT_STRNE(BaseTEA("other"_S).decipherString(envelope)->utf8(), "hello");
    EXPECT_STREQ(tea.decipherString(tea.encipherString(""_S))->utf8(), "");
}

TEST(BaseTEA, RefusesWhatIsNoEnvelope) {
    BaseTEA tea("secret"_S);
    // Thirteen bytes are not whole blocks plus a length, the second envelope claims 9 bytes but
    // holds 8, and the last is empty.
    for (const std::string_view bytes :
         {std::string_view("1234567890123"), std::string_view("12345678\x09\0\0\0", 12), std::string_view()})
        EXPECT_EQ(tea.decipherBuffer(BaseBuffer::bufferWithBytes(bytes.data(), bytes.size())), nullptr);
}

TEST(Scrambling, RestoresTheContentAndPassesOthersBy) {
    for (const std::string_view text : {"", "{\"route\":1}"}) {
        BaseBuffer* content = BaseBuffer::bufferWithBytes(text.data(), text.size());
        BaseBuffer* scrambled = scrambleBuffer(content);
        EXPECT_TRUE(scrambled->hasPrefix("%MDT"));
        // The 8 bytes are added to empty content too, so 0 becomes 8 and 11 becomes 19.
        EXPECT_EQ(scrambled->length(), text.size() + 8);
        EXPECT_TRUE(content->isEqual(descrambleBuffer(scrambled)));
        EXPECT_EQ(descrambleBuffer(content), nullptr);
    }
}

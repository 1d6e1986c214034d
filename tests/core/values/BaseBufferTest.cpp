/*
 * Checks byte buffers, fixed and mutable, from equality and hashing through growth, editing and
 * reading as a stream to descriptions, Base64 and files. Two helpers build buffers from string
 * views, which lets the tests compare contents that hold zero bytes. Each test opens an
 * autorelease pool before it makes objects, since none of them is released by hand.
 */
#include "core/values/BaseBuffer.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"
#include "core/values/Base64.h"
#include "core/values/DynamicArray.h"
#include "fixtures/TemporaryFolder.h"

namespace {

BaseBuffer* buffer(std::string_view bytes) { return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()); }
BaseMutableBuffer* mutableBuffer(std::string_view bytes) { return make<BaseMutableBuffer>(bytes.data(), bytes.size()); }

}  // namespace

TEST(BaseBuffer, EqualsEveryBufferWithTheSameBytes) {
    BaseAutoreleaseInstance pool;
    EXPECT_TRUE(buffer("ab")->isEqual(mutableBuffer("ab")));
    EXPECT_EQ(buffer("ab")->hash(), mutableBuffer("ab")->hash());
    EXPECT_FALSE(buffer("ab")->isEqual("ab"_S));
    EXPECT_FALSE(buffer("ab")->isEqual(buffer("ac")));

    auto* changing = mutableBuffer("ab");
    // Read before the change on purpose: a hash remembered from "ab" would be wrong once "c" is
    // appended.
    const uint32_t before = changing->hash();
    changing->appendBytes("c", 1);
    EXPECT_NE(changing->hash(), before);
    EXPECT_EQ(changing->immutableCopy()->hash(), buffer("abc")->hash());
}

TEST(BaseBuffer, SumsItsBytes) {
    BaseAutoreleaseInstance pool;
    // 1003 is 125 times 8 plus 3, so summing in whole words would still leave a tail to add. Bytes
    // of 0xFF also show that they count as 255, not as -1.
    EXPECT_EQ(buffer(std::string(1003, '\xFF'))->byteSum(), 1003u * 255);
    EXPECT_EQ(buffer("")->byteSum(), 0u);
}

TEST(BaseBuffer, FillerDecidesWhetherThereIsABuffer) {
    BaseAutoreleaseInstance pool;
    auto* filled = BaseBuffer::bufferWithFiller(2, [](uint8_t* bytes) {
        bytes[0] = bytes[1] = 'x';
        return true;
    });
    // The comparison reads up to a zero byte, which the filler didn't write, so the buffer must
    // add one behind its two bytes.
    EXPECT_STREQ(reinterpret_cast<const char*>(filled->bytes()), "xx");
    EXPECT_EQ(BaseBuffer::bufferWithFiller(2, [](uint8_t*) { return false; }), nullptr);
}

TEST(BaseMutableBuffer, GrowsByDoublingButSetsItsLengthExactly) {
    BaseAutoreleaseInstance pool;
    auto* bytes = make<BaseMutableBuffer>();
    bytes->appendBytes(std::string(300, 'x').data(), 300);
    // Appending 300 bytes goes past 256, so the capacity doubles to 512. Setting the length to
    // 1000 below takes 1001 instead, one byte more than the content, and setting it to 0 goes back
    // to 256.
    EXPECT_EQ(bytes->capacity(), 512u);
    bytes->setLength(1000);
    EXPECT_EQ(bytes->capacity(), 1001u);
    EXPECT_EQ(bytes->view(), std::string(300, 'x') + std::string(700, '\0'));
    bytes->setLength(0);
    EXPECT_EQ(bytes->capacity(), 256u);
    bytes->appendRepeatedByte(3, 'y');
    EXPECT_EQ(bytes->view(), "yyy");
}

TEST(BaseMutableBuffer, RefusesWhatMemoryCannotHold) {
    BaseAutoreleaseInstance pool;
    auto* bytes = mutableBuffer("abc");
    bytes->setOffset(2);
    // A failed Grow drops the content and sets the read offset back to 0, so callers can't count
    // on the old bytes; the buffer itself stays usable, as the later write shows.
    EXPECT_FALSE(bytes->Grow(std::size_t{1} << 60));
    EXPECT_EQ(bytes->view(), "");
    EXPECT_EQ(bytes->getOffset(), 0);
    // The length is far beyond the source, so the refusal has to come before any byte is copied.
    EXPECT_FALSE(bytes->appendBytes("x", std::size_t{1} << 60));
    EXPECT_TRUE(bytes->writeIO("de", 2));
    EXPECT_EQ(bytes->view(), "de");
}

TEST(BaseMutableBuffer, InsertsAndRemovesInPlace) {
    BaseAutoreleaseInstance pool;
    auto* bytes = mutableBuffer("abef");
    // The arguments are source, length, offset.
    bytes->insertBytesAtOffset("cd", 2, 2);
    EXPECT_EQ(bytes->view(), "abcdef");
    // A null source inserts zero bytes, and an offset equal to the length, 6, appends.
    bytes->insertBytesAtOffset(nullptr, 1, 6);
    EXPECT_EQ(bytes->view(), std::string_view("abcdef\0", 7));
    // Length comes before offset here too: five bytes from offset 1 go, which leaves "a" and the
    // zero.
    bytes->removeBytesAtOffset(5, 1);
    EXPECT_EQ(bytes->view(), std::string_view("a\0", 2));
    // Source and target are the same object, so growing must not lose the bytes still to be
    // copied.
    bytes->appendBuffer(bytes);
    EXPECT_EQ(bytes->view(), std::string_view("a\0a\0", 4));
}

TEST(BaseMutableBuffer, ReadsOnWhileItIsWrittenTo) {
    BaseAutoreleaseInstance pool;
    auto* stream = mutableBuffer("abcd");
    char bytes[8];
    ASSERT_TRUE(stream->readFully(bytes, 3));
    // Writing goes to the end and leaves the read offset at 3, so the next read gets "d" and then
    // the new "ef".
    stream->writeIO("ef", 2);
    ASSERT_TRUE(stream->readFully(bytes, 3));
    EXPECT_EQ(std::string_view(bytes, 3), "def");
    std::size_t size = 1;
    EXPECT_FALSE(stream->readIO(bytes, size));
    EXPECT_EQ(size, 0u);
    EXPECT_FALSE(stream->setOffset(7));

    // The offset was 6, at the end. Removing four bytes before it moves it to 2, which is again
    // the end, so nothing is left to read.
    stream->removeBytesAtOffset(4, 0);
    EXPECT_EQ(stream->getOffset(), 2);
    EXPECT_FALSE(stream->readIO(bytes, size = 1));
}

TEST(BaseBuffer, DescribesItsBytesAsTheSyntaxNeedsThem) {
    BaseAutoreleaseInstance pool;
    const struct {
        uint32_t flags;
        std::string_view text;
    } cases[] = {
        {describe::Text, "BUFFER ( \n   01 02 03 )"},
        {describe::PropertyList, "<data>BUFFER ( \n   01 02 03 )</data>"},
        {describe::JSON, R"("\u0001\u0002\u0003")"},
        {describe::JSON | describe::Base64Binary, R"-("\u001BB64(AQID)")-"},
        {describe::JSON | describe::Base64Binary | describe::Relaxed, R"("AQID"_b64)"},
        {describe::Lua | describe::ShowCount, "-- 3 entries \n\"\\001\\002\\003\""},
    };
    for (const auto& c : cases) EXPECT_EQ(buffer("\1\2\3")->description(c.flags)->view(), c.text);
    EXPECT_EQ(buffer("")->hexDump()->view(), "BUFFER (  )");
    // The opening takes 13 characters and fifteen bytes at three each take 45, so position 57 is
    // the space before the sixteenth byte. The seventeenth starts a new line.
    EXPECT_EQ(buffer(std::string(17, '\xAB'))->hexDump()->view().substr(57), " ab\n   ab )");
}

TEST(Base64, EncodesAndDecodes) {
    BaseAutoreleaseInstance pool;
    // Lengths 3, 2 and 1 need no, one and two padding signs; the last pair yields the two digits
    // that aren't letters or numbers.
    for (const auto& [bytes, text] :
         {std::pair("abc", "YWJj"), {"ab", "YWI="}, {"a", "YQ=="}, {"", ""}, {"\xFB\xFF", "+/8="}}) {
        EXPECT_STREQ(base64EncodeBuffer(buffer(bytes))->utf8(), text);
        EXPECT_EQ(base64DecodeString(str(text))->view(), bytes);
    }
    EXPECT_EQ(base64DecodeString("YW Jj\n"_S)->view(), "abc");
    // One digit carries six bits, too few for a byte, so the result is empty but not null.
    EXPECT_EQ(base64DecodeString("Y"_S)->view(), "");
    EXPECT_EQ(base64DecodeString(nullptr), nullptr);
}

TEST(DynamicArray, HoldsPlainValues) {
    BaseAutoreleaseInstance pool;
    auto* numbers = make<DynamicArray<int>>();
    for (int i = 0; i < 1000; ++i) numbers->add(i);
    auto* copied = static_cast<DynamicArray<int>*>(numbers->copy(CopyValues));
    EXPECT_EQ(copied->count(), 1000u);
    EXPECT_EQ(copied->values()[999], 999);
}

TEST(BaseBuffer, IsWrittenToAFile) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    const std::string path = folder.path("buffer");
    EXPECT_TRUE(writeBytesToFile(buffer("abc"), str(path)));
    EXPECT_EQ(platform::fileStatus(path).size, 3);
    // A null buffer counts as empty: the write succeeds and cuts the existing file to length 0.
    EXPECT_TRUE(writeBytesToFile(nullptr, str(path)));
    EXPECT_EQ(platform::fileStatus(path).size, 0);
    EXPECT_FALSE(writeBytesToFile(buffer("abc"), str(folder.path("missing/buffer"))));
}

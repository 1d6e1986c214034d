/*
 * Turns objects into bytes and back with BaseSerializer, comparing both the exact bytes and the
 * objects read from them. Three helpers do this in memory; the fixture adds a folder for tests in
 * which files travel inside the stream. Delegates receive finished objects, choose folders for
 * incoming files or collect the places of file contents. Much of the rest feeds in damaged,
 * truncated or deeply nested streams, which must end in null and leave no files behind.
 */
#include "core/formats/BaseSerializer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "core/io/BaseFile.h"
#include "core/logging/BaseException.h"
#include "core/objects/BaseNull.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"

namespace {

// The serializer lives only for this statement, while the buffer it wrote to is handed to the
// caller.
BaseMutableBuffer* serialized(BaseObject* object) {
    auto* buffer = make<BaseMutableBuffer>();
    makeRetained<BaseSerializer>(buffer)->_appendSerializableObject(object);
    return buffer;
}

std::string hexadecimal(BaseBuffer* buffer) {
    std::string text;
    for (const char byte : buffer->view()) {
        // Room for two digits, the blank and the closing zero.
        char digits[4];
        // Without the cast a byte such as 0x81 could be widened as a negative number and print as
        // FFFFFF81.
        std::snprintf(digits, sizeof digits, "%02X ", static_cast<unsigned char>(byte));
        text += digits;
    }
    // Drops the last blank. For an empty text nothing is subtracted, so the size can't wrap below
    // zero.
    return text.substr(0, text.size() - !text.empty());
}

// Takes a view with its own length because streams contain zero bytes, at which a plain C string
// would end.
BaseObject* unserialized(std::string_view bytes) {
    return makeRetained<BaseSerializer>(make<BaseMutableBuffer>(bytes.data(), bytes.size()))->unserializeObjectFromIO();
}

}  // namespace

class BaseSerializerTest : public testing::Test {
protected:
    BaseString* path(std::string_view name) { return str(folder.path(name)); }
    BaseFile* fileWith(std::string_view name, std::string_view content) {
        BaseFile::writeStringToFile(path(name), str(content));
        return make<BaseFile>(path(name));
    }
    std::string contentOf(BaseString* file) {
        BaseBuffer* bytes = BaseFile::contentsAtPath(file);
        return bytes ? std::string(bytes->view()) : "missing";
    }

    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
};

TEST_F(BaseSerializerTest, TheBytesOfEachKindAreFixed) {
    // Pins the stored format: if a row has to change, streams written earlier can no longer be
    // read the same way. Each row is checked in both directions, and a mutable string must give
    // the same bytes as a fixed one.
    const struct {
        BaseObject* object;
        const char* bytes;
    } cases[] = {
        {"abc"_S, "0A 00 03 61 62 63"},
        {"abc"_S->mutableCopy(), "0A 00 03 61 62 63"},
        {BaseBuffer::bufferWithBytes("abc", 3), "01 00 03 61 62 63"},
        {BaseNumber::numberWithInteger(-1), "0C 00 81"},
        {BaseNumber::numberWithInteger(64), "0C 00 40 08"},
        {BaseNumber::numberWithInteger(65535), "0C 00 4F FF 1F"},
        {BaseNumber::numberWithInteger(std::numeric_limits<int64_t>::min()), "0C 00 F8 00 00 00 00 00 00 00 10"},
        {BaseNumber::numberWithDouble(1), "0D 00 4F 07 1E"},
        {BaseNumber::numberWithFloat(0.5f), "0D 00 4F 07 1C"},
        {BaseNumber::numberWithBool(true), "0F 00 01"},
        {BaseNull::sharedInstance(), "0B 00"},
        {make<BaseDate>(1.0), "0E 00 4F 07 1E"},
        {make<BaseDictionary>(), "15 00 00"},
        {Array("a"_S, 5), "14 00 02 0A 00 01 61 0C 00 05"},
    };
    for (const auto& c : cases) {
        BaseBuffer* bytes = serialized(c.object);
        EXPECT_EQ(hexadecimal(bytes), c.bytes);
        EXPECT_TRUE(objectsAreEqual(unserialized(bytes->view()), c.object)) << c.bytes;
    }
    // Compared as 64-bit integers, because a double could not tell the largest value from its
    // neighbours.
    for (const int64_t value : {int64_t{63}, int64_t{-64}, int64_t{1} << 62, std::numeric_limits<int64_t>::max()})
        EXPECT_EQ(
            castToBaseNumber(unserialized(serialized(BaseNumber::numberWithInteger(value))->view()))->longLongValue(),
            value);
}

TEST_F(BaseSerializerTest, WhatCannotBeWrittenLeavesTheRestReadable) {
    const auto stranger = makeRetained<BaseObject>();
    BaseObject* read =
        unserialized(serialized(Array(stranger.get(), "b"_S, Dict("x"_S, stranger.get(), "y"_S, 1)))->view());
    // In an array a null takes the place of what can't be written, so "b" keeps its index 1. In a
    // dictionary the whole entry is dropped, leaving only "y".
    EXPECT_TRUE(objectsAreEqual(read, Array(BaseNull::sharedInstance(), "b"_S, Dict("y"_S, 1))));
}

TEST_F(BaseSerializerTest, DamagedStreamsReadAsNull) {
    using namespace std::string_view_literals;
    const struct {
        // Must be a view made with the sv suffix, since the zero bytes within would cut off a
        // plain literal.
        std::string_view bytes;
        const char* message;
    } cases[] = {
        {"\x0A\x01\x00"sv, "Version 1 for object of type BaseString not yet supported"},
        {"\x40\x63"sv, "Premature end of data stream"},
        {"\x40\x63\x00"sv, "unknown object kind in data : 792"},
        {"\x14\x00\x02\x0B\x00"sv, "Premature end of data stream"},
        {"\x0A\x00\x81"sv, "Premature end of data stream"},  // a negative length
        {"\x0A\x00\x78\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x0Fxyz"sv,
         "Premature end of data stream"},  // a length beyond all memory
        {"\x14\x00\x01\x21\x00"sv, "unexpected subObject"},
    };
    LoggedMessages log(LogLevel::Info);
    for (const auto& c : cases) {
        EXPECT_EQ(unserialized(c.bytes), nullptr);
        EXPECT_THAT(log.messages(), testing::Contains(c.message));
    }
    std::string deep;
    // Each three bytes open another array with one element, 100000 deep and with nothing inside. A
    // reader that recursed without a limit would run out of stack before it noticed the end.
    for (int i = 0; i < 100000; ++i) deep.append("\x14\x00\x01"sv);
    EXPECT_EQ(unserialized(deep), nullptr);
}

TEST_F(BaseSerializerTest, ItsOwnThreadHandsOverEveryObjectOfTheStream) {
    // Gathers what the serializer's thread delivers. It is declared before the serializer and so
    // outlives it, as the serializer is only given its address.
    struct Receiver : BaseSerializerDelegate {
        void objectReceived(BaseObject* object) override { objects->addObject(object); }
        void serializationProgress(uint64_t, uint64_t) override {}
        const Retained<BaseArray> objects = makeRetained<BaseArray>();
    } receiver;
    BaseArray* sent = Array("first"_S, 2, Dict("third"_S, true));
    auto* stream = make<BaseMutableBuffer>();
    // The objects stand one after another without an enclosing array, so each must arrive by a
    // call of its own.
    for (BaseObject* object : *sent) stream->appendBuffer(serialized(object));

    const auto serializer = makeRetained<BaseSerializer>(stream, &receiver);
    ASSERT_TRUE(serializer->startThread());
    // Delivery happens on another thread, so the test waits for the count instead of checking it
    // at once.
    EXPECT_TRUE(eventually([&] { return receiver.objects->count() == sent->count(); }));
    // The thread is stopped before the arrays are compared, so that nothing can be added in the
    // meantime.
    serializer->stopThread();
    EXPECT_TRUE(sent->isEqual(receiver.objects));
}

TEST_F(BaseSerializerTest, FilesTravelWithTheirContentAndDates) {
    // The different ending shows whether the last bytes of a long file arrive as well.
    BaseFile* file = fileWith("a.txt", std::string(20000, 'a') + "end");
    BaseBuffer* stream = serialized(Array(file, "behind"_S));
    const auto serializer = makeRetained<BaseSerializer>(stream);
    BaseFile::createDirectoryAtPath(path("out"), false);
    serializer->setDestinationFolder(path("out"));
    BaseArray* read = castToBaseArray(serializer->unserializeObjectFromIO());
    ASSERT_TRUE(read);
    EXPECT_EQ(contentOf(path("out/a.txt")), contentOf(path("a.txt")));
    EXPECT_EQ(make<BaseFile>(path("out/a.txt"))->modificationDate()->seconds(), file->modificationDate()->seconds());
    // Finding this string intact shows that reading the file consumed exactly its own bytes and no
    // more.
    EXPECT_TRUE(objectsAreEqual(read->objectAtIndex(1), "behind"_S));
}

TEST_F(BaseSerializerTest, AFileThatBreaksOffLeavesNothingBehind) {
    std::string_view bytes = serialized(fileWith("a.txt", "complete"))->view();
    BaseFile::createDirectoryAtPath(path("out"), false);
    // Only the last byte of the content is missing, so the file has been begun by the time the
    // stream ends. Neither it nor a partial one may remain in the folder.
    const auto serializer = makeRetained<BaseSerializer>(make<BaseMutableBuffer>(bytes.data(), bytes.size() - 1));
    serializer->setDestinationFolder(path("out"));
    EXPECT_EQ(serializer->unserializeObjectFromIO(), nullptr);
    EXPECT_EQ(make<BaseFile>(path("out"))->contentsOfDirectory(true)->count(), 0u);
}

TEST_F(BaseSerializerTest, AResumedFileHasNoEndOfALongerOne) {
    BaseFile::createDirectoryAtPath(path("out"), false);
    // The name under which an unfinished "a.txt" waits to be resumed. Its text is longer than the
    // 2 bytes that the stream announces, so without shortening, old text would follow the "hi".
    fileWith("out/.a.txt.partial", "what is left of a longer file");
    // A file entry built by hand: two leading bytes, a dictionary of attributes, then as many raw
    // bytes as "fa_size" says. The length is given because the literal contains a zero byte.
    auto* buffer = make<BaseMutableBuffer>("\x02\x00", 2);
    buffer->appendBuffer(serialized(Dict("fa_name"_S, "a.txt"_S, "fa_size"_S, 2, "fa_res"_S, true)));
    buffer->appendString("hi"_S);
    const auto serializer = makeRetained<BaseSerializer>(buffer);
    serializer->setDestinationFolder(path("out"));
    EXPECT_TRUE(serializer->unserializeObjectFromIO());
    EXPECT_EQ(contentOf(path("out/a.txt")), "hi");
}

TEST_F(BaseSerializerTest, FilesStayInTheFolderThatTheyAreMeantFor) {
    // Names the same base folder for each file, so whatever differs in the resulting paths comes
    // from the attributes in the stream.
    class IntoFolder : public BaseSerializerDelegate {
    public:
        explicit IntoFolder(BaseString* folder) : folder(folder) {}
        BaseString* getPathForIncommingFile(BaseDictionary*) override { return folder; }
        void serializationProgress(uint64_t, uint64_t) override {}
        BaseString* const folder;
    };
    // A null result means that the file must be refused. Steps upwards are refused in the name and
    // in the context, with a backslash as separator too. An absolute context such as "/etc" is
    // taken as relative and ends up in "out/etc". Folders that don't exist yet are made on the
    // way.
    const struct {
        const char *context, *name, *result;
    } cases[] = {
        {"maps/alps", "a.txt", "out/maps/alps/a.txt"},
        {"", "../a.txt", nullptr},
        {"..", "a.txt", nullptr},
        {"x/..\\..", "a.txt", nullptr},
        {"maps", "", nullptr},
        {"/etc", "b.txt", "out/etc/b.txt"},
    };
    for (const auto& c : cases) {
        auto* buffer = make<BaseMutableBuffer>();
        const std::string_view fileKind("\x02\x00", 2);
        buffer->appendBytes(fileKind.data(), fileKind.size());
        buffer->appendBuffer(serialized(Dict("fa_ctx"_S, c.context, "fa_name"_S, c.name, "fa_size"_S, 2)));
        buffer->appendString("hi"_S);
        IntoFolder delegate(path("out"));
        BaseObject* file = makeRetained<BaseSerializer>(buffer, &delegate)->unserializeObjectFromIO();
        EXPECT_EQ(file != nullptr, c.result != nullptr) << c.context << " " << c.name;
        // The path is looked at only if a file is expected, as path can't be given a null name.
        EXPECT_TRUE(!c.result || contentOf(path(c.result)) == "hi") << c.result;
    }
}

TEST_F(BaseSerializerTest, AMissingFileBecomesAnEmptyEntry) {
    BaseFile* file = fileWith("a.txt", "x");
    BaseFile::deleteFile(path("a.txt"));
    // With the file gone from disk, its entry holds an empty dictionary and no content. Reading
    // that gives a file object that does not exist, rather than null.
    EXPECT_EQ(hexadecimal(serialized(file)), "02 00 15 00 00");
    BaseFile* read = castToBaseFile(unserialized({"\x02\x00\x15\x00\x00", 5}));
    ASSERT_TRUE(read);
    EXPECT_FALSE(read->exists());
}

TEST_F(BaseSerializerTest, TheIndexTellsWhereTheBytesOfFilesLie) {
    class Index : public BaseSerializerDelegate {
    public:
        // Called once for each file in the stream. "fo_pk" tells where the content of that file
        // begins, counted from the start of the stream.
        BaseString* getPathForIncommingFile(BaseDictionary* attributes) override {
            places.push_back(attributes->longLongForKey("fo_pk"_S));
            return ""_S;
        }
        // Keeps the total of the latest call, which at the end is 11: 5 bytes of "first" and 6 of
        // "second".
        void serializationProgress(uint64_t, uint64_t total) override { bytes = total; }
        std::vector<int64_t> places;
        uint64_t bytes = 0;
    } index;
    BaseBuffer* bytes = serialized(Array(fileWith("a", "first"), fileWith("b", "second")));
    BaseFile::writeBufferToPath(path("stream"), bytes);
    BaseFile* stream = BaseFile::fileAtPath(path("stream"), BaseFile::OpenForReading);
    const auto serializer = makeRetained<BaseSerializer>(stream, &index);
    serializer->setMode(BaseSerializer::IndexFiles);
    EXPECT_TRUE(serializer->unserializeObjectFromIO());
    // The files are called "a" and "b" so that the first match of each text is the content itself
    // and not a name in the attributes.
    EXPECT_THAT(index.places, testing::ElementsAre(bytes->view().find("first"), bytes->view().find("second")));
    EXPECT_EQ(index.bytes, 11u);
}

TEST(BaseSerializerNesting, FilesInFilesHaveALimitToo) {
    std::string bytes;
    // Where the attributes of a file should follow, another file begins, 131250 times over. This
    // nests by another route than arrays do and must be stopped as well, before the stack is used
    // up.
    for (int i = 0; i < 131250; ++i) bytes.append("\x02\x00", 2);
    EXPECT_EQ(unserialized(bytes), nullptr);
}

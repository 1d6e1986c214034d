/*
 * Exercises files on a real disk within a temporary folder: open modes, positions, atomic and
 * resumable writes, copies, folders, attributes and name patterns. Most tests write a file through
 * the fixture, work on it with BaseFile and read it back by name, so they see what another reader
 * would see. Objects live until their autorelease pool ends, so tests that depend on a file being
 * closed open a pool of their own or hold the file in a Retained. Two tests look for torn or mixed
 * contents, one with parallel threads and one with a writer that is killed.
 */
#include "core/io/BaseFile.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/containers/BaseDictionary.h"
#include "core/text/paths.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"
#include "fixtures/killWhileWriting.h"

namespace {

class BaseFileTest : public testing::Test {
protected:
    BaseString* path(std::string_view name) { return str(folder.path(name)); }
    // Replaces a file that is already there, and returns the path, so that a call can stand right
    // where a path is needed.
    BaseString* fileWith(std::string_view name, std::string_view content) {
        EXPECT_TRUE(BaseFile::writeStringToFile(path(name), str(content)));
        return path(name);
    }
    std::string contentOf(std::string_view name) {
        auto* content = BaseFile::contentsAtPath(path(name));
        // A missing file gives a text of its own, so it cannot be mistaken for an empty one.
        return content ? std::string(content->view()) : "(missing)";
    }
    std::string namesIn(std::string_view name) {
        // The names are copied into a std::string before this pool ends and takes the joined
        // string with it.
        BaseAutoreleaseInstance pool;
        return BaseString::componentsJoinedByString(make<BaseFile>(path(name))->contentsOfDirectory(true), " "_S)
            ->utf8();
    }
    // Objects from the helpers stay alive for the whole test, unless a test opens an inner pool
    // around them.
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
};

// readIO sets size to the number of bytes it read, so near the end of a file the result is shorter
// than asked for.
std::string nextBytes(BaseFile* file, std::size_t size) {
    std::string bytes(size, 0);
    file->readIO(bytes.data(), size);
    return bytes.substr(0, size);
}

}  // namespace

TEST_F(BaseFileTest, OpenModesTreatContentAndMissingFilesAsTheySay) {
    // Each mode is tried on a missing file and then on one that holds "old". Where the content
    // stays "old", or becomes empty, the write of "new" had no effect: only OpenEmpty and
    // OpenForAppending let it through.
    const struct {
        BaseFile::OpenMode mode;
        bool acceptsMissing;
        const char* contentAfterWriting;
    } cases[] = {
        {BaseFile::MustExist, false, "old"}, {BaseFile::CreateIfMissing, true, "old"},
        {BaseFile::CreateEmpty, true, ""},   {BaseFile::OpenForReading, false, "old"},
        {BaseFile::OpenEmpty, true, "new"},  {BaseFile::OpenForAppending, true, "oldnew"},
    };
    for (const auto& c : cases) {
        {
            // Ending this pool releases the file and so closes it, before its content is read
            // below.
            BaseAutoreleaseInstance closing;
            EXPECT_EQ(BaseFile::fileAtPath(path("missing"), c.mode) != nullptr, c.acceptsMissing) << c.mode;
            EXPECT_EQ(BaseFile::fileExistsAtPath(path("missing")), c.acceptsMissing) << c.mode;
            auto* file = BaseFile::fileAtPath(fileWith("file", "old"), c.mode);
            ASSERT_NE(file, nullptr);
            file->writeIO("new", 3);
        }
        EXPECT_EQ(contentOf("file"), c.contentAfterWriting) << c.mode;
        // Some modes have created the file, and the next case needs it to be missing again.
        BaseFile::deleteFile(path("missing"));
    }
    // A folder cannot be opened as a file, not even in a mode that accepts missing ones.
    EXPECT_EQ(BaseFile::fileAtPath(str(folder.path()), BaseFile::OpenEmpty), nullptr);
}

TEST_F(BaseFileTest, ReadingAndWritingTakeTurnsAtOnePosition) {
    auto* file = BaseFile::fileAtPath(fileWith("file", "0123456789"), BaseFile::OpenForAppending);
    // Reading from 2 to 4 puts "ab" at 4, the next read takes 6 and 7, and the skip leads from 8
    // to 9. Three bytes from there reach beyond the old end and make the length 12.
    ASSERT_TRUE(file->setOffset(2));
    EXPECT_EQ(nextBytes(file, 2), "23");
    EXPECT_TRUE(file->writeIO("ab", 2));
    EXPECT_EQ(nextBytes(file, 2), "67");
    EXPECT_TRUE(file->skip(1));
    EXPECT_EQ(file->getOffset(), 9);
    EXPECT_TRUE(file->writeIO("xyz", 3));
    EXPECT_EQ(file->getLength(), 12);
    EXPECT_FALSE(file->setOffset(-1));
    // No atomic write was begun, yet this returns true, and what was written can be read by name
    // afterwards.
    EXPECT_TRUE(file->commitAtomicWrite());
    EXPECT_EQ(contentOf("file"), "0123ab678xyz");
}

TEST_F(BaseFileTest, ABufferIsWrittenOverTheBeginningOfAFileThatExists) {
    BaseBuffer* bytes = BaseBuffer::bufferWithBytes("new", 3);
    // Only the first three bytes change and the rest of the old content stays, unlike with
    // writeStringToFile. A missing file is not created.
    EXPECT_TRUE(make<BaseFile>(fileWith("file", "old content"))->writeBufferToFile(bytes));
    EXPECT_EQ(contentOf("file"), "new content");
    EXPECT_FALSE(make<BaseFile>(path("missing"))->writeBufferToFile(bytes));
    EXPECT_EQ(contentOf("missing"), "(missing)");
}

TEST_F(BaseFileTest, TheCLibraryOpensFilesByTheSameNames) {
    std::FILE* file = fopenUTF8(fileWith("Zoë: 1", "x")->utf8(), "rb");
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(std::fgetc(file), 'x');
    std::fclose(file);
}

TEST_F(BaseFileTest, PositionsReachBeyondFourGigabytes) {
    // More than 2^32, which is about 4.29 billion, so a position cut to 32 bits would land
    // elsewhere.
    constexpr int64_t far = 5'000'000'000;
    BaseString* name = fileWith("sparse", "");
    // Setting the length makes the file long without writing its bytes. Opening for appending then
    // starts at that end.
    ASSERT_TRUE(make<BaseFile>(name)->setLength(far));
    auto* file = BaseFile::fileAtPath(name, BaseFile::OpenForAppending);
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(file->getOffset(), far);
    EXPECT_TRUE(file->writeIO("end", 3));
    // skip has to carry the whole distance in one call, as setOffset does elsewhere.
    EXPECT_TRUE(file->setOffset(0) && file->skip(far));
    EXPECT_EQ(nextBytes(file, 10), "end");
}

TEST_F(BaseFileTest, AByteOrderMarkIsReadOnlyAsRawBytes) {
    // The mark is three bytes. readIO passes over it at the start of the file, also after going
    // back to 0, while getNextBytes returns all 7 bytes.
    const std::string text = "\xEF\xBB\xBFtext";
    auto* file = BaseFile::fileAtPath(fileWith("marked", text), BaseFile::OpenForReading);
    EXPECT_EQ(nextBytes(file, 100), "text");
    EXPECT_TRUE(file->setOffset(0));
    const uint8_t* bytes = nullptr;
    EXPECT_EQ(file->getNextBytes(bytes, 100), text.size());
    EXPECT_EQ(contentOf("marked"), "text");

    // The file is shorter than a mark, so looking for one must not lose its two bytes.
    auto* tiny = BaseFile::fileAtPath(fileWith("tiny", "ab"), BaseFile::OpenForReading);
    EXPECT_EQ(nextBytes(tiny, 100), "ab");
}

TEST_F(BaseFileTest, ContentsAreThoseOfTheFileThatIsOpened) {
    auto* file = make<BaseFile>(fileWith("replaced", "old"));
    // The file changes after the object was made but before it is opened. A length remembered from
    // "old" would cut the text to three letters.
    fileWith("replaced", "longer");
    auto* contents = file->getContents();
    ASSERT_NE(contents, nullptr);
    EXPECT_EQ(contents->view(), "longer");
}

TEST_F(BaseFileTest, AnAtomicWriteShowsOnlyWhenItIsCommitted) {
    BaseString* target = fileWith("a.json", "old");
    {
        // Retained directly and not left to the pool, so the object ends with this block, and its
        // uncommitted temporary file with it.
        const auto file = makeRetained<BaseFile>(target);
        ASSERT_TRUE(file->beginAtomicWrite(false));
        file->writeIO("new", 3);
        // The temporary file is read through a second object below, which sees only what has left
        // the buffer of this one.
        file->flush();
        EXPECT_EQ(contentOf("a.json"), "old");
        EXPECT_EQ(contentOf(".a.json.temp"), "new");
    }
    EXPECT_EQ(contentOf("a.json"), "old") << "never committed";
    EXPECT_FALSE(BaseFile::fileExistsAtPath(path(".a.json.temp")));
}

TEST_F(BaseFileTest, WritersOfOneFileDoNotDisturbEachOther) {
    BaseString* target = fileWith("a.json", "old");
    // A leftover under the usual temporary name, with its times set far back. It must neither
    // block the writers nor end up in their files.
    platform::setFileTimes(fileWith(".a.json.temp", "of a killed program")->utf8(), 0, 0);
    const auto first = makeRetained<BaseFile>(target), second = makeRetained<BaseFile>(target);
    ASSERT_TRUE(first->beginAtomicWrite(false));
    // Both writes are open at once, so they cannot share a temporary file. The later commit wins
    // as a whole.
    ASSERT_TRUE(second->beginAtomicWrite(false));
    first->writeIO("first", 5);
    second->writeIO("second", 6);
    EXPECT_TRUE(first->commitAtomicWrite());
    EXPECT_EQ(contentOf("a.json"), "first");
    EXPECT_TRUE(second->commitAtomicWrite());
    EXPECT_EQ(contentOf("a.json"), "second");
    // Neither the leftover nor a temporary file of the two writers is listed any more.
    EXPECT_EQ(namesIn(""), "a.json");
}

TEST_F(BaseFileTest, AResumableWriteFindsWhatTheLastOneLeft) {
    BaseString* target = path("download");
    {
        const auto interrupted = makeRetained<BaseFile>(target);
        // With true, what was written stays when the object ends without a commit, where with
        // false it would be deleted.
        ASSERT_TRUE(interrupted->beginAtomicWrite(true));
        interrupted->writeIO("first half, ", 12);
    }
    const auto resumed = makeRetained<BaseFile>(target);
    ASSERT_TRUE(resumed->beginAtomicWrite(true));
    ASSERT_EQ(resumed->getLength(), 12);
    // The 12 bytes found are those of "first half, ", and writing goes on right behind them.
    resumed->setOffset(12);
    resumed->writeIO("second half", 11);
    EXPECT_TRUE(resumed->commitAtomicWrite());
    EXPECT_EQ(contentOf("download"), "first half, second half");
}

TEST_F(BaseFileTest, CopiesAndMovesThatFailLeaveBothSidesAsTheyWere) {
    BaseString* a = fileWith("a", "A");
    BaseFile::createDirectoryAtPath(path("folder"), false);
    // A copy onto itself is refused; emptying the target first would destroy the source.
    EXPECT_FALSE(BaseFile::copyFile(a, a));
    // The source is missing, so the existing target must not be touched, which the check of "a"
    // confirms.
    EXPECT_FALSE(BaseFile::copyFile(path("missing"), a));
    EXPECT_FALSE(BaseFile::movePath(path("missing"), a));
    EXPECT_FALSE(BaseFile::copyFile(a, path("folder")));
    EXPECT_EQ(contentOf("a"), "A");

    // The target is longer than the source, so anything left of it would show behind the "A".
    EXPECT_TRUE(BaseFile::copyFile(a, fileWith("b", "longer than A")));
    EXPECT_TRUE(BaseFile::movePath(a, path("c")));
    EXPECT_EQ(namesIn(""), "b c folder");
    EXPECT_EQ(contentOf("b") + contentOf("c"), "AA");
}

TEST_F(BaseFileTest, ThreadsThatReplaceOneFileDoNotMixTheirContents) {
    BaseString* target = fileWith("shared", "0");
    inParallel(4, [&](int thread) {
        BaseAutoreleaseInstance threadPool;
        // Each thread writes its own digit and a length of its own, so a mixed file would contain
        // two different characters.
        BaseString* content =
            str(std::string(200'000 + static_cast<std::size_t>(thread), static_cast<char>('1' + thread)));
        for (int i = 0; i < 10; ++i) {
            EXPECT_TRUE(BaseFile::writeStringToFile(target, content));
            const auto found = BaseFile::contentsAtPath(target)->view();
            // Whichever thread wrote last, all characters must equal the first. This holds for
            // each read while others are writing.
            EXPECT_EQ(found.find_first_not_of(found[0]), found.npos);
        }
    });
    EXPECT_EQ(namesIn(""), "shared");
}

TEST_F(BaseFileTest, FoldersAreMadeWithTheirParentsAndOnlyWhereNoFileStands) {
    // Without the second argument only the last folder is made, so missing parents make the call
    // fail.
    EXPECT_FALSE(BaseFile::createDirectoryAtPath(path("x/y/z"), false));
    EXPECT_TRUE(BaseFile::createDirectoryAtPath(path("x/y/z/"), true));
    EXPECT_TRUE(BaseFile::createDirectoryAtPath(path("x/y/z"), false)) << "it is there";
    fileWith("x/file", "");
    // A file of that name is no folder, and nothing can be made below it either.
    EXPECT_FALSE(BaseFile::createDirectoryAtPath(path("x/file"), false));
    EXPECT_FALSE(BaseFile::createDirectoryAtPath(path("x/file/y"), true));

    // A folder with contents is kept unless WithContents is given.
    EXPECT_FALSE(BaseFile::deleteFile(path("x")));
    // z goes, then y, which has become empty. x stays because it still holds a file.
    EXPECT_TRUE(BaseFile::deleteFile(path("x/y/z"), BaseFile::WithEmptyParents));
    EXPECT_EQ(namesIn("x"), "file");
    EXPECT_TRUE(BaseFile::deleteFile(path("x"), BaseFile::WithContents));
    EXPECT_FALSE(BaseFile::fileExistsAtPath(path("x")));
}

TEST_F(BaseFileTest, AttributesTellNameKindSizeAndDates) {
    const auto file = makeRetained<BaseFile>(fileWith("Paris: Lyon.gpx", "12345"));
    // The dates lose their fraction, so 1000.9 is read back as 1000.
    file->setFileDatesFromAttributes(Dict("fa_adate"_S, make<BaseDate>(1000.9), "fa_mdate"_S, make<BaseDate>(2000.9)));
    // A second object for the same path has to get the attributes from the disk and cannot repeat
    // what the first one was given.
    auto* known = makeRetained<BaseFile>(file->getPath())->attributes();
    EXPECT_STREQ(known->stringForKey("fa_name"_S)->utf8(), "Paris: Lyon.gpx");
    EXPECT_STREQ(known->stringForKey("fa_type"_S)->utf8(), "ft_reg");
    EXPECT_EQ(known->intForKey("fa_size"_S), 5);
    EXPECT_EQ(known->objectForKey<BaseDate>("fa_adate"_S)->seconds(), 1000);
    EXPECT_EQ(known->objectForKey<BaseDate>("fa_mdate"_S)->seconds(), 2000);
    EXPECT_EQ(namesIn(""), "Paris: Lyon.gpx");
}

TEST_F(BaseFileTest, ObjectsAreWrittenAsSortedJSON) {
    EXPECT_TRUE(Dict("b"_S, 2, "a"_S, 1)->writeToFile(path("object.json")));
    // The keys were given as b and a, but come out sorted, so equal objects make equal files.
    EXPECT_EQ(contentOf("object.json"), R"({ "a" : 1, "b" : 2 })");
    // Writing does not create the missing folder.
    EXPECT_FALSE(Dict()->writeToFile(path("missing/object.json")));
}

TEST_F(BaseFileTest, TemporaryFilesGoWithTheirObject) {
    // Declared outside the block and retained, because the path is needed after the pool has
    // released the file.
    Retained<BaseString> temporary;
    {
        BaseAutoreleaseInstance closing;
        auto* file = BaseFile::createTemporaryFile("raw"_S);
        ASSERT_NE(file, nullptr);
        EXPECT_TRUE(file->isRegularFile());
        temporary = file->getPath();
        EXPECT_TRUE(temporary->hasPrefix(BaseFile::temporaryDirectory()) && temporary->hasSuffix(".raw"_S));
    }
    EXPECT_FALSE(BaseFile::fileExistsAtPath(temporary));
}

TEST_F(BaseFileTest, NamesAreFoundByPatternAndFreeOnesMade) {
    fileWith("Flight.rte", "");
    fileWith("Flight 1.rte", "");
    fileWith("notes.txt", "");
    // "Flight" and "Flight 1" are taken, so the number goes on to 2.
    EXPECT_EQ(BaseFile::uniquePath(str(folder.path()), "Flight"_S, "rte"_S)->view(), folder.path("Flight 2.rte"));

    // Case does not matter, ? stands for one character and * for any number. In "n*t?t" the star
    // takes "otes." and the question mark the x. The last pattern needs a name that ends in x, so
    // nothing is found.
    const struct {
        const char *pattern, *found;
    } cases[] = {
        {"*.rte", "Flight 1.rte Flight.rte"}, {"flight?1*", "Flight 1.rte"}, {"n*t?t", "notes.txt"}, {"*.*x", ""}};
    for (const auto& c : cases) {
        auto* found = BaseFile::findFilesWithPattern(path(c.pattern));
        EXPECT_STREQ(BaseString::componentsJoinedByString(found, " "_S)->utf8(), c.found) << c.pattern;
    }
    // An empty file has size 0 and a missing one -1, so callers can tell them apart.
    EXPECT_EQ(BaseFile::fileSizeAtPath(path("notes.txt")), 0);
    EXPECT_EQ(BaseFile::fileSizeAtPath(path("missing")), -1);
}

TEST(KilledWriter, LeavesEveryFileWhole) {
    // A whole file is 300,000 times the same letter.
    const auto write = [](const std::string& folder) {
        // The letter lives on from one call to the next and goes round from z to a, so successive
        // rounds write different letters and a mix of old and new shows.
        static char letter = 'a';
        letter = letter == 'z' ? 'a' : static_cast<char>(letter + 1);
        BaseAutoreleaseInstance pool;
        BaseString* written = str(folder + "/written");
        BaseFile::writeStringToFile(written, str(std::string(300'000, letter)));
        BaseFile::copyFile(written, str(folder + "/copied"));
        BaseFile::copyFile(written, str(folder + "/source"));
        // The source exists only between copy and move, so it may be missing after a kill and is
        // not checked below.
        BaseFile::movePath(str(folder + "/source"), str(folder + "/moved"));
    };
    killWhileWriting(write, [](const std::string& folder) {
        BaseAutoreleaseInstance pool;
        for (const char* name : {"written", "copied", "moved"}) {
            auto* content = BaseFile::contentsAtPath(str(folder + "/" + name));
            // Each file must be there under its name, in the old or the new state but never absent
            // or partly written.
            ASSERT_NE(content, nullptr) << name;
            EXPECT_EQ(content->length(), 300'000u) << name;
            EXPECT_EQ(std::string_view::npos, content->view().find_first_not_of(content->view()[0])) << name;
        }
    });
}

TEST_F(BaseFileTest, KnowsTheRoomOnTheDiskAlsoForWhatIsToBeMade) {
    const uint64_t room = BaseFile::availableDiskCapacity(path(""));
    EXPECT_GT(room, 0u);
    // The bound of 2^60 bytes rejects a wild value. The last check asks for a path whose folders
    // do not exist yet and still expects a sensible answer.
    EXPECT_LT(room, uint64_t{1} << 60);
    EXPECT_LT(BaseFile::availableDiskCapacity(path("not/yet/there")), uint64_t{1} << 60);
}

#include <gtest/gtest.h>

#include <cstring>

#include "core/io/BaseFile.h"
#include "core/io/BaseMemoryMap.h"
#include "core/io/CachedFileBinaryData.h"
#include "core/io/IOMemoryBlock.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"

TEST(IOMemoryBlock, GivesWhatIsThereAndTakesOnlyWhatFits) {
    char memory[11] = "0123456789";
    IOMemoryBlock block(memory, 10);
    char read[16] = {};
    std::size_t size = sizeof read;
    EXPECT_TRUE(block.readIO(read, size));
    EXPECT_EQ(size, 10u);
    EXPECT_FALSE(block.readIO(read, size));
    EXPECT_TRUE(block.setOffset(8));
    EXPECT_FALSE(block.writeIO("abcd", 4));
    EXPECT_TRUE(block.writeIO("ab", 2));
    EXPECT_STREQ(memory, "01234567ab");
    EXPECT_FALSE(block.setOffset(11));
}

TEST(BaseMemoryMap, ShowsAFileAsMemoryUnderItsGenericName) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("a:b"));
    ASSERT_TRUE(BaseFile::writeStringToFile(path, "content"_S));
    {
        const auto map = makeRetained<BaseMemoryMap>(path, false);
        ASSERT_EQ(map->length(), 7u);
        std::memcpy(map->bytes(), "CON", 3);
    }
    EXPECT_EQ(BaseFile::contentsAtPath(path)->view(), "CONtent");
    EXPECT_EQ(makeRetained<BaseMemoryMap>(str(folder.path("missing")), true)->bytes(), nullptr);
}

TEST(CachedFileBinaryData, ReadsAFileOnce) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("icon"));
    EXPECT_EQ(CachedFileBinaryData::getFileBinaryData(path), nullptr);
    ASSERT_TRUE(BaseFile::writeStringToFile(path, "first"_S));
    EXPECT_EQ(CachedFileBinaryData::getFileBinaryData(path)->view(), "first");
    ASSERT_TRUE(BaseFile::writeStringToFile(path, "second"_S));
    EXPECT_EQ(CachedFileBinaryData::getFileBinaryData(path)->view(), "first");
}

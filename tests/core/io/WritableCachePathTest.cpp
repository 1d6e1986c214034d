#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/io/writableCachePath.h"
#include "core/text/Format.h"
#include "fixtures/TemporaryFolder.h"

TEST(WritableCachePath, IsThatOfACopyWhereTheFileCannotBeWrittenUnlessItIsLarge) {
    const TemporaryFolder folder;
    const auto file = [&](const std::string& name, int64_t size, bool isWritable) {
        BaseString* path = str(folder.path(name));
        EXPECT_TRUE(BaseFile::fileAtPath(path, BaseFile::CreateEmpty)->setLength(size));
        // Permissions would not stop an administrator.
        if (!isWritable) BaseFile::createDirectoryAtPath(formatted("%S-probe", path), true);
        return path;
    };
    BaseString *writable = file("a.db", 10, true), *little = file("b.db", 10, false);
    BaseString* large = file("c.db", 40 << 20, false);

    EXPECT_EQ(writableCachePath(writable)->view(), writable->view());
    EXPECT_EQ(writableCachePath(large)->view(), large->view());
    BaseString* copy = writableCachePath(little);
    ASSERT_NE(copy->view(), little->view());
    EXPECT_EQ(BaseFile::fileSizeAtPath(copy), 10);
    EXPECT_EQ(BaseFile::fileSizeAtPath(little), 10);
    BaseFile::deleteFile(copy->stringByDeletingLastPathComponent(), BaseFile::WithContents);
}

#include <gtest/gtest.h>

#include "core/io/fileNames.h"

TEST(FileNames, WhatWindowsRefusesIsEncodedAndComesBack) {
    const struct {
        const char *name, *encoded;
    } cases[] = {
        {"a:b", "a\uF03Ab"},
        {"tab\there", "tab\uF009here"},
        {"report.", "report\uF02E"},
        {"report ", "report\uF020"},
        {"LPT3", "LP\uF0543"},
        {"con.txt", "co\uF06E.txt"},
        {"nul.tar.gz", "nu\uF06C.tar.gz"},
        {"aux .txt", "au\uF078 .txt"},
        {".", "."},
        {"..", ".."},
        {"a.", "a."},
        {"com10", "com10"},
        {"Zürich", "Zürich"},
        {"", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(fileNames::encoded(c.name), c.encoded);
        EXPECT_EQ(fileNames::encoded(c.encoded), c.encoded) << "encoding twice";
        EXPECT_EQ(fileNames::decoded(c.encoded), c.name);
    }
}

TEST(FileNames, PathsAreEncodedByComponentButForTheDrive) {
    const struct {
        const char *path, *encoded;
    } cases[] = {
        {"C:/con/aux.txt", "C:/co\uF06E/au\uF078.txt"},
        {"C:", "C:"},
        {"a\\b", "a/b"},
        {"//server/x:y/", "//server/x\uF03Ay/"},
        {"/", "/"},
        {"a/C:/b", "a/C\uF03A/b"},
        {"\\\\?\\C:\\a\\b?", "C:/a/b\uF03F"},
        {"\\\\?\\UNC\\server\\a", "//server/a"},
        {"//?/a", "//\uF03F/a"},
    };
    for (const auto& c : cases) EXPECT_EQ(fileNames::encodedPath(c.path), c.encoded);
}

TEST(FileNames, PathsFromOutsideMustStayInTheirFolder) {
    for (const char* path : {"..", "a/../../b", "a\\..\\b", "../x"})
        EXPECT_TRUE(fileNames::leavesItsFolder(path)) << path;
    EXPECT_TRUE(fileNames::leavesItsFolder({"a\0b", 3}));
    for (const char* path : {"", "a/b", "/a", "..a/b..", "...", "C:x"})
        EXPECT_FALSE(fileNames::leavesItsFolder(path)) << path;
}

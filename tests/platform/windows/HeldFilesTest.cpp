/*
 * Checks that removeEntry outlasts a file that is held open. The handle doesn't share deletion, so
 * the file can't be removed until the other thread closes it after about 100 milliseconds.
 */
#include <gtest/gtest.h>
#include <windows.h>

#include <thread>

#include "fixtures/TemporaryFolder.h"

TEST(HeldFiles, AreDeletedOnceTheVirusScannerLetsGo) {
    const TemporaryFolder folder;
    const std::string path = folder.path("route");
    const HANDLE scanner = CreateFileW(platform::filePath(path).c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr,
                                       CREATE_NEW, FILE_ATTRIBUTE_NORMAL, nullptr);
    ASSERT_NE(scanner, INVALID_HANDLE_VALUE);
    std::thread scan([=] {
        Sleep(100);
        CloseHandle(scanner);
    });
    EXPECT_TRUE(platform::removeEntry(path));
    scan.join();
}

#include "communication/URLHelper.h"

#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseBuffer.h"
#include "fixtures/TemporaryFolder.h"
#include "server/HttpServer.h"

TEST(URLHelper, AnInstallationNamesItsOwnServers) {
    auto* const settings = ConfigurationManager::sharedInstance();
    const auto* const standard = URLHelper::sharedInstance()->getTileServerURL();
    ASSERT_NE(standard, nullptr);
    settings->setValue("VoskelTileServerURL"_S, "http://tiles.example/"_S);
    EXPECT_STREQ(URLHelper::sharedInstance()->getTileServerURL()->utf8(), "http://tiles.example/");
    settings->removeValue("VoskelTileServerURL"_S);
    EXPECT_STREQ(URLHelper::sharedInstance()->getTileServerURL()->utf8(), standard->utf8());
}

TEST(URLHelper, FetchesWhatWebAndFileURLsLeadTo) {
    const HttpServer server([](const HttpServer::Request&) -> HttpServer::Response { return {.body = "web"}; });
    const TemporaryFolder folder;
    BaseFile::writeStringToFile(str(folder.path("text")), "file"_S);
    const std::string web = server.url("/")->utf8();
    const std::string files = (folder.path().starts_with('/') ? "file://" : "file:///") + folder.path();
    const struct {
        std::string url;
        const char* content;
    } cases[] = {
        {web, "web"},
        {"HTTP" + web.substr(4), "(null)"},
        {files + "/text", "file"},
        {files + "/missing", "(null)"},
        {files, "(null)"},
        {"ftp://127.0.0.1/", "(null)"},
    };
    for (const auto& c : cases) {
        BaseBuffer* content = contentsOfURLString(str(c.url));
        EXPECT_STREQ(content ? BaseString::stringWithBuffer(content)->utf8() : "(null)", c.content) << c.url;
    }
    EXPECT_EQ(contentsOfURLString(nullptr), nullptr);
}

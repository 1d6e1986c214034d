/*
 * Makes a symbolic link that leads to itself, so that the state of all paths below it can't be
 * told, and checks that these are not taken for missing. The first test does so for file functions
 * and a document, the second for the list of installed resources.
 */
#include <gtest/gtest.h>

#include "addon/packages/BaseInstalledAddon.h"
#include "core/formats/BaseDocument.h"
#include "core/io/BaseFile.h"
#include "core/io/isMissing.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"

TEST(OutOfReach, IsNotTheSameAsMissing) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    // As with a server that is away, nobody can tell what is in a folder that leads to itself.
    std::filesystem::create_symlink("away", folder.path("away"));
    BaseString *away = str(folder.path("away")), *route = str(folder.path("away/Route.rte"));
    EXPECT_TRUE(isMissing(str(folder.path("none"))));
    EXPECT_FALSE(isMissing(route));
    // If the route counted as missing, its own name would be handed out as free.
    EXPECT_NE(BaseFile::uniquePath(away, "Route"_S, "rte"_S)->view(), route->view()) << "which may be taken";

    LoggedMessages log;
    EXPECT_EQ(BaseFile::contentsAtPath(route), nullptr);
    EXPECT_EQ(log.count("symbolic links"), 1) << "the reason";

    const auto document = makeRetained<BaseDocument>();
    document->setFilePath(route);
    EXPECT_FALSE(document->load());
    EXPECT_TRUE(document->isOutOfReach());
    // The file was never read, so saving must fail rather than replace content that nobody has
    // seen.
    EXPECT_FALSE(document->save());
}

TEST(OutOfReach, InstalledResourcesAreNotForgotten) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseInstalledAddon::setDocumentsFolder(str(folder.path()));
    std::filesystem::create_symlink("away", folder.path("away"));
    // The path of this entry lies below the looping link. Dropping the entry on save, as if its
    // file were gone, would lose the hash as well.
    BaseFile::writeStringToFile(str(folder.path("charts.bir")),
                                formatted(R"({"west": {"path": "%s/west.hpk", "hash": "1"}})", folder.path("away")));
    auto* charts = make<BaseInstalledAddon>("charts"_S);
    EXPECT_TRUE(charts->save());
    EXPECT_EQ(charts->getStateForResource("west"_S), InstalledResourceState::Installed);
    EXPECT_TRUE(orEmpty(cast<BaseDictionary>(charts->valueForKey("west"_S)))->containsKey("hash"_S));
    BaseInstalledAddon::setDocumentsFolder(nullptr);
}

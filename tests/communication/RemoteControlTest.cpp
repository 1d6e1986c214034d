#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "communication/RPCServer.h"
#include "communication/RPCServerListener.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/settings/ConfigurationManager.h"
#include "fixtures/ChildProcess.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/RemotePeer.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr const char* folderVariable = "VENDRAMIX_FOLDER_OF_SERVED_PROCESS";

/// Lets peers in, as a running map does, and never returns.
/// A developer's tool that can stop reading, as one does in a debugger.
class PausedTool final : public Object<"PausedTool">, public IOAbstract {
public:
    void send(const std::string& line) {
        std::lock_guard lock(mutex_);
        requests_ += line + "\n";
    }
    std::string received() {
        std::lock_guard lock(mutex_);
        return received_;
    }

    bool readIO(void* buffer, std::size_t& size) override {
        const auto take = [&] {
            std::lock_guard lock(mutex_);
            size = requests_.copy(static_cast<char*>(buffer), size);
            requests_.erase(0, size);
            return size > 0;
        };
        const std::size_t wanted = size;
        return eventually([&] {
                   size = wanted;
                   return take() || hasLeft;
               }) &&
               size > 0;
    }
    bool writeIO(const void* bytes, std::size_t size) override {
        if (isPaused && !eventually([&] { return !isPaused; })) isPaused = false;
        std::lock_guard lock(mutex_);
        received_.append(static_cast<const char*>(bytes), size);
        return true;
    }
    bool flush() override { return true; }
    int64_t getOffset() override { return -1; }
    bool setOffset(int64_t) override { return false; }
    int64_t getLength() override { return -1; }

    std::atomic<bool> isPaused = false, hasLeft = false;

private:
    std::mutex mutex_;
    std::string requests_, received_;
};

/// Runs request lines to their end, as those of a dropped file.
void runScript(const std::string& lines) {
    auto* server = make<RPCServer>(BaseBuffer::bufferWithBytes(lines.data(), lines.size()), "a.voskeldebug"_S);
    server->startThread();
    server->waitForState(BaseThread::Finished);
    server->stopThread();
}

[[noreturn]] void serveForever(const std::string& folder) {
    StoragePaths::setRootDirectory(str(folder));
    BaseFile::createDirectoryAtPath(str(folder + "/VoskelDebug"), true);
    RPCServer::enableAutomaticVoskelDebugExecuteFromDir(str(folder + "/VoskelDebug"));
    ConfigurationManager::sharedInstance()->setValue("rpc.listenAddress"_S, str(addressFor(folder)));
    RPCServerListener::sharedInstance();
    for (;;) BaseThread::sleep(1);
}

}  // namespace

TEST(RemoteControl, AToolDrivesAnotherProcess) {
    if (const char* folder = std::getenv(folderVariable)) serveForever(folder);
    const TemporaryFolder folder;
    const ChildProcess process("RemoteControl.AToolDrivesAnotherProcess", folderVariable, folder.path());
    if (!process.hasStarted()) GTEST_SKIP() << "this system starts no second process";
    RemotePeer peer;
    ASSERT_TRUE(eventually([&] { return peer.connect(addressFor(folder.path())); }));

    // Settings, by a script that is dropped and over the connection
    BaseFile::writeStringToFile(str(folder.path("script")),
                                "# a comment\nConfiguration {\n  test.other = 1\n  test.dropped = [1,\"two\"]\n}\n"_S);
    ASSERT_TRUE(BaseFile::movePath(str(folder.path("script")), str(folder.path("VoskelDebug/script.voskeldebug"))));
    const auto droppedValue = [&] {
        peer.send("Configuration {\ntest.dropped = ?\n}\n");
        return peer.readLine();
    };
    EXPECT_TRUE(eventually([&] { return droppedValue().ends_with("\t[1,\"two\"]"); }));
    EXPECT_TRUE(
        eventually([&] { return !BaseFile::fileExistsAtPath(str(folder.path("VoskelDebug/script.voskeldebug"))); }));

    // Methods
    const std::string manager = peer.ask("0\t7\tnull\tNotificationCenter::sharedInstance\t[]");
    ASSERT_THAT(manager, HasSubstr("OBJ(0x"));
    const std::string reference = manager.substr(manager.find('\t') + 1);
    EXPECT_THAT(peer.ask("0\t8\t" + reference + "\tgetClass\t[]"), "8\t\"NotificationCenter\"");
    EXPECT_THAT(peer.ask("0\t9\tnull\tNoSuchClass::method\t[]"), StartsWith("9\tERROR: "));
    EXPECT_THAT(peer.ask("6\t10\t" + reference), "10\tnull");
    EXPECT_THAT(peer.ask("6\t11\t" + reference), StartsWith("11\tERROR: ")) << "it was given one reference, not two";

    // Files, in and out
    const std::string bytes = "\xEF\xBB\xBF" + std::string(3000, 'x') + "\n";
    peer.send("3\t20\tsp_path_key_documents\tmap.bin\t" + std::to_string(bytes.size()) + "\n" + bytes);
    EXPECT_EQ(peer.readLine(), "20\ttrue");
    EXPECT_EQ(peer.ask("2\t21\tsp_path_key_documents\tmap.bin"), "21\t" + std::to_string(bytes.size()));
    EXPECT_EQ(peer.read(bytes.size()), bytes);
    EXPECT_THAT(peer.ask("2\t22\tsp_path_key_documents\tmissing"), HasSubstr("Cannot open"));
    for (const char* outside : {"sp_path_key_documents\t../../secret", "..\tsecret", "a/b\tc"})
        EXPECT_THAT(peer.ask(std::string("2\t23\t") + outside), HasSubstr("No storage path")) << outside;

    // Notifications
    EXPECT_THAT(peer.ask("5\t30\tkTest"), HasSubstr("OBJ("));
    peer.send("Notification {\nkTest = {\"a\":1}\n}\n");
    EXPECT_THAT(peer.readLine(), StartsWith("30\tkTest\t{\"a\":1}\t"));
    peer.readLine();  // the result of the post

    // The log, until the peer has enough of it
    const std::string sink = peer.ask("4\t40\terror\t%m");
    EXPECT_EQ(peer.ask("0\t41\tnull\tmissing\t[]"), "40\tError\tMethod 'missing' not found");
    EXPECT_THAT(peer.readLine(), StartsWith("41\tERROR: "));
    EXPECT_EQ(peer.ask("6\t42\t" + sink.substr(sink.find('\t') + 1)), "42\tnull");
    EXPECT_THAT(peer.ask("1\t43\tnull\tmissing\t[]"), StartsWith("43\tERROR: "));

    peer.send("9\t50\tno such type\n");
    EXPECT_TRUE(eventually([&] { return peer.readLine() == "(end)"; }));
}

TEST(RemoteControl, ASettingBehindTheBracketIsMissedAloud) {
    LoggedMessages log;
    RPCRequestReader reader;
    RPCRequest request;
    EXPECT_EQ(reader.read("Configuration { a = 1 }", request), RPCRequestReader::Nothing);
    EXPECT_EQ(log.count("needs a line of its own"), 1);
}

TEST(RemoteControl, NobodyWaitsForAToolThatHasAskedForNewsAndReadsNone) {
    const auto tool = makeRetained<PausedTool>();
    make<RPCServer>(tool.get())->startThread();
    tool->send("5\t1\tkNews");
    ASSERT_TRUE(eventually([&] { return tool->received().find("1\t") != std::string::npos; }));
    const std::string reply = tool->received().substr(tool->received().find("1\t") + 2);

    tool->isPaused = true;
    const std::string text(1000, 'x');
    for (int number = 0; number < 3000; ++number)
        NotificationCenter::notify("kNews"_S, Dict("number"_S, number, "text"_S, text));
    EXPECT_TRUE(tool->isPaused);
    EXPECT_TRUE(tool->isPaused) << "somebody has waited until it went on";
    tool->isPaused = false;

    tool->send("6\t2\t" + reply.substr(0, reply.find('\n')));
    EXPECT_TRUE(eventually([&] { return tool->received().ends_with("2\tnull\n"); }));
    EXPECT_THAT(tool->received(), HasSubstr("\"number\":999"));
    EXPECT_LT(tool->received().size(), 2'000'000u) << "what nobody reads must not fill the memory";
    tool->hasLeft = true;
}

TEST(RemoteControl, AToolThatLeavesTakesItsSubscriptionsAlong) {
    const auto tool = makeRetained<PausedTool>();
    makeRetained<RPCServer>(tool.get())->startThread();
    tool->send("5\t1\tkNews\n4\t2\tdebug\t");
    ASSERT_TRUE(eventually([&] { return tool->received().find("2\t") != std::string::npos; }));
    tool->hasLeft = true;
    EXPECT_TRUE(eventually([&] { return tool->referenceCount() == 1; })) << "its socket stays open";
}

TEST(RemoteControl, TheLogTellsWhereAScriptIsWrongButNotWhatItSays) {
    LoggedMessages log;
    runScript("Configuration {\nOSD_Password_key = hunter2\n}\n0\t1\tnull\tlogIm\t[\"hunter2\"]\nhunter2\n");
    for (const char* line : {"line 2 of a.voskeldebug", "line 4 of a.voskeldebug", "end at line 5"})
        EXPECT_EQ(log.count(line), 1) << line;
    EXPECT_EQ(log.count("hunter2"), 0);
}

TEST(RemoteControl, AnUploadReplacesAFileOnlyWhenAllOfItHasCome) {
    const TemporaryFolder folder;
    BaseString* const key = "folder_of_uploads"_S;
    StoragePaths::setPathForKey(str(folder.path()), key);
    BaseString* route = str(folder.path("route"));
    BaseFile::writeStringToFile(route, "old"_S);
    const auto content = [&] { return std::string(BaseFile::contentsAtPath(route)->view()); };
    runScript("3\t1\tfolder_of_uploads\troute\t8\nnew");
    EXPECT_EQ(content(), "old");
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(false)->count(), 3u) << "with . and ..";
    runScript("3\t1\tfolder_of_uploads\troute\t3\nnew");
    EXPECT_EQ(content(), "new");
}

TEST(RemoteControl, ADroppedFileRunsOnceAndSoDoesItsSuccessorThoughTheFolderIsWatchedAnewMeanwhile) {
    const TemporaryFolder folder;
    std::mutex mutex;
    std::vector<int> begun;
    const auto hasBegun = [&](std::vector<int> expected) {
        return eventually([&] {
            const std::lock_guard lock(mutex);
            return begun == expected;
        });
    };
    std::atomic<bool> mayEnd = false;
    const auto listener = makeRetained<BaseDictionary>();
    NotificationCenter::subscribe(
        listener.get(), "kDropped"_S,
        [&](NotificationMessage& message) {
            {
                const std::lock_guard lock(mutex);
                begun.push_back(message.data->intForKey("number"_S));
            }
            eventually([&] { return mayEnd.load(); });
        },
        NotifySync);
    const auto drop = [&](const char* number) {
        BaseString* written = str(folder.path("written"));
        BaseFile::writeStringToFile(written, formatted("Notification {\nkDropped = {\"number\":%s}\n}\n", number));
        BaseFile::movePath(written, str(folder.path("a.voskeldebug")));
    };

    drop("1");
    RPCServer::enableAutomaticVoskelDebugExecuteFromDir(str(folder.path()));
    ASSERT_TRUE(hasBegun({1}));
    RPCServer::enableAutomaticVoskelDebugExecuteFromDir(str(folder.path()));
    BaseThread::sleep(0.2);
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path("a.voskeldebug")))) << "its author may wait for the end";
    drop("2");
    mayEnd = true;
    EXPECT_TRUE(eventually([&] { return !BaseFile::fileExistsAtPath(str(folder.path("a.voskeldebug"))); }));
    EXPECT_TRUE(hasBegun({1, 2}));
}

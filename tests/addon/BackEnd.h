/*
 * Runs a local HTTP server beside the shared download queue, so that a test can script what each
 * path answers and then read what was asked. The server's handler and the test meet in one script
 * object, whose mutex guards answers, recorded requests and slow paths. A test sets its answers
 * first, triggers the code and then looks at the requests, the files in the temporary folder or
 * the log. The constructor redirects process-wide state, and the destructor puts it back.
 */
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <map>
#include <mutex>
#include <set>

#include "communication/BaseConnectivityManager.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "communication/URLHelper.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "server/HttpServer.h"

/// Tests against a server that gives each path the answer that the test has set for it, with the download queue at
/// work.
class BackEnd : public testing::Test {
protected:
    // The members are initialised before this body runs, so `temporaryBefore_` already holds the
    // former folder when the path is overwritten here.
    BackEnd() {
        setMainThread();
        StoragePaths::setPathForKey(str(folder.path("downloads")), "sp_path_key_temp"_S);
        BaseConnectivityManager::sharedManager(false)->setConnectivityState(true, true, false);
    }
    ~BackEnd() override {
        // Wakes the handlers that still wait, so that none sits out its 20 seconds while the
        // members are destroyed.
        endWaiting();
        queue->removeAllItems();
        BaseConnectivityManager::sharedManager(false)->setConnectivityState(false, false, false);
        StoragePaths::setPathForKey(temporaryBefore_, "sp_path_key_temp"_S);
    }

    void answer(const std::string& path, const std::string& body) {
        const std::lock_guard lock(script_->mutex);
        script_->answers[path] = body;
    }
    /// To the next request alone.
    void answerOnce(const std::string& path, const std::string& body) {
        const std::lock_guard lock(script_->mutex);
        script_->nextAnswers[path] = body;
    }
    /// While a path is slow, those who ask wait for their answer until `endWaiting`, or for 20 seconds.
    void setSlow(const std::string& path, bool isSlow) {
        const std::lock_guard lock(script_->mutex);
        if (isSlow)
            script_->slowPaths.insert(path);
        else
            script_->slowPaths.erase(path);
    }
    void endWaiting() {
        const std::lock_guard lock(script_->mutex);
        // A count and not a flag: it ends the waits that have begun, while a later request to a
        // slow path waits anew.
        ++script_->waitsEnded;
        script_->changed.notify_all();
    }
    /// The bodies of the requests for a path so far, without blanks.
    std::vector<std::string> requests(const std::string& path) {
        const std::lock_guard lock(script_->mutex);
        return script_->requests[path];
    }
    void hear(BaseString* name, NotificationCenter::Handler handler) {
        NotificationCenter::subscribeLambda(host_, name, std::move(handler));
    }

    static std::string md5(std::string_view content) { return BaseMD5::md5HexOfString(str(content))->utf8(); }
    std::string contentOf(std::string_view name) const {
        BaseBuffer* content = BaseFile::contentsAtPath(str(folder.path(name)));
        return content ? std::string(content->view()) : "(missing)";
    }
    BaseString* writeFile(std::string_view name, std::string_view content) const {
        BaseString* path = str(folder.path(name));
        BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent(), true);
        BaseFile::writeStringToFile(path, str(content));
        return path;
    }

private:
    struct Script {
        std::mutex mutex;
        std::map<std::string, std::string> answers, nextAnswers;
        std::map<std::string, std::vector<std::string>> requests;
        std::set<std::string> slowPaths;
        std::condition_variable changed;
        int waitsEnded = 0;

        HttpServer::Response serve(HttpServer::Request request) {
            std::unique_lock lock(mutex);
            // Blanks go inside quoted values too: "secret session" is recorded as "secretsession".
            std::erase_if(request.body, [](char c) { return c == ' ' || c == '\n' || c == '\t'; });
            // Recorded before any wait, so a test can see that a slow request has arrived.
            requests[request.path].push_back(request.body);
            // Taking the entry out is what limits it to one request. It goes before the standing
            // answer, and it never waits.
            if (const auto next = nextAnswers.extract(request.path)) return {200, next.mapped()};
            const auto known = answers.find(request.path);
            // Copied before the wait: a request that hangs gets the answer that stood when it
            // came, whatever the test sets meanwhile. A path without an answer gives 404, an empty
            // answer 200.
            const auto answer =
                known == answers.end() ? HttpServer::Response{404, ""} : HttpServer::Response{200, known->second};
            // The wait releases the mutex, so the test can go on setting answers and other
            // requests are served.
            if (slowPaths.contains(request.path))
                changed.wait_for(lock, std::chrono::seconds(20),
                                 [&, before = waitsEnded] { return waitsEnded > before; });
            return answer;
        }
    };
    const std::shared_ptr<Script> script_ = std::make_shared<Script>();
    const Retained<BaseString> temporaryBefore_ = StoragePaths::temporaryDirectory();
    const Retained<BaseDictionary> host_ = makeRetained<BaseDictionary>();

protected:
    const TemporaryFolder folder;
    // The handler holds its own share of the script. Declared after `script_`, which its
    // initialiser copies.
    const HttpServer server{[script = script_](const HttpServer::Request& request) { return script->serve(request); }};
    BaseCurlDownloadQueue* const queue = BaseCurlDownloadQueue::sharedDownloadQueue();
    ConfigurationManager* const settings = ConfigurationManager::sharedInstance();
    LoggedMessages log;
};

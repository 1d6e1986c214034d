#include "communication/RPCServer.h"

#include <memory>
#include <utility>

#include "communication/DebugManagerRPC.h"
#include "core/buildInfo.h"
#include "core/containers/describeItems.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/BaseRPC.h"
#include "core/remote/HandedOutReferences.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/numberText.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseMutableBuffer.h"
#include "platform/file_lock.h"

namespace {

constexpr std::size_t chunkSize = 1024;

enum RequestType {
    CallMethod,
    CallAsynchronously,
    SendFile,
    ReceiveFile,
    AttachLog,
    Subscribe,
    GiveBack,
    End,
    TypeCount
};

/// Of each type, with the type and the id.
constexpr std::size_t fieldCounts[TypeCount] = {5, 5, 4, 5, 4, 3, 3, 4};

/// The text that names an object to the peer, who holds a reference to it from now on.
std::string referenceTo(BaseObject* object) {
    return describe::textOf(object, describe::JSON | describe::Compact | describe::ByReference);
}

/// The file that a peer names by a storage folder and a path in it; null, with the reason, where there is none.
BaseString* pathInStorage(std::string_view key, std::string_view relativePath, std::string& fault) {
    BaseString* folder = fileNames::leavesItsFolder(key) ? nullptr : StoragePaths::getPathForKey(str(key));
    if (folder && !folder->isEmpty() && !fileNames::leavesItsFolder(relativePath))
        return formatted("%S/%s", folder, relativePath);
    fault = "No storage path '" + std::string(key) + "'";
    return nullptr;
}

}  // namespace

// Requests may hold passwords: the log has their place in the stream alone.

void RPCServer::logRefused(uint32_t line) {
    logWarning("The calls of %S end at line %u, which can't be understood", peer_.get(), line);
}

void RPCServer::threadMethod() {
    // Subscriptions may keep the server: the peer must see the end all the same.
    const std::unique_ptr<RPCServer, void (*)(RPCServer*)> closing(this, [](RPCServer* server) { server->close(); });
    stream_.writeFormat("# Welcome to RPC Server. Git tag is %s (%s)\n", buildName, buildCommit);
    RPCRequestReader reader;
    auto line = makeRetained<BaseMutableBuffer>();
    // Nobody but this thread holds the server: it ends with its stream.
    for (uint32_t number = 1; checkCancellation() && stream_.readLine(line); ++number) {
        BaseAutoreleaseInstance pool;
        RPCRequest request;
        const std::string_view text(reinterpret_cast<const char*>(line->bytes()), line->length());
        switch (reader.read(text, request)) {
            case RPCRequestReader::Nothing:
                continue;
            case RPCRequestReader::Malformed:
                return logRefused(number);
            case RPCRequestReader::Complete:
                break;
        }
        const bool isKnown =
            request.type >= 0 && request.type < TypeCount && request.fields.size() + 2 == fieldCounts[request.type];
        if (!isKnown) return logRefused(number);
        request.line = number;
        if (!handle(request)) return;
    }
}

bool RPCServer::handle(const RPCRequest& request) {
    switch (request.type) {
        case CallMethod:
            call(request);
            return true;
        case CallAsynchronously:
            runAsync([self = Retained(this), request] { self->call(request); });
            return true;
        case SendFile:
            return sendFile(request);
        case ReceiveFile:
            return receiveFile(request);
        case AttachLog:
            return attachLog(request);
        case Subscribe:
            subscribe(request);
            return true;
        case GiveBack: {
            BaseObject* object = JSONParser::parseJSON(str(request.fields[0]), true);
            const bool wasHeld = object && HandedOutReferences::giveBack(object);
            reply(request.id, {wasHeld ? "null" : "ERROR: You hold no such reference"});
            return true;
        }
        default:
            return false;
    }
}

namespace {

std::string lineOf(std::string_view id, const RPCServer::Fields& fields) {
    std::string line(id);
    for (const std::string_view field : fields) {
        line += '\t';
        // Texts of errors may have line feeds of their own.
        for (const char c : field) line += c == '\n' || c == '\r' || c == '\t' ? ' ' : c;
    }
    return line += '\n';
}

}  // namespace

void RPCServer::reply(std::string_view id, const Fields& fields) {
    const std::string line = lineOf(id, fields);
    std::lock_guard lock(writing_);
    sendNews();
    stream_.writeIO(line.data(), line.size());
}

// News

void RPCServer::startSender() {
    if (sender_) return;
    const auto sender = makeRetained<Sender>();
    sender->startThread();
    std::lock_guard lock(newsMutex_);
    sender_ = sender;
}

void RPCServer::close() {
    stream_.close();
    BaseAutoreleaseInstance pool;
    for (const Weak<BaseObject>& subscription : subscriptions_) HandedOutReferences::giveBack(subscription.get());
    subscriptions_.clear();
    std::unique_lock lock(newsMutex_);
    news_.clear();
    const auto unneeded = std::exchange(sender_, nullptr);
    lock.unlock();
}

void RPCServer::tell(std::string_view id, const Fields& fields) {
    constexpr std::size_t mostWaiting = 1 << 20;  // bytes
    const std::string line = lineOf(id, fields);
    std::unique_lock lock(newsMutex_);
    const Retained<Sender> sender = sender_;
    if (!sender || news_.size() > mostWaiting) return;
    const bool isFirst = news_.empty();
    news_ += line;
    lock.unlock();
    if (isFirst) sender->runOnThread([self = Retained(this)] { self->sendNews(); });
}

void RPCServer::sendNews() {
    std::lock_guard lock(writing_);
    std::unique_lock newsLock(newsMutex_);
    const std::string lines = std::exchange(news_, {});
    newsLock.unlock();
    if (!lines.empty()) stream_.writeIO(lines.data(), lines.size());
}

void RPCServer::call(const RPCRequest& request) {
    BaseString* result = BaseRPC::callRPC(str(request.fields[0]), str(request.fields[1]), str(request.fields[2]));
    // Whoever drops a file of calls gets no replies. The reason is in the log already.
    if (result->view().starts_with("ERROR"))
        logWarning("The call in line %u of %S has failed", request.line, peer_.get());
    reply(request.id, {result->view()});
}

bool RPCServer::sendFile(const RPCRequest& request) {
    std::string fault;
    BaseString* path = pathInStorage(request.fields[0], request.fields[1], fault);
    BaseFile* file = path ? BaseFile::fileAtPath(path, BaseFile::OpenForReading) : nullptr;
    if (path && !file) fault = "Cannot open '" + std::string(path->view()) + "' for reading";
    if (!file) {
        reply(request.id, {"0", fault});
        return true;
    }
    std::lock_guard lock(writing_);
    int64_t left = file->getLength();
    reply(request.id, {std::to_string(left)});
    while (left > 0) {
        const uint8_t* bytes;
        const std::size_t count =
            file->getNextBytes(bytes, std::min<std::size_t>(chunkSize, static_cast<std::size_t>(left)));
        if (count == 0) stream_.close();  // the peer waits for bytes that will not come
        if (count == 0 || !stream_.writeIO(bytes, count)) break;
        left -= static_cast<int64_t>(count);
    }
    return true;
}

bool RPCServer::receiveFile(const RPCRequest& request) {
    const auto length = numberText::scanInteger(request.fields[2]);
    if (!length || length->value < 0) return false;

    std::string fault;
    BaseString* path = pathInStorage(request.fields[0], request.fields[1], fault);
    auto* file = path ? make<BaseFile>(path) : nullptr;
    if (path && !file->beginAtomicWrite(false)) fault = "Cannot open '" + std::string(path->view()) + "' for writing";
    char chunk[chunkSize];
    for (int64_t left = length->value; left > 0;) {
        const std::size_t wanted = std::min<std::size_t>(chunkSize, static_cast<std::size_t>(left));
        if (!stream_.readFully(chunk, wanted)) return false;
        if (fault.empty() && !file->writeIO(chunk, wanted)) fault = "Write error";
        left -= static_cast<int64_t>(wanted);
    }
    if (fault.empty() && !file->commitAtomicWrite()) fault = "Write error";
    fault.empty() ? reply(request.id, {"true"}) : reply(request.id, {"false", fault});
    return true;
}

bool RPCServer::attachLog(const RPCRequest& request) {
    BaseString* levelAndFilter = str(request.fields[0]);
    if (levelAndFilter->view().starts_with('"'))
        levelAndFilter = castToBaseString(JSONParser::parseJSON(levelAndFilter, true));
    if (!levelAndFilter) return false;
    startSender();
    auto* sink = DebugManager::open<DebugManagerRPC>(request.id, this);
    subscriptions_.emplace_back(sink);
    sink->setLogLevel(LogLevel::Error);
    reply(request.id, {referenceTo(sink)});
    if (!request.fields[1].empty()) sink->setLinePattern(str(request.fields[1]));
    sink->setLevelAndFilter(levelAndFilter);
    return true;
}

namespace {

/// Carries a subscription: it ends when the peer releases this.
class Owner final : public Object<"Owner"> {};

}  // namespace

void RPCServer::subscribe(const RPCRequest& request) {
    startSender();
    auto* owner = make<Owner>();
    subscriptions_.emplace_back(owner);
    NotificationCenter::subscribeLambda(
        owner, str(request.fields[0]), [self = Retained(this), id = request.id](NotificationMessage& message) {
            const std::string data = describe::textOf(message.data, describe::JSON | describe::Compact);
            BaseObject* sender = message.sender();
            HandedOutReferences::mention(sender);
            self->tell(id, {message.name->view(), data, numberText::fromPointer(sender)});
        });
    reply(request.id, {referenceTo(owner)});
}

// Files of request lines

namespace {

/// Looks for new files in a folder for as long as the library lives.
class VoskelDebugExecuter final : public Object<"VoskelDebugExecuter">, public BaseThread {
public:
    explicit VoskelDebugExecuter(BaseString* folder) : folder_(folder) { startThread(); }

private:
    void threadMethod() override {
        constexpr double timeBetweenLooks = 2;  // seconds
        runTurns("Files of request lines", this, [this] {
            for (BaseString* name : *make<BaseFile>(folder_)->contentsOfDirectory(true))
                if (name->view().ends_with(".voskeldebug")) execute(name);
            sleep(timeBetweenLooks);
        });
    }

    /// The file goes only when it is done, since its author may wait for that. Another one may have come in its place.
    void execute(BaseString* name) {
        // Other programs read the folder too, as does the executer of the map before while it is at work.
        constexpr double longestRun = 600;  // seconds
        const platform::FileLock turn(BaseFile::genericPathToOS(formatted("%S%P", folder_, ".lock"))->view(),
                                      longestRun);
        BaseString* path = formatted("%S%P", folder_, name);
        if (!make<BaseFile>(path)->isRegularFile()) return;
        const uint64_t edition = BaseFile::editionAtPath(path);
        if (isDone(name, edition)) return;
        BaseBuffer* lines = BaseFile::contentsAtPath(path);
        if (!lines) {
            if (std::exchange(unreadable_, edition) != edition) logWarning("%S can't be read yet", path);
            return;
        }
        run(lines->immutableCopy(), name);
        if (BaseFile::editionAtPath(path) == edition && !BaseFile::deleteFile(path)) {
            logWarning("%S can't be deleted: it has been carried out once", path);
            noteDone(name, edition);
        }
    }

    // Files that can't be deleted, also for the next start: the user may change what they have set.
    static BaseDictionary* doneFiles() {
        return orEmpty(castToBaseDictionary(ConfigurationManager::sharedInstance()->getValue(doneFilesKey)));
    }
    static bool isDone(BaseString* name, uint64_t edition) {
        return doneFiles()->longLongForKey(name) == static_cast<int64_t>(edition);
    }
    static void noteDone(BaseString* name, uint64_t edition) {
        auto* done = static_cast<BaseDictionary*>(doneFiles()->copy(ShareValues));
        done->setObjectForKey(static_cast<int64_t>(edition), name);
        ConfigurationManager::sharedInstance()->setValue(doneFilesKey, done);
    }

    /// From a text that takes no replies.
    static void run(BaseBuffer* lines, BaseString* name) {
        auto* server = make<RPCServer>(lines, name);
        server->startThread();
        server->waitForState(BaseThread::Finished);
        server->stopThread();
    }

    static constexpr BaseString* doneFilesKey = "voskeldebug_done"_S;

    const Retained<BaseString> folder_;
    uint64_t unreadable_ = 0;  ///< the edition of which the log has told
};

}  // namespace

void RPCServer::enableAutomaticVoskelDebugExecuteFromDir(BaseString* folder) {
    static Retained<VoskelDebugExecuter>& executer = *new Retained<VoskelDebugExecuter>();
    executer = makeRetained<VoskelDebugExecuter>(folder);
}

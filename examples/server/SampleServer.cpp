/*
 * Picks a handler and a fault for each request by the longest matching path prefix, and lets the
 * fault replace or spoil the answer. Connection threads enter through Switchboard::answer, which
 * counts the request, may record or hold it, and then runs the handler without the lock. The
 * public methods change or read the same maps under the one mutex, and each change wakes all
 * waiting threads. The destructor closes the board and then waits for the running handlers.
 */
#include "server/SampleServer.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <regex>

#include "core/text/characters.h"

namespace {

using Fault = SampleServer::Fault;
using Request = HttpServer::Request;
using Response = HttpServer::Response;

// Prefixes of the same path sort by length, so the first match from the back is the longest: for
// "/tiles/data/1", "/tiles/data/" is met before "/tiles/". Without a match the result is an empty
// handler or Fault::None.
template <class Value>
Value atLongestPrefix(const std::map<std::string, Value>& values, const std::string& path) {
    for (auto entry = values.rbegin(); entry != values.rend(); ++entry)
        if (path.starts_with(entry->first)) return entry->second;
    return {};
}

std::string inOtherForm(const std::string& text) {
    static const std::regex checksum("\"[0-9a-f]{32}\"");
    // Capitals keep the length, so positions found in the text also fit the copy, while the
    // iterator goes on reading the unchanged text.
    std::string changed = text;
    for (std::sregex_iterator found(text.begin(), text.end(), checksum), end; found != end; ++found)
        std::transform(found->begin()->first, found->begin()->second, changed.begin() + found->position(),
                       characters::upper);
    return "\xEF\xBB\xBF" + changed;
}

Response answerWithFault(Fault fault, const HttpServer::Handler& handler, const Request& request) {
    if (fault == Fault::Unavailable) return {.status = 503};
    if (fault == Fault::WebPage) return {.body = "<html><body>Please log in.</body></html>"};
    if (fault == Fault::NotFound || !handler) return {.status = 404};
    Response response = handler(request);
    // In a body of 10 bytes this flips the lowest bit of byte 5. The length stays the same.
    if (fault == Fault::WrongBytes && !response.body.empty()) response.body[response.body.size() / 2] ^= 1;
    if (fault == Fault::OtherForm) response.body = inOtherForm(response.body);
    if (fault == Fault::BrokenLink) response.sentBytes = response.body.size() / 2;
    if (fault == Fault::SlowLink) response.secondsToSend = 2;
    return response;
}

}  // namespace

/// What the server shares with the threads of its connections, which may outlive it.
class SampleServer::Switchboard {
public:
    Response answer(const Request& request) {
        std::unique_lock lock(mutex);
        if (isRecording) requests.push_back(request);
        // Counted on arrival, before any wait: a request held by Silence counts for that at once,
        // and not for the fault that replaces it.
        ++counts[atLongestPrefix(faults, request.path)];
        changed.wait(lock, [&] { return isClosed || atLongestPrefix(faults, request.path) != Fault::Silence; });
        if (isClosed) return {.status = 503};
        // Looked up again, since the fault may have changed during the wait. The handler is
        // copied, so serve() can replace it while the old one runs.
        const Fault fault = atLongestPrefix(faults, request.path);
        const HttpServer::Handler handler = atLongestPrefix(services, request.path);
        // Raised before the lock is released, so that the destructor can't see zero while a
        // handler is about to start.
        ++runningHandlers;
        lock.unlock();

        // Lowers the count even if the handler throws; otherwise the destructor would wait for
        // ever.
        struct End {
            Switchboard& board;
            ~End() {
                board.change([this] { --board.runningHandlers; });
            }
        } end{*this};
        return answerWithFault(fault, handler, request);
    }

    // The work runs under the mutex and must not lock it again.
    void change(const std::function<void()>& work) {
        std::lock_guard lock(mutex);
        work();
        changed.notify_all();
    }

    std::mutex mutex;  // for all below
    std::condition_variable changed;
    std::map<std::string, HttpServer::Handler> services;
    std::map<std::string, Fault> faults;
    std::map<Fault, int> counts;
    std::vector<Request> requests;
    int runningHandlers = 0;
    bool isRecording = false, isClosed = false;
};

SampleServer::SampleServer(uint16_t port)
    : switchboard_(std::make_shared<Switchboard>()),
      http_([board = switchboard_](const Request& request) { return board->answer(request); }, port) {}

SampleServer::~SampleServer() {
    // Closing comes first: it frees the requests held by Silence and turns new ones away, so from
    // here on the count can only fall.
    switchboard_->change([this] { switchboard_->isClosed = true; });
    std::unique_lock lock(switchboard_->mutex);
    switchboard_->changed.wait(lock, [this] { return switchboard_->runningHandlers == 0; });
}

void SampleServer::serve(const std::string& prefix, HttpServer::Handler handler) {
    switchboard_->change([&] {
        switchboard_->services.erase(prefix);
        if (handler) switchboard_->services[prefix] = std::move(handler);
    });
}

void SampleServer::setFault(const std::string& prefix, Fault fault) {
    switchboard_->change([&] {
        // None leaves no entry, so the fault of a shorter prefix applies again; it can't exempt a
        // path from that one.
        switchboard_->faults.erase(prefix);
        if (fault != Fault::None) switchboard_->faults[prefix] = fault;
    });
}

int SampleServer::countOf(Fault fault) const {
    std::lock_guard lock(switchboard_->mutex);
    return switchboard_->counts[fault];
}

void SampleServer::recordRequests() {
    switchboard_->change([this] { switchboard_->isRecording = true; });
}

std::vector<Request> SampleServer::requests(const std::string& prefix) const {
    std::vector<Request> found;
    std::lock_guard lock(switchboard_->mutex);
    for (const Request& request : switchboard_->requests)
        if (request.path.starts_with(prefix)) found.push_back(request);
    return found;
}

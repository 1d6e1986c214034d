/*
 * Tests single requests, downloads to a file and the masking of secrets in the log against local
 * servers whose handlers mostly choose an answer by path and by how often it was asked for. Tests
 * of resuming cut an answer short through sentBytes and then call downloadToFile again with the
 * same path, since the bytes left by the first call are what the second builds on.
 * BaseCurlDownload appears in the delegate test alone; it works in the background, so that test
 * has to wait for its reports and drain the event loop before it counts notices.
 */
#include "communication/BaseCurlHttpRequest.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>
#include <thread>

#include "communication/BaseCurlDownload.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/logging/withoutSecrets.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "server/HttpServer.h"

namespace {

// A null buffer becomes a text of its own, so that the tables can tell no answer from an empty
// one.
std::string textOf(BaseBuffer* buffer) { return buffer ? std::string(buffer->view()) : "(null)"; }

std::string packed(const std::string& text) {
    z_stream stream{};
    // Adding 16 to the window size of 15 bits makes zlib write a gzip header and trailer instead
    // of its own.
    deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, 15 + 16, 8, Z_DEFAULT_STRATEGY);
    // The buffer holds the largest possible result, so that one deflate call with Z_FINISH is
    // enough; afterwards it is cut to the bytes really written.
    std::string result(deflateBound(&stream, text.size()) + 32, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = static_cast<uInt>(result.size());
    deflate(&stream, Z_FINISH);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

std::string fileContent() {
    std::string content(300'000, '\0');
    // The generator has its default seed, so repeated calls return the same 300,000 bytes and
    // results can be compared.
    std::minstd_rand random;  // so that it stays as long when it is packed
    for (char& byte : content) byte = static_cast<char>(random() >> 8);
    return content;
}

/// Serves a file whole or from an offset on, as web servers do.
HttpServer::Response serveFile(const HttpServer::Request& request, const std::string& content) {
    const auto range = request.headers.find("range");
    if (range == request.headers.end()) return {.body = content};
    // Skips the 6 characters of "bytes=". From "bytes=100000-" stoul reads 100000 and stops at the
    // dash.
    const std::size_t start = std::stoul(range->second.substr(6));
    // An offset equal to the size is refused too, which is what a client meets that asks for more
    // of a complete file.
    if (start >= content.size()) return {.status = 416, .body = "no such range"};
    // From 100,000 on, a file of 300,000 bytes gives "bytes 100000-299999/300000": the end is the
    // last byte, not one past it.
    const std::string place = "Content-Range: bytes " + std::to_string(start) + "-" +
                              std::to_string(content.size() - 1) + "/" + std::to_string(content.size()) + "\r\n";
    return {.status = 206, .body = content.substr(start), .headers = place};
}

}  // namespace

TEST(HttpRequest, ReturnsTheBodyOfASuccessfulAnswerAlone) {
    const HttpServer server([](const HttpServer::Request& request) -> HttpServer::Response {
        // The body looks like a status line, so a client that searches the received bytes for
        // headers would cut it wrongly.
        if (request.path == "/plain") return {.body = "HTTP/1.1 is only text here"};
        if (request.path == "/packed") return {.body = packed("unpacked"), .headers = "Content-Encoding: gzip\r\n"};
        if (request.path == "/moved") return {.status = 302, .body = "elsewhere", .headers = "Location: /plain\r\n"};
        if (request.path == "/away")
            return {.status = 302, .body = "", .headers = "Location: file:///etc/hostname\r\n"};
        if (request.path == "/misnamed")
            return {.body = request.body + "text", .headers = "Content-Encoding: UTF-8, aws-chunked\r\n"};
        if (request.path == "/misnamed-packed")
            return {.body = packed("unpacked"), .headers = "Content-Encoding: aws-chunked,gzip\r\n"};
        if (request.path == "/unknown") return {.body = "?", .headers = "Content-Encoding: compress\r\n"};
        // Without a User-Agent header the request falls through to the 404, so "let in" proves
        // that one is sent.
        if (request.path == "/guarded" && request.headers.contains("user-agent")) return {.body = "let in"};
        if (request.path == "/circle")
            return {.status = 302, .body = std::to_string(request.count), .headers = "Location: /circle\r\n"};
        if (request.path == "/broken") return {.body = std::string(1000, 'x'), .sentBytes = 500};
        if (request.path == "/slow") std::this_thread::sleep_for(std::chrono::seconds(2));
        return {.status = 404, .body = "an error page"};
    });
    const struct {
        const char* path;
        const char* body;
    } cases[] = {
        {"/plain", "HTTP/1.1 is only text here"},
        {"/packed", "unpacked"},
        {"/moved", "HTTP/1.1 is only text here"},
        {"/away", "(null)"},    // no redirect leads to the machine's own files
        {"/misnamed", "text"},  // that is no packing
        {"/misnamed-packed", "unpacked"},
        {"/unknown", "(null)"},
        {"/guarded", "let in"},
        {"/circle", "(null)"},
        {"/broken", "(null)"},
        {"/slow", "(null)"},
        {"/missing", "(null)"},
    };
    // One request object goes through all the cases, so nothing of a failed answer may carry over
    // into the next one.
    auto* request = make<BaseCurlHttpRequest>();
    request->setTimeout(1);
    for (const auto& c : cases) EXPECT_EQ(textOf(request->sendGetRequest(server.url(c.path))), c.body) << c.path;
    // Files of the machine are refused as a direct address as well, not just as the target of a
    // redirect like /away.
    EXPECT_EQ(request->sendGetRequest("file:///etc/hostname"_S), nullptr);
    EXPECT_EQ(request->sendGetRequest("http://127.0.0.1:1/"_S), nullptr);
}

TEST(HttpRequest, AsksAnOverloadedServerAgain) {
    const HttpServer server([](const HttpServer::Request& request) -> HttpServer::Response {
        // The first two tries get a 502. Echoing the body of the third shows that a repeated POST
        // carries its data again.
        if (request.path == "/recovers" && request.count == 3) return {.body = request.body + " arrived"};
        return {.status = 502, .body = "overload " + std::to_string(request.count)};
    });
    auto* request = make<BaseCurlHttpRequest>();
    auto* body = make<BaseMutableBuffer>("tiles", std::size_t{5});
    EXPECT_EQ(textOf(request->postDataWithContentType(server.url("/recovers"), body, "text/plain"_S)), "tiles arrived");
    // This path answers 502 however often it is asked, so the tries must come to an end, and the
    // error text isn't returned as a body.
    EXPECT_EQ(request->sendGetRequest(server.url("/stays")), nullptr);
}

TEST(HttpRequest, FilesGoOnWhereTheyEndAndHoldNothingElse) {
    const std::string content = fileContent();
    const HttpServer server([&](const HttpServer::Request& request) -> HttpServer::Response {
        if (request.path == "/missing") return {.status = 404, .body = "an error page"};
        if (request.path == "/portal") return {.body = "<html>Please log in</html>"};
        // Sends 100,000 of 300,000 bytes once; later requests reach serveFile at the end of the
        // handler and can go on from an offset.
        if (request.path == "/breaks" && request.count == 1) return {.body = content, .sentBytes = 100'000};
        if (request.path == "/overload" && request.count == 1) return {.status = 502, .body = "overload"};
        if (request.path == "/whole") return {.body = content};  // knows no ranges
        if (request.path == "/pieces") {
            HttpServer::Response response = serveFile(request, content);
            response.headers += "ETag: \"1\"\r\n";
            if (request.count == 1) response.sentBytes = 100'000;
            // The length of the remaining body gives the offset back: a request from 100,000 on
            // leaves 200,000 bytes, so start is 100,000 and end 190,000. The next piece ends at
            // 280,000, and for the last one end would be 370,000, so the rest is sent as it is.
            const std::size_t start = content.size() - response.body.size(), end = start + 90'000;
            if (response.status != 206 || end >= content.size()) return response;
            response.body.resize(90'000);
            response.headers = "ETag: \"1\"\r\nContent-Range: bytes " + std::to_string(start) + "-" +
                               std::to_string(end - 1) + "/" + std::to_string(content.size()) + "\r\n";
            return response;
        }
        if (request.path == "/packed") {
            // Ranges are cut from the gzip form, whose 100,000th byte isn't the 100,000th of the
            // content. Asking on from the length of an unpacked file would join the wrong places.
            HttpServer::Response response = serveFile(request, packed(content));
            response.headers += "ETag: \"1\"\r\nContent-Encoding: gzip\r\n";
            if (request.count == 1) response.sentBytes = 100'000;
            return response;
        }
        return serveFile(request, content);
    });
    BaseString* checksum = BaseMD5::md5HexOfBytes(content.data(), content.size());
    const TemporaryFolder folder;
    auto* request = make<BaseCurlHttpRequest>();
    const auto download = [&](const char* path, const char* name, BaseString* expected) {
        return request->downloadToFile(server.url(path), str(folder.path(name)), expected);
    };
    const auto holds = [&](const char* name) { return textOf(BaseFile::contentsAtPath(str(folder.path(name)))); };

    EXPECT_FALSE(download("/breaks", "a", checksum));
    EXPECT_EQ(BaseFile::fileSizeAtPath(str(folder.path("a"))), 100'000) << "the next try goes on from here";
    EXPECT_TRUE(download("/breaks", "a", checksum));
    EXPECT_EQ(holds("a"), content);
    // The file is complete already and the checksum comes in capitals, so the comparison must not
    // depend on case.
    EXPECT_TRUE(download("/breaks", "a", checksum->uppercaseString())) << "all of it is there";
    EXPECT_FALSE(download("/pieces", "p", nullptr));
    // One call has to fetch several pieces here: a 206 that ends early is no failure but a reason
    // to ask for the next range.
    EXPECT_TRUE(download("/pieces", "p", nullptr));
    EXPECT_TRUE(holds("p") == content) << "of a server that sends less than was asked for";
    EXPECT_FALSE(download("/packed", "q", nullptr));
    EXPECT_TRUE(download("/packed", "q", nullptr));
    EXPECT_TRUE(holds("q") == content) << "of a server that counts its ranges in packed bytes";
    // A 502 is tried again within the same call, whereas the transfers that broke off above
    // returned false and needed a second call.
    EXPECT_TRUE(download("/overload", "b", nullptr));
    EXPECT_EQ(holds("b"), content);

    BaseFile::writeStringToFile(str(folder.path("c")), "the start of something else"_S);
    // /whole answers a range request with 200 and the entire file, so the bytes already in c must
    // be replaced rather than kept in front of it.
    EXPECT_TRUE(download("/whole", "c", checksum));
    EXPECT_EQ(holds("c"), content);

    EXPECT_FALSE(download("/missing", "d", nullptr));
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("d")))) << "an error page is no part of the file";
    // No checksum is passed, so the page has to be recognised from the answer itself, although its
    // status is 200.
    EXPECT_FALSE(download("/portal", "d", nullptr));
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("d")))) << "nor is a login page";
    EXPECT_FALSE(download("/file", "e", "0123"_S));
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("e")))) << "another file than the expected one";
    EXPECT_FALSE(download("/file", "no/such/folder", nullptr));
}

namespace {

class Delegate : public BaseCurlHttpRequestDelegate {
public:
    void requestProgress(RequestedItem*, int64_t, int64_t bytesTotal) override { total = bytesTotal; }
    void requestStateChanged(RequestedItem* item) override { states.push_back(item->state); }
    void requestFinished(RequestedItem*, RequestError outcome) override { error = outcome; }

    int64_t total = 0;
    std::vector<RequestState> states;
    // Stays at -1 until requestFinished is called. A test sets it back to -1 before the next
    // transfer, or its wait would end at once on the old result.
    int error = -1;
};

}  // namespace

TEST(HttpRequest, ADownloadReportsToItsDelegateAndCanBeCancelled) {
    setMainThread();
    const HttpServer server([](const HttpServer::Request& request) -> HttpServer::Response {
        if (request.path == "/overloaded") return {.status = 504, .body = ""};
        return {.body = fileContent()};
    });
    const TemporaryFolder folder;
    const auto started = makeRetained<Heard>(notification::transferStarted),
               ended = makeRetained<Heard>(notification::transferFinished);
    Delegate delegate;
    const auto request = makeRetained<BaseCurlDownload>();
    request->setDelegate(&delegate);
    const auto finishes = [&] { return runsUntil([&] { return delegate.error != -1; }); };

    request->startDownload(make<RequestedItem>(server.url("/file"), str(folder.path("file")), nullptr, nullptr));
    // Started while the first transfer is under way, this one is dropped and not queued: b never
    // appears, and the states below hold a single run.
    request->startDownload(make<RequestedItem>(server.url("/file"), str(folder.path("b")), nullptr, nullptr));
    ASSERT_TRUE(finishes());
    EXPECT_EQ(delegate.error, RequestErrorNone);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("b")))) << "one transfer at a time";
    EXPECT_EQ(delegate.states, (std::vector{RequestStateStarting, RequestStateRunning, RequestStateFinished}));

    delegate.error = -1;
    // The delegate may hear of the end before the downloader is idle again, and a start in between
    // would be dropped like the one for b.
    ASSERT_TRUE(eventually([&] { return request->isIdle(); }));
    request->startDownload(make<RequestedItem>(server.url("/overloaded"), str(folder.path("other")), nullptr, nullptr));
    request->cancelDownload();  // perhaps while it waits to ask again
    ASSERT_TRUE(finishes());
    EXPECT_EQ(delegate.error, RequestErrorAborted);
    // The delegate is a plain local object, so it is detached before the thread is stopped and the
    // request goes on without it.
    request->setDelegate(nullptr);
    request->stopThread();

    make<BaseCurlHttpRequest>()->sendGetRequest(server.url("/file"));
    // Brings in notices still waiting in the loop, so that the counts below are final.
    BaseEventLoop::sharedInstance()->drain();
    // The three are the finished download, the cancelled one and the plain GET. The dropped start
    // for b adds none, nor do repeated tries after a 504.
    EXPECT_EQ(started->all->count(), 3u) << "once for each transfer";
    EXPECT_EQ(ended->all->count(), 3u);
}

TEST(HttpRequest, TheLogHoldsNoSecrets) {
    // A masked value ends at & in an address and at the closing quote in JSON, where an escaped
    // quote doesn't count. In an address, what stands before the host goes up to the last @ ahead
    // of the slash, so me:a:b is hidden whole. Thirty-two hex digits are masked behind /weather/
    // but kept in a file path, and the mere word token stays.
    const struct {
        const char* text;
        const char* logged;
    } cases[] = {
        {"https://h/a?sessionid=12ab&x=1", "https://h/a?sessionid=***&x=1"},
        {R"({"user":"me","password" : "a\"b","x":1})", R"({"user":"me","password" : ***,"x":1})"},
        {"access_token=abc", "access_token=***"},
        {R"({"sessionID":7,"device_id":"12-ab"})", R"({"sessionID":***,"device_id":***})"},
        {"from https://me:a:b@host/x?at=@ to http://host/me@home",
         "from https://***@host/x?at=@ to http://host/me@home"},
        {"/weather/0123456789abcdef0123456789ABCDEF/find?stations=EDDF", "/weather/***/find?stations=EDDF"},
        {"/tmp/0123456789abcdef0123456789ABCDEF/tiles.vtdb", "/tmp/0123456789abcdef0123456789ABCDEF/tiles.vtdb"},
        {"a token of trust", "a token of trust"},
        {"unrecognized token: @", "unrecognized token: @"},
    };
    for (const auto& c : cases) EXPECT_EQ(withoutSecrets(c.text), c.logged);

    const HttpServer server(
        [](const HttpServer::Request&) -> HttpServer::Response { return {.status = 500, .body = "token=xyz"}; });
    LoggedMessages log;
    make<BaseCurlHttpRequest>()->sendGetRequest(server.url("/?password=secret"));
    // Proves that the address was logged at all; without that, finding no secret below would mean
    // nothing.
    EXPECT_GT(log.count("/?password=***"), 0);
    EXPECT_EQ(log.count("secret") + log.count("xyz"), 0);
}

TEST(HttpResuming, OnlyAServerThatSendsAllOrRefusesTheRangeStartsTheFileAnew) {
    // "new" is as long as the "old" already on disk, so an unchanged size must not pass for a
    // complete file. With "longer", appending from offset 3 would give "oldger". Failed answers
    // leave the old bytes in place.
    const struct {
        int status;
        const char* body;
        bool succeeds;
        const char* file;
    } cases[] = {
        {404, "not here", false, "old"},
        {503, "later", false, "old"},
        {200, "new", true, "new"},
        {200, "longer", true, "longer"},
    };
    for (const auto& c : cases) {
        // This server ignores ranges and gives the same answer to each request, whatever offset
        // was asked for.
        const HttpServer server([c](const HttpServer::Request&) { return HttpServer::Response{c.status, c.body}; });
        const TemporaryFolder folder;
        BaseString* path = str(folder.path("part"));
        BaseFile::writeStringToFile(path, "old"_S);
        const auto request = makeRetained<BaseCurlHttpRequest>();
        EXPECT_EQ(request->downloadToFile(server.url("/file"), path), c.succeeds) << c.body;
        EXPECT_EQ(request->httpStatus(), c.status);
        EXPECT_EQ(textOf(BaseFile::contentsAtPath(path)), c.file);
    }
}

TEST(HttpResuming, ThePageOfACaptivePortalCostsNothingOfWhatIsThere) {
    const std::string content = fileContent();
    for (const bool hasChecksum : {true, false}) {
        const HttpServer server([&](const HttpServer::Request& request) -> HttpServer::Response {
            // Two requests in a row get the page, so a client that reacts to the first by asking
            // once more meets it again and still must keep its bytes.
            if (request.count == 2 || request.count == 3) return {.body = "<html>Please log in</html>"};
            HttpServer::Response response = serveFile(request, content);
            response.headers += "ETag: \"1\"\r\n";
            if (request.count == 1) response.sentBytes = 200'000;
            return response;
        });
        BaseString* checksum = hasChecksum ? BaseMD5::md5HexOfBytes(content.data(), content.size()) : nullptr;
        const TemporaryFolder folder;
        BaseString* path = str(folder.path("file"));
        const auto download = [&] {
            return make<BaseCurlHttpRequest>()->downloadToFile(server.url("/file"), path, checksum);
        };
        EXPECT_FALSE(download());
        EXPECT_FALSE(download());
        // The 200,000 bytes of the first call are untouched by the second, so the third can go on
        // from them once the server answers properly.
        EXPECT_EQ(BaseFile::fileSizeAtPath(path), 200'000);
        EXPECT_TRUE(download());
        EXPECT_TRUE(textOf(BaseFile::contentsAtPath(path)) == content);
    }
}

TEST(HttpResuming, NeverMixesTwoEditionsOfAFile) {
    // The new edition is the old one reversed. Both have the same length, so the size can't tell
    // them apart.
    const std::string oldEdition = fileContent(), newEdition(oldEdition.rbegin(), oldEdition.rend());
    // HeedsCondition sends the whole file when If-Range names another edition. NamesEdition
    // ignores that header and sends the range, but with the new ETag. TellsNothing gives no ETag,
    // which leaves the checksum as the sole way to notice a change.
    enum Server { HeedsCondition, NamesEdition, TellsNothing };
    // Two requests mean that the second one completed the file; three, that it revealed a new
    // edition, which was then fetched whole. The last case takes two although the file is renewed:
    // with neither ETag nor checksum a continuation couldn't be verified, so the second request
    // already brings everything.
    const struct {
        Server server;
        bool hasChecksum, isRenewed;
        int requests;
    } cases[] = {
        {HeedsCondition, false, false, 2}, {HeedsCondition, false, true, 3}, {NamesEdition, false, false, 2},
        {NamesEdition, false, true, 3},    {TellsNothing, true, false, 2},   {TellsNothing, true, true, 3},
        {TellsNothing, false, true, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.server << c.hasChecksum << c.isRenewed);
        std::atomic<int> requests = 0;
        const HttpServer server([&](const HttpServer::Request& request) {
            ++requests;
            // The edition changes after the first request, so the 100,000 bytes on disk come from
            // the old one and must not be continued with the new.
            const bool isNew = c.isRenewed && request.count > 1;
            const std::string tag = isNew ? "\"new\"" : "\"old\"";
            const auto condition = request.headers.find("if-range");
            const bool isRefused =
                c.server == HeedsCondition && condition != request.headers.end() && condition->second != tag;
            const std::string& content = isNew ? newEdition : oldEdition;
            HttpServer::Response response =
                isRefused ? HttpServer::Response{.body = content} : serveFile(request, content);
            if (c.server != TellsNothing) response.headers += "ETag: " + tag + "\r\n";
            if (request.count == 1) response.sentBytes = 100'000;
            return response;
        });
        const std::string& expected = c.isRenewed ? newEdition : oldEdition;
        BaseString* checksum = c.hasChecksum ? BaseMD5::md5HexOfBytes(expected.data(), expected.size()) : nullptr;
        const TemporaryFolder folder;
        BaseString* path = str(folder.path("file"));
        EXPECT_FALSE(make<BaseCurlHttpRequest>()->downloadToFile(server.url("/file"), path, checksum));
        EXPECT_TRUE(make<BaseCurlHttpRequest>()->downloadToFile(server.url("/file"), path, checksum));
        EXPECT_TRUE(textOf(BaseFile::contentsAtPath(path)) == expected);
        EXPECT_EQ(requests, c.requests);
        // The finished file must be alone in its folder, so nothing that helped to resume it may
        // be left beside it.
        EXPECT_EQ(makeRetained<BaseFile>(str(folder.path()))->contentsOfDirectory(true)->count(), 1u);
    }
}

TEST(HttpRequest, AnAnswerThatUnpacksToGigabytesIsGivenUp) {
    // A block of zeros, which may follow itself any number of times.
    const std::string zeros(1 << 20, '\0');
    // The answer opens with the two bytes of a zlib header, written by hand because the blocks
    // below are raw deflate data without one.
    std::string block(8192, '\0'), answer("\x78\x9c");
    z_stream stream{};
    // Negative window bits leave out header and checksum, which would otherwise stand between the
    // repeated blocks.
    deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(zeros.data()));
    stream.avail_in = static_cast<uInt>(zeros.size());
    stream.next_out = reinterpret_cast<Bytef*>(block.data());
    stream.avail_out = static_cast<uInt>(block.size());
    // A full flush ends on a byte boundary, forgets earlier data and doesn't mark the stream as
    // finished, and so copies of the block can be strung together.
    deflate(&stream, Z_FULL_FLUSH);
    block.resize(stream.total_out);
    deflateEnd(&stream);
    // A megabyte of zeros packs to about a kilobyte, so roughly 2 MB are sent that would unpack to
    // some 2 GB.
    for (int megabyte = 0; megabyte < 2000; ++megabyte) answer += block;

    const HttpServer server([&](const HttpServer::Request&) -> HttpServer::Response {
        return {.body = answer, .headers = "Content-Encoding: deflate\r\n"};
    });
    LoggedMessages log;
    EXPECT_EQ(make<BaseCurlHttpRequest>()->sendGetRequest(server.url()), nullptr);
    // Code 23 is curl's write error: the receiving side refused more data. Reading as far as the
    // cut-off end of the stream would have failed with another code.
    EXPECT_EQ(log.count("Curl error (23)"), 1) << "not read to its damaged end";
}

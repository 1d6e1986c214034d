/*
 * Runs the openssl tool as an HTTPS server on a free local port and checks which answers the HTTP
 * client accepts from it. The certificate is made anew each time, so the client refuses it until
 * it is told to accept it. A plain HTTP server serves as the target of the redirections.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <memory>

#include "communication/BaseCurlHttpRequest.h"
#include "fixtures/TemporaryFolder.h"
#include "server/HttpServer.h"

namespace {

/// A server with a certificate for 127.0.0.1 that it signed itself. It answers with the files "/page", "/away" and
/// "/away?token=1", the last two of which lead to an address without encryption. It ends after five connections.
class TlsServer {
public:
    explicit TlsServer(const std::string& elsewhere) {
        const std::string redirection = "HTTP/1.0 302 Found\r\nLocation: " + elsewhere + "\r\n\r\n";
        // With -HTTP the server sends a file as the entire answer, so the status line and headers
        // have to be in it.
        std::ofstream(folder_.path("page")) << "HTTP/1.0 200 OK\r\n\r\npage";
        // The query isn't split off, so it belongs to the file's name.
        for (const char* name : {"away", "away?token=1"}) std::ofstream(folder_.path(name)) << redirection;
        const std::string key = folder_.path("key.pem");
        const std::string make =
            "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 "
            "-subj /CN=test -addext subjectAltName=IP:127.0.0.1 -keyout " +
            key + " -out " + certificate() + " 2>/dev/null";
        if (std::system(make.c_str()) != 0) return;
        // The five connections match the five requests that the test makes to this server; one
        // more needs a higher number. The timeout ends a server that got fewer, for which pclose
        // would otherwise wait.
        const std::string serve = "cd " + folder_.path() +
                                  " && exec timeout 60 openssl s_server -HTTP -naccept 5 -accept 127.0.0.1:0 -key " +
                                  key + " -cert " + certificate() + " </dev/null 2>/dev/null";
        output_.reset(popen(serve.c_str(), "r"));
        char line[200];
        // The server prints its port once it listens, so this both learns the port and waits until
        // connections are possible. If it ends early, the port stays 0.
        while (port_ == 0 && std::fgets(line, sizeof line, output_.get()))
            std::sscanf(line, "ACCEPT 127.0.0.1:%u", &port_);
    }

    std::string certificate() const { return folder_.path("certificate.pem"); }
    BaseString* url(const char* host, const char* path = "page") const {
        return formatted("https://%s:%u/%s", host, port_, path);
    }

private:
    struct Close {
        void operator()(std::FILE* pipe) const { pclose(pipe); }
    };
    // Declared before the pipe and so destroyed after it: the server has ended when its files are
    // deleted.
    const TemporaryFolder folder_;
    std::unique_ptr<std::FILE, Close> output_;
    unsigned port_ = 0;
};

}  // namespace

TEST(HttpRequest, TrustsAServerWithAKnownCertificateForItsOwnName) {
    const HttpServer open([](const HttpServer::Request&) { return HttpServer::Response{.body = "open"}; });
    const TlsServer server(open.url()->utf8());
    auto* request = make<BaseCurlHttpRequest>();
    EXPECT_EQ(request->sendGetRequest(server.url("127.0.0.1")), nullptr) << "nobody vouches for it";
    HttpTransfer::setCertificates(str(server.certificate()));
    EXPECT_NE(request->sendGetRequest(server.url("127.0.0.1")), nullptr);
    EXPECT_EQ(request->sendGetRequest(server.url("localhost")), nullptr) << "the certificate is for another name";
    // A redirection to an unencrypted address is followed as long as the request carries no query.
    EXPECT_NE(request->sendGetRequest(server.url("127.0.0.1", "away")), nullptr);
    EXPECT_EQ(request->sendGetRequest(server.url("127.0.0.1", "away?token=1")), nullptr) << "a secret stays encrypted";
    // The setting isn't bound to one request, so it would also affect later tests.
    HttpTransfer::setCertificates(nullptr);
}

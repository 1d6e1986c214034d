#include "communication/HttpTransfer.h"

#include <curl/curl.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

#include "communication/DownloadedFile.h"
#include "core/logging/log.h"
#include "core/logging/withoutSecrets.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"
#include "core/threads/BaseThread.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseNumber.h"
#include "core/values/LockedObjectSlot.h"
#include "platform/clock.h"
#include "platform/tls.h"

namespace {

LockedObjectSlot<BaseString>& certificates() {
    static auto& path = *new LockedObjectSlot<BaseString>();
    return path;
}

struct EasyCleanup {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
struct ListCleanup {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderList = std::unique_ptr<curl_slist, ListCleanup>;

/// The handle of this thread, with which its transfers share their connections.
CURL* threadHandle() {
    static std::once_flag initialised;
    std::call_once(initialised, [] {
        platform::keepTlsUntilTheEnd();
        curl_global_init(CURL_GLOBAL_DEFAULT);
    });
    thread_local const std::unique_ptr<CURL, EasyCleanup> handle(curl_easy_init());
    return handle.get();
}

void appendLine(BaseString* line, HeaderList& list) {
    curl_slist* longer = curl_slist_append(list.get(), line->utf8());
    list.release();
    list.reset(longer);
}

HeaderList headerList(BaseDictionary* headers) {
    HeaderList list;
    for (const auto& [name, value] : *headers) appendLine(formatted("%S: %S", name, value), list);
    return list;
}

bool isSuccess(int32_t status) { return status >= 200 && status <= 299; }
bool isOverload(int32_t status) { return status == 502 || status == 504; }

/// The status is 0 without an answer.
RequestError errorOf(CURLcode code, int32_t status) {
    constexpr int32_t loginRequired = 511;  // says the network, in the server's place
    if (status == loginRequired && code != CURLE_ABORTED_BY_CALLBACK) return RequestErrorConnection;
    const bool hasAnswer = isSuccess(status) || status >= 400;  // not only that it is elsewhere
    switch (code) {
        case CURLE_OK:
            return isSuccess(status) ? RequestErrorNone : RequestErrorHTTPStatus;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_SSL_CONNECT_ERROR:
        // Perhaps a captive portal in the server's place.
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_TOO_MANY_REDIRECTS:
            return RequestErrorConnection;
        case CURLE_OPERATION_TIMEDOUT:
        case CURLE_GOT_NOTHING:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_PARTIAL_FILE:
        case CURLE_HTTP2:
        case CURLE_HTTP2_STREAM:
            return hasAnswer ? RequestErrorTransfer : RequestErrorConnection;
        case CURLE_ABORTED_BY_CALLBACK:
            return RequestErrorAborted;
        case CURLE_RANGE_ERROR:
            return isSuccess(status) ? RequestErrorRange : RequestErrorHTTPStatus;
        default:
            return RequestErrorTransfer;
    }
}

int32_t statusOfAnswer(CURL* handle) {
    long status = 0;
    curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int32_t>(status);
}

/// Of the answer, after all redirections; empty without that header.
std::string_view headerOf(CURL* handle, const char* name) {
    curl_header* header = nullptr;
    return curl_easy_header(handle, name, 0, CURLH_HEADER, -1, &header) == CURLHE_OK ? header->value : "";
}

/// The name of the edition that an answer belongs to: its entity tag, or else its date. Null if it has neither.
BaseString* editionOfAnswer(CURL* handle) {
    constexpr std::string_view markOfWeakTag = "W/";  // files with the same one may differ
    for (const char* name : {"ETag", "Last-Modified"})
        if (const std::string_view value = headerOf(handle, name); !value.empty() && !value.starts_with(markOfWeakTag))
            return str(value);
    return nullptr;
}

bool beginsWith(std::string_view text, std::string_view beginning) {
    return characters::areEqualIgnoringCase(text.substr(0, beginning.size()), beginning);
}

/// Whether a captive portal may have answered in the server's place: with a web page, which belongs to no edition.
bool isLoginPage(CURL* handle, std::string_view beginning) {
    if (!headerOf(handle, "ETag").empty() || !headerOf(handle, "Last-Modified").empty()) return false;
    beginning = characters::trimmed(characters::withoutByteOrderMark(beginning));
    return beginsWith(headerOf(handle, "Content-Type"), "text/html") || beginsWith(beginning, "<!doctype html") ||
           beginsWith(beginning, "<html");
}

/// Whether more of the file follows behind the part that the answer holds.
bool isFollowed(CURL* handle) {
    const std::string_view range = headerOf(handle, "Content-Range");  // such as "bytes 100-199/300"
    const auto numberBehind = [&](char mark) {
        const std::size_t place = range.find(mark);
        const auto number = numberText::scanInteger(place == range.npos ? "" : range.substr(place + 1));
        return number ? number->value : -1;
    };
    const int64_t last = numberBehind('-'), total = numberBehind('/');
    return last >= 0 && total > last && total - last > 1;
}

/// How the answer is packed. Some servers name something else beside it, such as a character set.
enum class Packing { None, Gzip, Other };

Packing packingOf(CURL* handle) {
    constexpr std::string_view gzip[] = {"gzip", "x-gzip"},
                               others[] = {"deflate", "compress", "x-compress", "br",           "zstd",
                                           "dcb",     "dcz",      "exi",        "pack200-gzip", "aes128gcm"};
    Packing packing = Packing::None;
    curl_header* header = nullptr;
    for (size_t index = 0; curl_easy_header(handle, "Content-Encoding", index, CURLH_HEADER, -1, &header) == CURLHE_OK;
         ++index) {
        std::string_view rest = header->value;
        while (!rest.empty()) {
            const std::size_t end = std::min(rest.find(','), rest.size());
            const std::string name = characters::lowercased(characters::trimmed(rest.substr(0, end)));
            const bool isGzip = std::ranges::find(gzip, name) != std::end(gzip);
            if (isGzip || std::ranges::find(others, name) != std::end(others))
                packing = isGzip && packing == Packing::None ? Packing::Gzip : Packing::Other;
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
    }
    return packing;
}

/// Unpacks an answer piece by piece.
class GzipStream {
public:
    GzipStream() {
        constexpr int largestWindow = 15, withGzipHeader = 16;
        inflateInit2(&stream_, largestWindow + withGzipHeader);
    }
    GzipStream(const GzipStream&) = delete;
    GzipStream& operator=(const GzipStream&) = delete;
    ~GzipStream() { inflateEnd(&stream_); }

    /// False for damaged bytes, and once the receiver takes no more.
    bool unpack(std::string_view packed, const std::function<bool(std::string_view)>& receive) {
        stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
        stream_.avail_in = static_cast<uInt>(packed.size());
        std::array<char, 16384> unpacked;
        do {
            stream_.next_out = reinterpret_cast<Bytef*>(unpacked.data());
            stream_.avail_out = static_cast<uInt>(unpacked.size());
            const int result = inflate(&stream_, Z_NO_FLUSH);
            if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) return false;
            if (!receive({unpacked.data(), unpacked.size() - stream_.avail_out})) return false;
        } while (stream_.avail_out == 0);
        return true;
    }

private:
    z_stream stream_{};
};

/// What the log must not show isn't sent in the clear either, wherever a server redirects it.
const char* protocolsForRedirection(BaseString* url, BaseBuffer* body) {
    const auto hasSecret = [](std::string_view text) { return withoutSecrets(text) != text; };
    const bool isEncrypted = characters::areEqualIgnoringCase(url->view().substr(0, 6), "https:");
    return isEncrypted && (hasSecret(url->view()) || (body && hasSecret(body->view()))) ? "https" : "http,https";
}

}  // namespace

void HttpTransfer::setCertificates(BaseString* path) { certificates().set(path); }

// One transfer

/// Nothing may be thrown through the library that calls them.
struct HttpTransfer::Callbacks {
    HttpTransfer& transfer;
    const Receiver& receive;
    const int64_t offset;
    std::string beginning = {};  ///< of the answer

    static size_t write(char* bytes, size_t size, size_t count, void* context) {
        const std::string_view part(bytes, size * count);
        auto& [transfer, receive, offset, beginning] = *static_cast<Callbacks*>(context);
        bool isTaken = false;
        runLoggingExceptions("The response of a request", [&] {
            constexpr std::size_t longestBeginning = 100;
            beginning += part.substr(0, longestBeginning - std::min(beginning.size(), longestBeginning));
            isTaken = receive(part);
        });
        return isTaken ? part.size() : 0;
    }

    static int progress(void* context, curl_off_t total, curl_off_t now, curl_off_t, curl_off_t) {
        const auto& [transfer, receive, offset, beginning] = *static_cast<Callbacks*>(context);
        static std::atomic<uint32_t> reports = 0;  // of the whole process: one in ten is passed on
        const BaseAutoreleaseInstance pool;
        if (transfer.tellProgress && total > 0 && reports++ % 10 == 0)
            runLoggingExceptions("The progress of a request",
                                 [&] { transfer.tellProgress(now + offset, total + offset); });
        return transfer.isAborted();
    }
};

RequestError HttpTransfer::transfer(const Question& question, int64_t offset, BaseString* edition,
                                    const Receiver& receive, bool unpacks) {
    BaseAutoreleaseInstance pool;
    CURL* handle = threadHandle();
    HeaderList lines = headerList(headers);
    if (offset > 0 && edition) appendLine(formatted("If-Range: %S", edition), lines);
    char errorText[CURL_ERROR_SIZE] = {};
    Callbacks callbacks{*this, receive, offset};

    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);  // without waiting for a name server that is silent
    constexpr double longestTimeout = 1e6;             // seconds; more than the milliseconds of some systems can count
    if (timeout > 0) {
        const double seconds = std::clamp(timeout, 0.001, longestTimeout);
        curl_easy_setopt(handle, CURLOPT_TIMEOUT_MS, static_cast<long>(seconds * 1000));
    }
    if (longestSilence > 0) {
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);  // byte a second
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, long{longestSilence});
        curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, long{longestSilence});  // until then no speed is measured
    }
    if (lines) curl_easy_setopt(handle, CURLOPT_HTTPHEADER, lines.get());
    // A range counts the bytes as they are sent, so what goes on where a file ends must not be packed.
    if (offset == 0 && unpacks) curl_easy_setopt(handle, CURLOPT_ACCEPT_ENCODING, "");
    if (question.body) {
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, question.body->bytes());
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(question.body->length()));
    }
    curl_easy_setopt(handle, CURLOPT_USERAGENT, "VendramixAPI");  // some firewalls refuse whoever has no name
    curl_easy_setopt(handle, CURLOPT_URL, BaseString::getCString(question.url));
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR,
                     protocolsForRedirection(orEmpty(question.url), question.body));
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, &Callbacks::progress);
    curl_easy_setopt(handle, CURLOPT_XFERINFODATA, &callbacks);
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, &Callbacks::write);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &callbacks);
    curl_easy_setopt(handle, CURLOPT_RESUME_FROM_LARGE, static_cast<curl_off_t>(offset));
    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, errorText);
    if (BaseString* path = certificates().get()) curl_easy_setopt(handle, CURLOPT_CAINFO, path->utf8());
    curl_easy_setopt(handle, CURLOPT_SSL_VERIFYPEER, 1L);
    curl_easy_setopt(handle, CURLOPT_SSL_VERIFYHOST, 2L);
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(handle, CURLOPT_MAXREDIRS, 20L);
    curl_easy_setopt(handle, CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_ALL));
    curl_easy_setopt(handle, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(handle, CURLOPT_SSL_OPTIONS, static_cast<long>(CURLSSLOPT_NO_REVOKE));

    const double start = platform::monotonicSeconds();
    const CURLcode code = curl_easy_perform(handle);
    status_ = statusOfAnswer(handle);
    isLoginPage_ = isLoginPage(handle, callbacks.beginning);
    isFollowed_ = isFollowed(handle);
    const bool isMisnamed = code == CURLE_BAD_CONTENT_ENCODING && packingOf(handle) != Packing::Other;
    curl_easy_reset(handle);
    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);  // also for its end, or that changes the host's signal handlers

    auto* duration = BaseNumber::numberWithDouble(platform::monotonicSeconds() - start, unitKind::Time);
    logDebug("HTTP %s took % .1k for %q", question.body ? "POST" : "GET", duration, question.url);
    if (*errorText) logWarning("Curl error (%d): %s", static_cast<int32_t>(code), errorText);
    if (!isMisnamed || !unpacks) return errorOf(code, status_);

    // Nothing has been received yet, and what curl doesn't unpack may be called anything.
    GzipStream stream;
    const auto unpack = [&](std::string_view bytes) {
        return packingOf(handle) == Packing::Gzip ? stream.unpack(bytes, receive) : receive(bytes);
    };
    return transfer(question, offset, edition, unpack, false);
}

// Into memory

RequestError HttpTransfer::ask(const Question& question, Retained<BaseMutableBuffer>& answer) {
    // Unpacked, a few bytes can stand for gigabytes, and JSON takes thirty times its length as objects.
    constexpr std::size_t largestAnswer = 64 << 20;
    const auto receive = [&](std::string_view bytes) {
        return answer->length() + bytes.size() <= largestAnswer && answer->writeIO(bytes.data(), bytes.size());
    };
    return repeatDuringOverload([&] {
        answer = makeRetained<BaseMutableBuffer>();
        return transfer(question, 0, nullptr, receive);
    });
}

// Into a file

RequestError HttpTransfer::download(const Question& question, BaseString* path, BaseString* checksum) {
    return repeatDuringOverload([&] {
        DownloadedFile file(path, checksum);
        const RequestError error = complete(file, question);
        if (error == RequestErrorNone || error == RequestErrorChecksum) file.forgetEdition();
        if (error != RequestErrorChecksum) return error;
        BaseFile::deleteFile(path);
        return isLoginPage_ ? RequestErrorConnection : error;
    });
}

RequestError HttpTransfer::complete(DownloadedFile& file, const Question& question) {
    // The answer to a POST can't be gone on with.
    int64_t part = question.body ? 0 : file.usableLength();
    RequestError error = transferInto(file, question, part);
    while (part > 0 && error == RequestErrorNone && isFollowed_) {
        const int64_t before = std::exchange(part, file.usableLength());
        error = part > before ? transferInto(file, question, part) : RequestErrorTransfer;
    }
    if (part > 0) {
        constexpr int32_t partOfFile = 206, rangeNotSatisfiable = 416;
        const bool isPastEnd = error == RequestErrorHTTPStatus && status_ == rangeNotSatisfiable;
        if (error != RequestErrorNone && error != RequestErrorRange && !isPastEnd) return error;
        // Perhaps all of it was there already.
        if (file.isWhole(error == RequestErrorNone && status_ == partOfFile)) return RequestErrorNone;
        if (error == RequestErrorRange && status_ != partOfFile) file.guardPart();
        error = transferInto(file, question, 0);
    }
    return error == RequestErrorNone && !file.isWhole(!isFollowed_ && !isLoginPage_) ? RequestErrorChecksum : error;
}

RequestError HttpTransfer::transferInto(DownloadedFile& file, const Question& question, int64_t offset) {
    bool hasBegun = false, isPackedRange = false;
    const auto receive = [&](std::string_view bytes) {
        // An error page is no part of the file, and leaves what is there as it is.
        if (!isSuccess(statusOfAnswer(threadHandle()))) return true;
        // Some servers have the file only packed: its ranges count other bytes than those that are there.
        isPackedRange = offset > 0 && packingOf(threadHandle()) != Packing::None;
        if (isPackedRange) return false;
        if (!hasBegun && isAborted()) return false;  // what was there may be deleted by now
        if (!std::exchange(hasBegun, true)) file.beginAnswer(offset, editionOfAnswer(threadHandle()));
        return file.take(bytes);
    };
    const RequestError error = transfer(question, offset, file.edition(), receive);
    if (!hasBegun && isAborted()) return RequestErrorAborted;
    if (isPackedRange) return RequestErrorRange;
    if (!hasBegun && error != RequestErrorNone) return error;
    if (!hasBegun) file.beginAnswer(offset, nullptr);  // an empty one
    return file.endAnswer(error, isLoginPage_);
}

// Overload

RequestError HttpTransfer::repeatDuringOverload(const std::function<RequestError()>& attempt) {
    constexpr double longestWait = 1, slice = 0.05;  // seconds
    RequestError error = attempt();
    for (double wait = 0.2; isOverload(status_) && error != RequestErrorAborted && wait < longestWait; wait *= 2) {
        const double end = platform::monotonicSeconds() + wait;
        while (!isAborted() && platform::monotonicSeconds() < end) BaseThread::sleep(slice);
        if (isAborted()) return RequestErrorAborted;
        error = attempt();
    }
    return error;
}

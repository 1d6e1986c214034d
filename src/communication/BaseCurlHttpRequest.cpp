#include "communication/BaseCurlHttpRequest.h"

#include <curl/curl.h>

#include <memory>
#include <mutex>

#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/logging/withoutSecrets.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/text/characters.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"
#include "core/values/LockedObjectSlot.h"
#include "platform/clock.h"
#include "platform/tls.h"

namespace {

const RemoteClass<RequestedItem> remote{{"BaseDictionary* getInformation()", &RequestedItem::getInformation}};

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

RequestError errorOf(CURLcode code, int32_t status) {
    switch (code) {
        case CURLE_OK:
            return isSuccess(status) ? RequestErrorNone : RequestErrorHTTPStatus;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_SSL_CONNECT_ERROR:
            return RequestErrorConnection;
        case CURLE_ABORTED_BY_CALLBACK:
            return RequestErrorAborted;
        case CURLE_RANGE_ERROR:
            return isSuccess(status) ? RequestErrorRange : RequestErrorHTTPStatus;
        default:
            return RequestErrorTransfer;
    }
}

RequestState endState(RequestError error) {
    if (error == RequestErrorNone) return RequestStateFinished;
    return error == RequestErrorAborted ? RequestStateCancelled : RequestStateFailed;
}

/// The name of the edition that an answer belongs to: its entity tag, or else its date. Null if it has neither.
BaseString* editionOfAnswer(CURL* handle) {
    constexpr std::string_view markOfWeakTag = "W/";  // files with the same one may differ
    for (const char* name : {"ETag", "Last-Modified"}) {
        curl_header* header = nullptr;
        if (curl_easy_header(handle, name, 0, CURLH_HEADER, -1, &header) != CURLHE_OK) continue;
        if (!std::string_view(header->value).starts_with(markOfWeakTag)) return str(header->value);
    }
    return nullptr;
}

BaseString* editionFileOf(BaseString* path) { return formatted("%S.edition", path); }

/// What the log must not show isn't sent in the clear either, wherever a server redirects it.
const char* protocolsForRedirection(BaseString* url, BaseBuffer* body) {
    const auto hasSecret = [](std::string_view text) { return withoutSecrets(text) != text; };
    const bool isEncrypted = characters::areEqualIgnoringCase(url->view().substr(0, 6), "https:");
    return isEncrypted && (hasSecret(url->view()) || (body && hasSecret(body->view()))) ? "https" : "http,https";
}

/// The beginning of a body, which may be long.
std::string_view loggedText(BaseBuffer* body) {
    constexpr std::size_t mostBytes = 10'000;
    return body ? body->view().substr(0, mostBytes) : "";
}

}  // namespace

void BaseCurlHttpRequest::setCertificates(BaseString* path) { certificates().set(path); }

BaseCurlHttpRequest::~BaseCurlHttpRequest() = default;

// One transfer

/// Nothing may be thrown through the library that calls them.
struct BaseCurlHttpRequest::Callbacks {
    static size_t write(char* bytes, size_t size, size_t count, void* context) {
        auto* request = static_cast<BaseCurlHttpRequest*>(context);
        const size_t length = size * count;
        bool isTaken = false;
        runLoggingExceptions("The response of a request", [&] { isTaken = request->take(bytes, length); });
        return isTaken ? length : 0;
    }

    static int progress(void* context, curl_off_t total, curl_off_t now, curl_off_t, curl_off_t) {
        auto* request = static_cast<BaseCurlHttpRequest*>(context);
        static std::atomic<uint32_t> reports = 0;  // of the whole process: one in ten is passed on
        if (request->item_ && total > 0 && reports++ % 10 == 0) {
            BaseAutoreleaseInstance pool;
            runLoggingExceptions("The progress of a request", [&] {
                request->tellDelegate("REQUEST_PROGRESS_DID_CHANGE"_S,
                                      Dict("BYTES_COMPLETED"_S, static_cast<int64_t>(now) + request->offset_,
                                           "BYTES_TOTAL"_S, static_cast<int64_t>(total) + request->offset_));
            });
        }
        return request->isAborted();
    }
};

bool BaseCurlHttpRequest::take(const char* bytes, size_t length) {
    if (!path_) {
        // Unpacked, a few bytes can stand for gigabytes, and JSON takes thirty times its length as objects.
        constexpr std::size_t largestAnswer = 64 << 20;
        return response_->length() + length <= largestAnswer && response_->writeIO(bytes, length);
    }
    // An error page is no part of the file, and leaves what is there as it is.
    long status = 0;
    curl_easy_getinfo(threadHandle(), CURLINFO_RESPONSE_CODE, &status);
    if (!isSuccess(static_cast<int32_t>(status))) return true;
    if (!file_) refusal_ = openFile();
    return file_ && file_->writeIO(bytes, length);
}

RequestError BaseCurlHttpRequest::transfer(const Job& job, int64_t offset) {
    BaseAutoreleaseInstance pool;
    CURL* handle = threadHandle();
    HeaderList headers = headerList(headers_);
    if (offset > 0 && edition_) appendLine(formatted("If-Range: %S", edition_.get()), headers);
    char errorText[CURL_ERROR_SIZE] = {};
    offset_ = offset;

    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);  // without waiting for a name server that is silent
    constexpr double longestTimeout = 1e6;             // seconds; more than the milliseconds of some systems can count
    if (timeout_ > 0) {
        const double seconds = std::clamp(timeout_.load(), 0.001, longestTimeout);
        curl_easy_setopt(handle, CURLOPT_TIMEOUT_MS, static_cast<long>(seconds * 1000));
    }
    if (longestSilence_ > 0) {
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);  // byte a second
        curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, long{longestSilence_});
        curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, long{longestSilence_});  // until then no speed is measured
    }
    if (headers) curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers.get());
    // A range counts the bytes as they are sent, so what goes on where a file ends must not be packed.
    if (offset == 0) curl_easy_setopt(handle, CURLOPT_ACCEPT_ENCODING, "");
    if (job.body) {
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, job.body->bytes());
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(job.body->length()));
    }
    curl_easy_setopt(handle, CURLOPT_URL, BaseString::getCString(job.url));
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, protocolsForRedirection(orEmpty(job.url.get()), job.body));
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, &Callbacks::progress);
    curl_easy_setopt(handle, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, &Callbacks::write);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(handle, CURLOPT_RESUME_FROM_LARGE, static_cast<curl_off_t>(offset));
    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, errorText);
    if (BaseString* path = certificates().get()) curl_easy_setopt(handle, CURLOPT_CAINFO, path->utf8());
    curl_easy_setopt(handle, CURLOPT_SSL_VERIFYPEER, 1L);
    curl_easy_setopt(handle, CURLOPT_SSL_VERIFYHOST, 2L);
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(handle, CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_ALL));
    curl_easy_setopt(handle, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(handle, CURLOPT_SSL_OPTIONS, static_cast<long>(CURLSSLOPT_NO_REVOKE));

    const double start = platform::monotonicSeconds();
    const CURLcode code = curl_easy_perform(handle);
    long status = 0;
    curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_reset(handle);
    status_ = static_cast<int32_t>(status);

    auto* duration = BaseNumber::numberWithDouble(platform::monotonicSeconds() - start, unitKind::Time);
    logDebug("HTTP %s took % .1k for %q", job.body ? "POST" : "GET", duration, job.url.get());
    if (*errorText) logWarning("Curl error (%d): %s", static_cast<int32_t>(code), errorText);
    return errorOf(code, status_);
}

/// For the first bytes of the answer.
RequestError BaseCurlHttpRequest::openFile() {
    if (isAborted()) return RequestErrorAborted;  // what was there may be deleted by now
    BaseAutoreleaseInstance pool;
    BaseString* edition = editionOfAnswer(threadHandle());
    if (offset_ > 0) {
        // Some servers don't heed the condition.
        if (edition_ && edition && !edition->isEqual(edition_)) return RequestErrorRange;
        file_ = BaseFile::fileAtPath(path_, BaseFile::OpenForAppending);
    } else {
        // At no moment does a part lie beside the name of another edition.
        BaseFile::deleteFile(editionFileOf(path_));
        file_ = BaseFile::fileAtPath(path_, BaseFile::OpenEmpty);
        if (file_ && edition) BaseFile::writeStringToFile(editionFileOf(path_), edition);
    }
    return file_ ? RequestErrorNone : RequestErrorNoOutput;
}

RequestError BaseCurlHttpRequest::transferFile(const Job& job, int64_t offset) {
    path_ = job.path;
    refusal_ = RequestErrorNone;
    RequestError error = transfer(job, offset);
    if (error == RequestErrorNone && !file_) refusal_ = openFile();  // an empty one
    if (refusal_ != RequestErrorNone) error = refusal_;
    if (file_ && !file_->commitAtomicWrite()) {  // closes it
        deletePart(path_);                       // or it would keep the last room on the disk from all else
        if (error == RequestErrorNone) error = RequestErrorTransfer;
    }
    file_ = nullptr;
    path_ = nullptr;
    return error;
}

RequestError BaseCurlHttpRequest::attemptFile(const Job& job) {
    const auto hasChecksum = [&] {
        BaseAutoreleaseInstance pool;
        return objectsAreEqual(BaseMD5::md5HexOfFile(job.path), job.checksum.get());
    };
    edition_ = BaseString::stringWithBuffer(BaseFile::contentsAtPath(editionFileOf(job.path)));
    // The answer to a POST can't be gone on with, nor a part when nobody could tell a mixture of two editions.
    const bool canGoOn = !job.body && (edition_ || job.checksum);
    RequestError error = transferFile(job, canGoOn ? std::max<int64_t>(BaseFile::fileSizeAtPath(job.path), 0) : 0);
    if (offset_ > 0) {
        constexpr int32_t partOfFile = 206, rangeNotSatisfiable = 416;
        const bool isPastEnd = error == RequestErrorHTTPStatus && status_ == rangeNotSatisfiable;
        if (error != RequestErrorNone && error != RequestErrorRange && !isPastEnd) return error;
        // Perhaps all of it was there already.
        const bool isWhole = job.checksum ? hasChecksum() : error == RequestErrorNone && status_ == partOfFile;
        if (isWhole) return RequestErrorNone;
        error = transferFile(job, 0);
    }
    if (error != RequestErrorNone || !job.checksum || hasChecksum()) return error;
    BaseFile::deleteFile(job.path);
    return RequestErrorChecksum;
}

RequestError BaseCurlHttpRequest::attempt(const Job& job) {
    status_ = 0;
    offset_ = 0;
    if (job.path) {
        const RequestError error = attemptFile(job);
        if (error == RequestErrorNone || error == RequestErrorChecksum) BaseFile::deleteFile(editionFileOf(job.path));
        return error;
    }
    response_ = makeRetained<BaseMutableBuffer>();
    return transfer(job, 0);
}

// A whole request

RequestError BaseCurlHttpRequest::run(const Job& job) {
    RequestError error = RequestErrorAborted;
    // However this ends, the request is free again.
    struct End {
        BaseCurlHttpRequest& request;
        RequestError& error;
        ~End() {
            const RequestState state = endState(error);
            if (request.state_.exchange(state) == state) return;
            runLoggingExceptions("The end of a request", [&] { request.announceState(state); });
        }
    } end{*this, error};

    if (!changeState(RequestStateStarting, RequestStateRunning)) return error;  // cancelled before it began
    RequestError outcome = attempt(job);
    for (double wait = 0.2; isOverload(status_) && outcome != RequestErrorAborted && wait < 1; wait *= 2) {
        if (!waitBeforeRetry(wait)) return error;
        outcome = attempt(job);
    }
    return error = outcome;
}

bool BaseCurlHttpRequest::waitBeforeRetry(double seconds) {
    constexpr double slice = 0.05;
    const double end = platform::monotonicSeconds() + seconds;
    while (!isAborted() && platform::monotonicSeconds() < end) sleep(slice);
    return !isAborted();
}

BaseMutableBuffer* BaseCurlHttpRequest::sendGetRequest(BaseString* url) {
    if (!begin()) return nullptr;
    item_ = nullptr;
    const RequestError error = run({.url = url, .body = {}, .path = {}, .checksum = {}});
    const Retained<BaseMutableBuffer> response = std::exchange(response_, nullptr);
    if (error == RequestErrorNone) return retainAutorelease(response.get());
    logError("HTTP request error %d for '%s': %S", httpStatus(), url, loggedText(response));
    return nullptr;
}

BaseMutableBuffer* BaseCurlHttpRequest::postDataWithContentType(BaseString* url, BaseBuffer* body,
                                                                BaseString* contentType) {
    if (!begin()) return nullptr;
    item_ = nullptr;
    headers_->setObjectForKey(contentType, "Content-Type"_S);
    logDebug("Send Request %S and %s", url, loggedText(body));
    BaseBuffer* data = body ? body : BaseBuffer::bufferWithBytes("", 0);
    const RequestError error = run({.url = url, .body = data, .path = {}, .checksum = {}});
    const Retained<BaseMutableBuffer> response = std::exchange(response_, nullptr);
    if (error == RequestErrorNone) return retainAutorelease(response.get());
    logWarning("An error occured (%u)\nQuery %S\nresult %S\n", static_cast<uint32_t>(error), loggedText(body),
               loggedText(response));
    return nullptr;
}

bool BaseCurlHttpRequest::downloadToFile(BaseString* url, BaseString* path, BaseString* checksum) {
    if (!path || !begin()) return false;
    item_ = nullptr;
    return run({.url = url, .body = {}, .path = path, .checksum = checksum}) == RequestErrorNone;
}

bool BaseCurlHttpRequest::deletePart(BaseString* path) {
    BaseFile::deleteFile(editionFileOf(path));
    return !BaseFile::fileExistsAtPath(path) || BaseFile::deleteFile(path);
}

void BaseCurlHttpRequest::startDownload(RequestedItem* item) {
    if (!item || !isIdle()) return;
    if (isStarted()) stopThread();  // of the last download, which has ended
    item_ = item;
    item->request = this;
    if (!begin()) return;
    if (item->body) headers_->setObjectForKey(item->contentType, "Content-Type"_S);
    startThread();
}

void BaseCurlHttpRequest::threadMethod() {
    BaseAutoreleaseInstance pool;
    const RequestError error =
        run({.url = item_->url, .body = item_->body, .path = item_->localPath, .checksum = item_->checksum});
    tellDelegate("REQUEST_COMPLETE"_S, Dict("REQUEST_ERROR"_S, error));
}

// States

namespace {

bool isBusy(RequestState state) { return state > RequestStateIdle && state < RequestStateCancelled; }

}  // namespace

bool BaseCurlHttpRequest::isIdle() const { return !isBusy(state_) && (!isStarted() || isFinished()); }

bool BaseCurlHttpRequest::begin() {
    if (!isIdle()) return false;
    RequestState before = state_;
    while (!isBusy(before)) {
        if (!state_.compare_exchange_weak(before, RequestStateStarting)) continue;
        announceState(RequestStateStarting);
        return true;
    }
    return false;
}

bool BaseCurlHttpRequest::changeState(RequestState from, RequestState to) {
    if (!state_.compare_exchange_strong(from, to)) return false;
    announceState(to);
    return true;
}

void BaseCurlHttpRequest::cancelDownload() {
    for (const RequestState busy : {RequestStateStarting, RequestStateRunning, RequestStatePaused})
        if (item_ && changeState(busy, RequestStateCancelled)) return;
}

void BaseCurlHttpRequest::signalStop() {
    cancelDownload();
    BaseThread::signalStop();
}

void BaseCurlHttpRequest::announceState(RequestState state) {
    BaseAutoreleaseInstance pool;
    const bool hasStarted = state == RequestStateStarting || state == RequestStateRunning;
    NotificationCenter::notifyOnMainThread(hasStarted ? notification::transferStarted : notification::transferFinished,
                                           nullptr, this);
    tellDelegate("REQUEST_STATE_DID_CHANGE"_S, Dict("REQUEST_STATE"_S, state));
}

// The delegate hears on the main thread, after the transfer has gone on

void BaseCurlHttpRequest::setDelegate(BaseCurlHttpRequestDelegate* delegate) {
    const auto names = {"REQUEST_PROGRESS_DID_CHANGE"_S, "REQUEST_STATE_DID_CHANGE"_S, "REQUEST_COMPLETE"_S};
    for (BaseString* name : names) NotificationCenter::unsubscribe(this, name);
    delegate_ = delegate;
    if (!delegate) return;
    NotificationCenter::subscribeLambdaToNames(this, names,
                                               [this](NotificationMessage& message) { passToDelegate(message); });
}

void BaseCurlHttpRequest::tellDelegate(BaseString* name, BaseDictionary* data) {
    if (!delegate_) return;
    data->setObjectForKey(item_.get(), "QUEUE_ITEM"_S);
    NotificationCenter::notifyOnMainThread(name, data, this);
}

void BaseCurlHttpRequest::passToDelegate(NotificationMessage& message) {
    BaseCurlHttpRequestDelegate* delegate = delegate_;
    auto* item = message.data->objectForKey<RequestedItem>("QUEUE_ITEM"_S);
    if (!delegate || !item || message.sender() != this) return;
    if (objectsAreEqual(message.name, "REQUEST_PROGRESS_DID_CHANGE"_S)) {
        delegate->requestProgress(item, message.data->longLongForKey("BYTES_COMPLETED"_S),
                                  message.data->longLongForKey("BYTES_TOTAL"_S));
    } else if (objectsAreEqual(message.name, "REQUEST_STATE_DID_CHANGE"_S)) {
        const auto told = static_cast<RequestState>(message.data->intForKey("REQUEST_STATE"_S));
        // Whoever pauses or cancels does it on this thread, and so overtakes what the transfer told before.
        const RequestState now = state_;
        const bool isOvertaken = item == item_ && (now == RequestStatePaused || now == RequestStateCancelled);
        item->state = isOvertaken ? now : told;
        delegate->requestStateChanged(item);
    } else {
        const auto error = static_cast<RequestError>(message.data->intForKey("REQUEST_ERROR"_S));
        item->state = endState(error);
        delegate->requestFinished(item, error);
    }
}

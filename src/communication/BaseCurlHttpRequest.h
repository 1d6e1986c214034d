#pragma once

#include <atomic>

#include "communication/HttpTransfer.h"

/// Asks a web server over HTTP or HTTPS, and waits for the answer.
///
/// A server that answers 502 or 504 is asked again, up to three times. While a transfer runs, a second one is refused.
class BaseCurlHttpRequest final : public Object<"BaseCurlHttpRequest"> {
public:
    /// Seconds for a whole transfer; 0 for no limit.
    void setTimeout(double seconds) { transfer_.timeout = seconds; }
    /// Seconds for which nothing may come before a transfer is given up; 0 for no limit.
    void setLongestSilence(int32_t seconds) { transfer_.longestSilence = seconds; }
    /// A transfer is given up once the test holds, which is asked at least every second.
    void abortWhen(std::function<bool()> test) { transfer_.abortTest = std::move(test); }
    /// Sent with every transfer of this object, by name.
    BaseDictionary* headers() const { return transfer_.headers; }

    /// The body of the answer, or null when there is none with a status of 200 to 299, and for one above 64 MB.
    BaseMutableBuffer* sendGetRequest(BaseString* url);
    BaseMutableBuffer* postDataWithContentType(BaseString* url, BaseBuffer* body, BaseString* contentType);
    /// True when the whole file is there, with the checksum if one is given: see `HttpTransfer::download`.
    bool downloadToFile(BaseString* url, BaseString* path, BaseString* checksum = nullptr);

    /// Of the answer to the latest transfer; 0 when none came.
    int32_t httpStatus() const { return transfer_.status(); }

private:
    class Turn;

    HttpTransfer transfer_;
    std::atomic<bool> isBusy_ = false;
};

#pragma once

#include <functional>
#include <string_view>

#include "communication/RequestState.h"
#include "core/containers/BaseDictionary.h"
#include "core/text/BaseString.h"
#include "core/values/BaseMutableBuffer.h"

namespace notification {
/// On the main thread. The sender is the `BaseCurlHttpRequest` or `BaseCurlDownload`.
inline constexpr BaseString* transferStarted = "DOWNLOAD_STARTED_NOTIFICATION"_S;
/// Likewise, however it ended.
inline constexpr BaseString* transferFinished = "DOWNLOAD_FINISHED_NOTIFICATION"_S;
}  // namespace notification

class DownloadedFile;

/// Puts a question to a web server and takes the answer, into memory or into a file.
///
/// A server that answers 502 or 504 is asked again, up to three times. All runs on the caller's thread, as do the
/// functions that it sets before.
class HttpTransfer {
public:
    struct Question {
        BaseString* url;
        BaseBuffer* body = nullptr;  ///< with one it is a POST
    };

    /// The answer holds what has come, also after an error. One above 64 MB is an error.
    RequestError ask(const Question& question, Retained<BaseMutableBuffer>& answer);
    /// Goes on where an earlier try ended, if the server still has that edition. A file with another checksum is
    /// deleted; what a broken transfer leaves stays for the next try, also when a captive portal answers with its own
    /// page.
    RequestError download(const Question& question, BaseString* path, BaseString* checksum);
    /// Of the latest answer; 0 when none came.
    int32_t status() const { return status_; }

    const Retained<BaseDictionary> headers = makeRetained<BaseDictionary>();  ///< sent with each question, by name
    double timeout = 0;               ///< seconds for a whole transfer; 0 for no limit
    int32_t longestSilence = 0;       ///< seconds for which nothing may come; 0 for no limit
    std::function<bool()> abortTest;  ///< asked at least every second; ends the transfer once it holds
    std::function<void(int64_t bytesCompleted, int64_t bytesTotal)> tellProgress;

    /// The certificates that servers are checked against, in place of the system's. For the whole process.
    static void setCertificates(BaseString* path);

private:
    /// Takes the next bytes of an answer. False ends the transfer.
    using Receiver = std::function<bool(std::string_view bytes)>;
    struct Callbacks;

    RequestError transfer(const Question& question, int64_t offset, BaseString* edition, const Receiver& receive,
                          bool unpacks = true);
    RequestError transferInto(DownloadedFile& file, const Question& question, int64_t offset);
    RequestError complete(DownloadedFile& file, const Question& question);
    RequestError repeatDuringOverload(const std::function<RequestError()>& attempt);
    bool isAborted() const { return abortTest && abortTest(); }

    // Of the latest answer
    int32_t status_ = 0;
    bool isLoginPage_ = false;  ///< most likely a captive portal's
    bool isFollowed_ = false;   ///< it is a part, behind which the file goes on
};

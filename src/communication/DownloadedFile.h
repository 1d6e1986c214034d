#pragma once

#include <string_view>

#include "communication/RequestState.h"
#include "core/io/BaseFile.h"
#include "core/text/BaseString.h"
#include "core/values/BaseMutableBuffer.h"

/// The file that a download goes to. Broken transfers leave a part of it, and beside that the name of its edition.
///
/// It takes one answer after the other, each from `beginAnswer` to `endAnswer`, until all of the file is there.
class DownloadedFile {
public:
    /// The checksum is the file's MD5, or null.
    DownloadedFile(BaseString* path, BaseString* checksum);

    /// Deletes what a download has left. False when it is still there.
    static bool deletePart(BaseString* path);

    /// The bytes behind which a transfer can go on: none where nobody could tell a mixture of two editions.
    int64_t usableLength() const;
    BaseString* edition() const { return edition_; }  ///< of the part; null if unknown

    /// The answer holds the file from that offset on. Its own edition may be null.
    void beginAnswer(int64_t offset, BaseString* edition);
    /// False when the file doesn't take it; `endAnswer` tells why.
    bool take(std::string_view bytes);
    /// Why the answer hasn't completed the file, given how its transfer has ended.
    RequestError endAnswer(RequestError error, bool isLoginPage);
    /// The next answer replaces the part only once it has turned out to be no captive portal's page.
    void guardPart() { beginning_ = makeRetained<BaseMutableBuffer>(); }

    /// Judged by the checksum, or without one by what the server has said.
    bool isWhole(bool isWholeForServer) const;
    /// Of a file that is complete, or isn't the expected one.
    void forgetEdition();

private:
    void open();
    void write(std::string_view bytes);

    const Retained<BaseString> path_, checksum_, edition_;

    // Of the answer that comes.
    int64_t offset_ = 0;
    Retained<BaseString> answeredEdition_;
    Retained<BaseMutableBuffer> beginning_;  ///< while it may be a foreign page
    Retained<BaseFile> file_;
    RequestError refusal_ = RequestErrorNone;  ///< why the file doesn't take it
};

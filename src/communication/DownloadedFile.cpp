/*
 * Writes the body of an answer to a file that may already hold a part of it. A second file beside
 * it names the edition to which the part belongs, so that a resumed download doesn't join two
 * editions. Each answer runs through beginAnswer(), take() for its pieces and endAnswer(). The
 * first bytes may be held in memory, and the file on disk is then left alone until it is clear
 * that they belong there. A failure to write is kept and returned at the end.
 */
#include "communication/DownloadedFile.h"

#include <utility>

#include "core/formats/BaseMD5.h"

namespace {

// The part "a.zip" has its edition in "a.zip.edition".
BaseString* editionFileOf(BaseString* path) { return formatted("%S.edition", path); }

}  // namespace

DownloadedFile::DownloadedFile(BaseString* path, BaseString* checksum)
    : path_(path),
      checksum_(checksum),
      edition_(BaseString::stringWithBuffer(BaseFile::contentsAtPath(editionFileOf(path)))) {}

bool DownloadedFile::deletePart(BaseString* path) {
    BaseFile::deleteFile(editionFileOf(path));
    // True also when there was no file.
    return !BaseFile::fileExistsAtPath(path) || BaseFile::deleteFile(path);
}

int64_t DownloadedFile::usableLength() const {
    // A part is of use only if an edition or a checksum can vouch for it. With neither, 700 bytes
    // on disk count as 0 and the download starts anew.
    return edition_ || checksum_ ? std::max<int64_t>(BaseFile::fileSizeAtPath(path_), 0) : 0;
}

void DownloadedFile::beginAnswer(int64_t offset, BaseString* edition) {
    offset_ = offset;
    answeredEdition_ = edition;
    refusal_ = RequestErrorNone;
    // While bytes are held back, take() or endAnswer() opens the file later.
    if (!beginning_) open();
}

void DownloadedFile::open() {
    BaseAutoreleaseInstance pool;
    if (offset_ > 0) {
        // Some servers don't heed the condition.
        const bool isOtherEdition = edition_ && answeredEdition_ && !answeredEdition_->isEqual(edition_);
        if (!isOtherEdition) file_ = BaseFile::fileAtPath(path_, BaseFile::OpenForAppending);
        // A part of another edition is left untouched and reported as a range error.
        if (!file_) refusal_ = isOtherEdition ? RequestErrorRange : RequestErrorNoOutput;
        return;
    }
    // At no moment does a part lie beside the name of another edition.
    forgetEdition();
    file_ = BaseFile::fileAtPath(path_, BaseFile::OpenEmpty);
    if (!file_) refusal_ = RequestErrorNoOutput;
    if (file_ && answeredEdition_) BaseFile::writeStringToFile(editionFileOf(path_), answeredEdition_);
}

bool DownloadedFile::take(std::string_view bytes) {
    if (beginning_) {
        constexpr std::size_t longestPage = 1 << 20;
        // Up to 1048576 bytes are held; one more, and the file is opened and the held bytes are
        // written ahead of the new ones.
        if (beginning_->length() + bytes.size() <= longestPage) return beginning_->writeIO(bytes.data(), bytes.size());
        const Retained<BaseMutableBuffer> beginning = std::exchange(beginning_, nullptr);
        open();
        write(beginning->view());
    }
    write(bytes);
    return refusal_ == RequestErrorNone;
}

void DownloadedFile::write(std::string_view bytes) {
    if (file_ && !file_->writeIO(bytes.data(), bytes.size())) refusal_ = RequestErrorNoOutput;
}

RequestError DownloadedFile::endAnswer(RequestError error, bool isLoginPage) {
    const Retained<BaseMutableBuffer> answer = std::exchange(beginning_, nullptr);
    if (error == RequestErrorNone && answer) {
        // A login page passes only if its checksum shows that it is the wanted file. Otherwise the
        // file isn't opened, and an earlier part survives.
        if (isLoginPage && !BaseMD5::areEqual(BaseMD5::md5HexOfBuffer(answer), checksum_))
            return RequestErrorConnection;
        open();
        write(answer->view());
    }
    const Retained<BaseFile> file = std::exchange(file_, nullptr);
    const bool isOnDisk = !file || file->commitAtomicWrite();  // closes it
    if (!isOnDisk) deletePart(path_);  // or it would keep the last room on the disk from all else
    // A failure of the file goes before the error of the transfer, which may only follow from it.
    if (refusal_ != RequestErrorNone) return refusal_;
    return error == RequestErrorNone && !isOnDisk ? RequestErrorTransfer : error;
}

bool DownloadedFile::isWhole(bool isWholeForServer) const {
    BaseAutoreleaseInstance pool;
    // A given checksum alone decides; what the server says counts only without one.
    return checksum_ ? BaseMD5::areEqual(BaseMD5::md5HexOfFile(path_), checksum_) : isWholeForServer;
}

void DownloadedFile::forgetEdition() { BaseFile::deleteFile(editionFileOf(path_)); }

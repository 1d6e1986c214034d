/*
 * Loads, merges and saves a dictionary of named values, with an optional MD5 checksum and optional
 * scrambling or enciphering. Two marks steer this: file_ tells what is known of the file on disk,
 * and digest_ holds the MD5 of its bytes as last seen. Loading goes through readFile, parse and
 * _hasValidHash; a save consults the marks in makeRoom, which may merge the file or move it aside,
 * before saveContent writes. Loading and saving hold mutex_ in both locking modes, and it is
 * recursive, so that hooks called under it can use the locking accessors.
 */
#include "core/formats/BaseDocument.h"

#include "core/formats/BaseMD5.h"
#include "core/formats/BaseTEA.h"
#include "core/formats/JSONParser.h"
#include "core/formats/scrambling.h"
#include "core/io/BaseFile.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr uint32_t fileForm = describe::JSON | describe::SortKeys;
// Sorted keys and compact text make the checksum independent of the order of keys and of the
// spacing in the file.
constexpr uint32_t checksumForm = fileForm | describe::Compact;

/// A copy as a reader of the file will have it: -0.0 becomes 0, and a float keeps the digits that were printed. Null
/// when the content can't be written so that it can be read.
BaseDictionary* copyAsRead(BaseDictionary* content) {
    return castToBaseDictionary(JSONParser::parseJSON(BaseObject::toString(content, checksumForm), false));
}

}  // namespace

BaseDocument::BaseDocument(HashMode hashMode, Locking locking, BaseString* hashKey)
    : hashMode_(hashMode), locking_(locking), hashKey_(hashKey) {
    content->setReportsUnchanged(true);
}

// With Unlocked the returned lock owns no mutex, so callers hold it the same way in both modes.
std::unique_lock<std::recursive_mutex> BaseDocument::lock() {
    return locking_ == Locked ? std::unique_lock(mutex_) : std::unique_lock<std::recursive_mutex>();
}

void BaseDocument::setFilePath(BaseString* path) {
    const auto locked = lock();
    modified_ = !objectsAreEqual(filePath(), path);
    if (modified_) file_ = File::Seen;  // all else was said of the other one
    filePath_.set(path);
}

// Values

KeyValueSetResult BaseDocument::setValueForKey(BaseObject* value, BaseString* key) {
    if (!value || !isAllowed(key)) return KeyValueSetResult::Invalid;
    const auto locked = lock();
    const KeyValueSetResult result = content->setObjectForKey(value, key);
    modified_ = true;  // afterwards, so that a save that runs meanwhile doesn't count for this value
    return result;
}

BaseObject* BaseDocument::valueForKey(BaseString* key) {
    if (!isAllowed(key)) return nullptr;
    const auto locked = lock();
    return content->objectForKey(key);
}

KeyValueSetResult BaseDocument::setValueAtPathComponents(BaseObject* value, BaseTypedArray<BaseString>* components,
                                                         uint32_t index, bool create) {
    const auto locked = lock();
    const KeyValueSetResult result =
        BaseKeyPathStorageObject::setValueAtPathComponents(value, components, index, create);
    // Results ordered before Unchanged count as a change; Unchanged itself and those after it
    // leave the mark alone.
    if (result < KeyValueSetResult::Unchanged) modified_ = true;
    return result;
}

// Loading

bool BaseDocument::load() {
    BaseAutoreleaseInstance pool;
    const std::lock_guard turn(mutex_);
    willLoad();
    content->removeAllObjects();
    // Starting from Seen lets the test at the end tell the cases apart: readFile turns it into
    // Missing or OutOfReach, while a file that was read but didn't parse or had a wrong checksum
    // is still Seen there and becomes Damaged.
    file_ = File::Seen;
    bool isLoaded = filePath() && loadContent();
    if (isLoaded) {
        modified_ = false;
        didLoad();
        isLoaded = _hasValidHash(content);
    }
    if (!isLoaded && file_ == File::Seen && BaseFile::fileExistsAtPath(filePath())) file_ = File::Damaged;
    return isLoaded;
}

BaseBuffer* BaseDocument::readFile() {
    BaseBuffer* bytes = BaseFile::contentsAtPath(filePath());
    file_ = bytes ? File::Seen : isMissing(filePath()) ? File::Missing : File::OutOfReach;
    // Without a digest, a file that becomes readable later counts as new to catchUp.
    if (!bytes) digest_ = nullptr;
    return bytes;
}

// Tries the forms in turn: enciphered if there is a passString, then scrambled, then the bytes as
// they are. A null result leads to the next form, so the protection setting plays no part in
// reading.
BaseDictionary* BaseDocument::parse(BaseBuffer* bytes) {
    BaseBuffer* plain = passString ? BaseTEA(passString).decipherBuffer(bytes) : nullptr;
    if (!plain) plain = descrambleBuffer(bytes);
    return castToBaseDictionary(JSONParser::parseJSON(plain ? plain : bytes, false));
}

bool BaseDocument::loadContent() {
    BaseAutoreleaseInstance pool;
    BaseBuffer* bytes = readFile();
    BaseDictionary* parsed = bytes ? parse(bytes) : nullptr;
    if (parsed) content->addEntriesFromDictionary(parsed);
    if (bytes) digest_ = BaseMD5::md5HexOfBuffer(bytes);
    return parsed != nullptr;
}

bool BaseDocument::catchUp() {
    BaseAutoreleaseInstance pool;
    const File known = file_;
    BaseBuffer* bytes = readFile();
    // A missing file counts as success, because it holds nothing to merge.
    if (!bytes) return !isOutOfReach();
    file_ = known;  // until all is taken in: where memory is refused, the next call begins again
    BaseString* digest = BaseMD5::md5HexOfBuffer(bytes);
    // The same bytes hold nothing new, and file_ keeps its former value: a file known to be
    // damaged stays Damaged.
    if (objectsAreEqual(digest, digest_)) return true;
    BaseDictionary* stored = parse(bytes);
    const bool isValid = stored && _hasValidHash(stored);
    if (isValid) takeIn(stored);
    file_ = isValid ? File::Seen : File::Damaged;
    digest_ = digest;
    return true;
}

// The document's own values win: with {a: 5} in memory and {a: 1, b: 2} in the file, the result is
// {a: 5, b: 2}.
void BaseDocument::takeIn(BaseDictionary* stored) {
    for (const auto& [key, value] : *stored)
        if (!content->containsKey(key)) content->setObjectForKey(value, key);
}

bool BaseDocument::_hasValidHash(BaseDictionary* dictionary) {
    if (hashMode_ == NoHash) return true;
    BaseAutoreleaseInstance pool;
    BaseString* stored = dictionary->stringForKey(hashKey_);
    // The checksum was computed without its own entry, which must therefore go before the digest
    // is taken. With HashRequired, an absent checksum equals no digest, and the content is
    // rejected.
    dictionary->removeObjectForKey(hashKey_);
    if (hashMode_ == HashIgnored || (hashMode_ == HashIfPresent && !stored)) return true;
    if (objectsAreEqual(stored, BaseMD5::md5HexOfObject(dictionary, checksumForm))) return true;
    logWarning("Checksum mismatch detected for file: %S, discarding its contents", filePath());
    dictionary->removeAllObjects();
    return false;
}

// Saving

bool BaseDocument::save() {
    BaseAutoreleaseInstance pool;
    std::unique_lock turn(mutex_);
    if (!filePath()) return false;
    willSave();
    modified_ = false;  // what changes from here on is for the next save
    bool isSaved = false;
    try {
        isSaved = makeRoom() && saveContent();
    } catch (...) {
        modified_ = true;
        throw;
    }
    if (!isSaved) modified_ = true;
    turn.unlock();
    if (isSaved) didSave();
    return isSaved;
}

/// Makes sure that a save doesn't overwrite data that exists only in the file.
bool BaseDocument::makeRoom() {
    // This can itself set file_ to Damaged, which the next test then handles within the same save.
    if ((file_ == File::Missing || file_ == File::OutOfReach) && !catchUp()) return false;
    if (file_ == File::Damaged) {
        BaseString* path = filePath();
        // When the damaged file can't be moved aside, the save fails and leaves it in place.
        if (BaseFile::fileExistsAtPath(path) && !BaseFile::movePath(path, formatted("%S.damaged", path))) return false;
    }
    file_ = File::Seen;
    return true;
}

bool BaseDocument::saveContent() {
    BaseAutoreleaseInstance pool;
    // The checksum comes from this copy because _hasValidHash computes it from parsed values:
    // hashing -0.0 where a reader gets 0 would make the file look changed.
    BaseDictionary* written = copyAsRead(content);
    if (!written) return false;
    if (hashMode_ != NoHash) {
        written->removeObjectForKey(hashKey_);
        written->setObjectForKey(BaseMD5::md5HexOfObject(written, checksumForm), hashKey_);
    }

    BaseString* text = toString(written, fileForm);
    BaseBuffer* bytes = BaseBuffer::bufferWithBytes(text->utf8(), text->length());
    if (protection == Scrambled) bytes = scrambleBuffer(bytes);
    if (protection == Enciphered) bytes = BaseTEA(passString).encipherBuffer(bytes);
    if (!BaseFile::writeBufferToPath(filePath(), bytes)) return false;
    // Taken after scrambling or enciphering, since catchUp compares it with the raw bytes on disk.
    digest_ = BaseMD5::md5HexOfBuffer(bytes);
    return true;
}

void BaseDocument::addHash(BaseDictionary* dictionary) const {
    if (hashMode_ == NoHash) return;
    BaseAutoreleaseInstance pool;
    dictionary->removeObjectForKey(hashKey_);
    dictionary->setObjectForKey(BaseMD5::md5HexOfObject(copyAsRead(dictionary), checksumForm), hashKey_);
}

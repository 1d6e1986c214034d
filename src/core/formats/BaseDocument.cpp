#include "core/formats/BaseDocument.h"

#include "core/formats/BaseMD5.h"
#include "core/formats/BaseTEA.h"
#include "core/formats/JSONParser.h"
#include "core/formats/scrambling.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

constexpr uint32_t fileForm = describe::JSON | describe::SortKeys;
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

std::unique_lock<std::recursive_mutex> BaseDocument::lock() {
    return locking_ == Locked ? std::unique_lock(mutex_) : std::unique_lock<std::recursive_mutex>();
}

void BaseDocument::setFilePath(BaseString* path) {
    const auto locked = lock();
    modified_ = !objectsAreEqual(filePath(), path);
    if (modified_) hidesFile_ = false;  // that was the other one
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
    const KeyValueSetResult result =
        BaseKeyPathStorageObject::setValueAtPathComponents(value, components, index, create);
    if (result < KeyValueSetResult::Unchanged) modified_ = true;
    return result;
}

// Loading

bool BaseDocument::load() {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    willLoad();
    content->removeAllObjects();
    bool isLoaded = filePath() && loadContent();
    if (isLoaded) {
        modified_ = false;
        didLoad();
        isLoaded = _hasValidHash(content);
    }
    hidesFile_ = !isLoaded && BaseFile::fileExistsAtPath(filePath());
    return isLoaded;
}

bool BaseDocument::loadContent() {
    BaseAutoreleaseInstance pool;
    BaseBuffer* bytes = BaseFile::contentsAtPath(filePath());
    BaseBuffer* plain = passString ? BaseTEA(passString).decipherBuffer(bytes) : nullptr;
    if (!plain) plain = descrambleBuffer(bytes);
    BaseDictionary* parsed = castToBaseDictionary(JSONParser::parseJSON(plain ? plain : bytes, false));
    if (!parsed) return false;
    content->addEntriesFromDictionary(parsed);
    return true;
}

bool BaseDocument::_hasValidHash(BaseDictionary* dictionary) {
    if (hashMode_ == NoHash) return true;
    BaseAutoreleaseInstance pool;
    BaseString* stored = dictionary->stringForKey(hashKey_);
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
    const auto locked = lock();
    BaseString* path = filePath();
    if (!path) return false;
    willSave();
    modified_ = false;  // what changes from here on is for the next save
    if (hidesFile_)
        hidesFile_ = BaseFile::fileExistsAtPath(path) && !BaseFile::movePath(path, formatted("%S.damaged", path));
    if (hidesFile_ || !saveContent()) {
        modified_ = true;
        return false;
    }
    didSave();
    return true;
}

bool BaseDocument::saveContent() {
    BaseAutoreleaseInstance pool;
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
    return BaseFile::writeBufferToPath(filePath(), bytes);
}

void BaseDocument::addHash(BaseDictionary* dictionary) const {
    if (hashMode_ == NoHash) return;
    BaseAutoreleaseInstance pool;
    dictionary->removeObjectForKey(hashKey_);
    dictionary->setObjectForKey(BaseMD5::md5HexOfObject(copyAsRead(dictionary), checksumForm), hashKey_);
}

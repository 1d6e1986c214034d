#include "core/formats/BaseSerializer.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/formats/BasePackageIndex.h"
#include "core/io/BaseFile.h"
#include "core/io/fileNames.h"
#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/text/paths.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"

namespace {

/// What an object begins with in the stream.
enum class Kind : int64_t {
    Bytes = 1,
    File = 2,
    Text = 10,
    Null = 11,
    Integer = 12,
    Real = 13,
    Date = 14,
    Boolean = 15,
    Array = 20,
    Dictionary = 21,
    PackageIndex = 23,
    Unknown = -1,
};

constexpr struct {
    Kind kind;
    const char* className;
} knownKinds[] = {
    {Kind::Text, "BaseString"},
    {Kind::Bytes, "BaseBuffer"},
    {Kind::Array, "BaseArray"},
    {Kind::Integer, "BaseNumber"},
    {Kind::Real, "BaseNumber"},
    {Kind::Boolean, "BaseNumber"},
    {Kind::File, "BaseFile"},
    {Kind::Null, "BaseNull"},
    {Kind::Dictionary, "BaseDictionary"},
    {Kind::Date, "BaseDate"},
    {Kind::PackageIndex, "BasePackageIndex"},
};

constexpr int64_t version = 0;
constexpr int deepestNesting = 512;

Kind kindOf(BaseObject* object) {
    if (BaseNumber* number = castToBaseNumber(object)) {
        if (number->value().isFloating()) return Kind::Real;
        return number->value().type == BaseNumberValue::Bool ? Kind::Boolean : Kind::Integer;
    }
    if (BaseFile* file = castToBaseFile(object)) return file->exists() ? Kind::File : Kind::Unknown;
    const std::string_view name = object->getClass().text;
    const auto* known = std::find_if(std::begin(knownKinds), std::end(knownKinds),
                                     [name](const auto& k) { return name == k.className; });
    return known == std::end(knownKinds) ? Kind::Unknown : known->kind;
}

/// `Unknown`, with a line in the log, for what can't be written.
Kind kindToWrite(BaseObject* object) {
    const Kind kind = kindOf(object);
    if (kind == Kind::Unknown) logError("non serial compliant object in collection");
    return kind;
}

bool isSerializable(BaseObject* object) { return kindToWrite(object) != Kind::Unknown; }

/// Doubles travel as integers with their bytes in reverse order: round numbers then need few bytes.
uint64_t reversedBytes(uint64_t value) {
    uint64_t result = 0;
    for (int i = 0; i < 8; ++i) result = result << 8 | (value >> 8 * i & 0xFF);
    return result;
}

}  // namespace

void BaseSerializerDelegate::handleDeserializationError(BaseString* text) { logError("in deserialization: %S", text); }

BaseString* BaseSerializerDelegate::getPathForIncommingFile(BaseDictionary*) { return ""_S; }

BaseSerializer::BaseSerializer(IOAbstract* stream, BaseSerializerDelegate* delegate)
    : source_(dynamic_cast<BaseObject*>(stream)),
      sourceStream_(stream),
      stream_(stream),
      delegate_(delegate),
      destinationFolder_(BaseFile::temporaryDirectory()) {}

void BaseSerializer::setMode(Mode mode) {
    mode_ = mode;
    indexBase_ = mode == IndexFiles ? sourceStream_->getOffset() : 0;
}

void BaseSerializer::threadMethod() {
    while (isRunning()) {
        BaseAutoreleaseInstance pool;
        BaseObject* object = unserializeObjectFromIO();
        if (!object) return;
        if (delegate_) delegate_->objectReceived(object);
    }
}

void BaseSerializer::countBytes(int64_t bytes) {
    bytesDone_ += static_cast<uint64_t>(bytes);
    if (delegate_) delegate_->serializationProgress(filesDone_, bytesDone_);
}

void BaseSerializer::countFile() {
    ++filesDone_;
    countBytes(0);
}

// Writing

/// Magnitudes below 64 take one byte with the sign. Of larger ones it holds three bits and the number of bytes that
/// follow, lowest first.
void BaseSerializer::writeInteger(int64_t value) {
    const unsigned sign = value < 0 ? 0x80 : 0;
    const uint64_t magnitude = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    uint8_t bytes[9];
    std::size_t size = 1;
    if (magnitude < 64) {
        bytes[0] = static_cast<uint8_t>(sign | magnitude);
    } else {
        for (uint64_t rest = magnitude >> 3; rest > 0; rest >>= 8) bytes[size++] = static_cast<uint8_t>(rest);
        bytes[0] = static_cast<uint8_t>(sign | 0x40 | (size - 2) << 3 | (magnitude & 7));
    }
    stream_.writeIO(bytes, size);
}

void BaseSerializer::writeReal(double value) {
    writeInteger(static_cast<int64_t>(reversedBytes(std::bit_cast<uint64_t>(value))));
}

void BaseSerializer::writeBytes(std::string_view bytes) {
    writeInteger(static_cast<int64_t>(bytes.size()));
    stream_.writeIO(bytes.data(), bytes.size());
}

void BaseSerializer::_appendSerializableObject(BaseObject* object) {
    const Kind kind = object ? kindToWrite(object) : Kind::Unknown;
    if (kind == Kind::Unknown) return;
    writeInteger(static_cast<int64_t>(kind));
    writeInteger(version);
    switch (kind) {
        case Kind::Text:
            return writeBytes(castToBaseString(object)->view());
        case Kind::Bytes:
            return writeBytes(castToBaseBuffer(object)->view());
        case Kind::Integer:
        case Kind::Boolean:
            return writeInteger(castToBaseNumber(object)->longLongValue());
        case Kind::Real:
            return writeReal(castToBaseNumber(object)->doubleValue());
        case Kind::Date:
            return writeReal(cast<BaseDate>(object)->seconds());
        case Kind::Array:
            return serializeArray(castToBaseArray(object));
        case Kind::Dictionary:
            return serializeDictionary(castToBaseDictionary(object));
        case Kind::File:
            return serializeFile(castToBaseFile(object));
        case Kind::PackageIndex:
            return cast<BasePackageIndex>(object)->writeToStream(&stream_, false);
        case Kind::Null:
        case Kind::Unknown:
            return;
    }
}

void BaseSerializer::serializeArray(BaseArray* array) {
    std::vector<BaseObject*> items;
    for (BaseObject* item : *array)
        items.push_back(isSerializable(item) ? retainAutorelease(item) : BaseNull::sharedInstance());
    writeInteger(static_cast<int64_t>(items.size()));
    for (BaseObject* item : items) _appendSerializableObject(item);
}

void BaseSerializer::serializeDictionary(BaseDictionary* dictionary) {
    std::vector<DictionaryEntry> entries;
    for (const auto& [key, value] : *dictionary)
        if (isSerializable(key) && isSerializable(value))
            entries.push_back({retainAutorelease(key), retainAutorelease(value)});
    writeInteger(static_cast<int64_t>(entries.size()));
    for (const auto& [key, value] : entries) {
        _appendSerializableObject(key);
        _appendSerializableObject(value);
        logVerbose("Serialized %S = %@", key, value);
    }
}

/// Exactly as many bytes as the attributes announce, whatever happens to the file meanwhile.
void BaseSerializer::serializeFile(BaseFile* file) {
    BaseDictionary* attributes = file->attributes();
    const int64_t start = attributes->longLongForKey("fa_to"_S);
    int64_t left = attributes->longLongForKey("fa_size"_S) - start;
    if (left < 0 || !file->openExisting(true)) {
        _appendSerializableObject(make<BaseDictionary>());
        logError("Couldn't read file at path %S, ignored", file->getPath());
        return countFile();
    }
    _appendSerializableObject(attributes);
    countBytes(start);
    constexpr int64_t chunkSize = 8192;
    const uint8_t* chunk = nullptr;
    bool isReadable = file->setOffset(start);
    while (left > 0 && isReadable) {
        const std::size_t size = file->getNextBytes(chunk, static_cast<std::size_t>(std::min(left, chunkSize)));
        isReadable = size > 0;
        stream_.writeIO(chunk, size);
        left -= static_cast<int64_t>(size);
        countBytes(static_cast<int64_t>(size));
    }
    file->commitAtomicWrite();
    if (!isReadable) throwException<IOException>(Dict("path"_S, file->getPath()));
    logInfo("done serializing file %S", file->getPath());
    countFile();
}

// Reading

BaseObject* BaseSerializer::unserializeObjectFromIO() {
    BaseAutoreleaseInstance pool;
    depth_ = 0;
    try {
        return pool.keep(readObject());
    } catch (const IOException&) {
        logInfo("Premature end of data stream");
        return nullptr;
    }
}

int64_t BaseSerializer::readInteger() {
    const uint8_t header = stream_.readNextByte();
    uint64_t magnitude = header & 0x3F;
    if (header & 0x40) {
        const unsigned count = (header >> 3 & 7) + 1;
        magnitude = header & 7;
        for (unsigned i = 0; i < count; ++i) magnitude |= static_cast<uint64_t>(stream_.readNextByte()) << (8 * i + 3);
    }
    return static_cast<int64_t>(header & 0x80 ? 0 - magnitude : magnitude);
}

/// A length or a number of items. Nothing is allocated for it before the items arrive.
int64_t BaseSerializer::readCount() {
    const int64_t count = readInteger();
    if (count < 0) throwException<IOException>("A count in the stream is negative"_S);
    return count;
}

double BaseSerializer::readReal() { return std::bit_cast<double>(reversedBytes(static_cast<uint64_t>(readInteger()))); }

BaseBuffer* BaseSerializer::readBytes() {
    constexpr int64_t chunkSize = 8192;
    auto* buffer = make<BaseMutableBuffer>();
    uint8_t chunk[chunkSize];
    for (int64_t left = readCount(); left > 0; left -= chunkSize) {
        const auto size = static_cast<std::size_t>(std::min(left, chunkSize));
        stream_.readFully(chunk, size);
        buffer->appendBytes(chunk, size);
    }
    return buffer;
}

BaseObject* BaseSerializer::readObject() {
    if (depth_++ > deepestNesting) throwException<IOException>("The stream is nested too deeply"_S);
    BaseObject* object = readKindAndContent();
    --depth_;
    return object;
}

BaseObject* BaseSerializer::readKindAndContent() {
    const auto kind = static_cast<Kind>(readInteger());
    const auto versionRead = static_cast<uint8_t>(readInteger());
    const auto* known =
        std::find_if(std::begin(knownKinds), std::end(knownKinds), [kind](const auto& k) { return k.kind == kind; });
    if (known == std::end(knownKinds)) {
        logError("unknown object kind in data : %i", static_cast<int64_t>(kind));
        return nullptr;
    }
    if (versionRead > version) {
        logError("Version %u for object of type %s not yet supported", versionRead, known->className);
        return nullptr;
    }
    switch (known->kind) {
        case Kind::Text:
            return str(readBytes()->view());
        case Kind::Bytes:
            return readBytes();
        case Kind::Integer:
            return BaseNumber::numberWithInteger(readInteger());
        case Kind::Boolean:
            return BaseNumber::numberWithBool(readInteger() != 0);
        case Kind::Real:
            return BaseNumber::numberWithDouble(readReal());
        case Kind::Date:
            return make<BaseDate>(readReal());
        case Kind::Array:
            return unserializeArray();
        case Kind::Dictionary:
            return unserializeDictionary();
        case Kind::File:
            return unserializeFile();
        case Kind::PackageIndex:
            return BasePackageIndex::indexInFile(castToBaseFile(source_));
        case Kind::Null:
        case Kind::Unknown:
            break;
    }
    return BaseNull::sharedInstance();
}

BaseArray* BaseSerializer::unserializeArray() {
    auto* array = make<BaseArray>();
    for (int64_t left = readCount(); left > 0; --left) {
        BaseAutoreleaseInstance pool;
        if (array->addObject(readObject())) continue;
        logError("unexpected subObject");
        return nullptr;
    }
    return array;
}

BaseDictionary* BaseSerializer::unserializeDictionary() {
    auto* dictionary = make<BaseDictionary>();
    for (int64_t left = readCount(); left > 0; --left) {
        BaseAutoreleaseInstance pool;
        auto* key = cast<BaseImmutableObject>(readObject());
        BaseObject* value = key ? readObject() : nullptr;
        if (!value) {
            logError("unexpected subObject");
            return nullptr;
        }
        dictionary->setObjectForKey(value, key);
    }
    return dictionary;
}

// Files in the stream

BaseObject* BaseSerializer::unserializeFile() {
    BaseDictionary* attributes = castToBaseDictionary(readObject());
    if (!attributes) return nullptr;
    const int64_t size = attributes->longLongForKey("fa_size"_S, -1);
    if (size >= 0) return mode_ == IndexFiles ? indexFile(attributes, size) : extractFile(attributes, size);
    logWarning("Invalid file in the stream, ignored");
    countFile();
    return make<BaseFile>(""_S);
}

BaseObject* BaseSerializer::indexFile(BaseDictionary* attributes, int64_t size) {
    if (BaseFile* source = castToBaseFile(source_)) {
        const int64_t start = stream_.getOffset();
        // A position behind the end would be accepted.
        if (size > source->getLength() - start) throwException<IOException>("The stream ends within a file"_S);
        stream_.setOffset(start + size);
        attributes->setObjectForKey(start - indexBase_, "fo_pk"_S);
    } else {
        uint8_t passed[8192];
        for (int64_t left = size; left > 0; left -= sizeof passed)
            stream_.readFully(passed, static_cast<std::size_t>(std::min<int64_t>(left, sizeof passed)));
    }
    countBytes(size);
    return delegate_ ? delegate_->getPathForIncommingFile(attributes) : ""_S;
}

/// Where a file goes: below the delegate's folder, in the sub-folder that the file came from.
BaseString* BaseSerializer::folderFor(BaseDictionary* attributes) {
    BaseString* folder = delegate_ ? delegate_->getPathForIncommingFile(attributes) : nullptr;
    BaseString* context = attributes->stringForKey("fa_ctx"_S);
    if (BaseString::getLength(folder) == 0 || !context) return destinationFolder_;
    if (fileNames::leavesItsFolder(context->view()))
        throwException<IOException>(formatted("The folder %q leads elsewhere", context));
    folder = formatted("%S%P", folder, context);
    if (!BaseFile::createDirectoryAtPath(folder, true)) logError("unable to create dir hierarchy for file");
    return folder;
}

BaseObject* BaseSerializer::extractFile(BaseDictionary* attributes, int64_t size) {
    const int64_t start = attributes->longLongForKey("fa_to"_S);
    BaseString* folder = folderFor(attributes);
    BaseString* name = attributes->stringForKey("fa_name"_S, ""_S);
    if (name->isEmpty() || fileNames::leavesItsFolder(name->view()))
        throwException<IOException>(formatted("The file name %q leads elsewhere", name));

    auto* file = make<BaseFile>(formatted("%S%P", folder, name));
    // What a longer file left behind can't be continued: its end would stay.
    const bool isOpen = file->beginAtomicWrite(attributes->boolForKey("fa_res"_S)) &&
                        (file->getLength() <= size || file->beginAtomicWrite(false));
    if (!isOpen || start < 0 || start > std::min(size, file->getLength()) || !file->setOffset(start))
        throwException<IOException>(Dict("path"_S, file->getPath()));
    countBytes(start);
    uint8_t chunk[1024];
    for (int64_t left = size - start; left > 0;) {
        const auto count = static_cast<std::size_t>(std::min<int64_t>(left, sizeof chunk));
        stream_.readFully(chunk, count);
        if (!file->writeIO(chunk, count)) throwException<IOException>(Dict("path"_S, file->getPath()));
        left -= static_cast<int64_t>(count);
        countBytes(static_cast<int64_t>(count));
    }
    if (!file->commitAtomicWrite()) throwException<IOException>(Dict("path"_S, file->getPath()));
    file->setFileDatesFromAttributes(attributes);
    countFile();
    return file;
}

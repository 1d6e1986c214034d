#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/io/IOFilter.h"
#include "core/threads/BaseThread.h"

class BaseBuffer;
class BaseFile;

/// Follows the work of a serializer.
class BaseSerializerDelegate {
public:
    virtual ~BaseSerializerDelegate() = default;
    /// For each object that the serializer's own thread reads.
    virtual void objectReceived(BaseObject*) {}
    virtual void handleDeserializationError(BaseString* text);
    /// Called before a file is read. While files are extracted, returns the folder for it, or an empty text for the
    /// default one; while they are indexed, returns what stands for the file in its array.
    virtual BaseString* getPathForIncommingFile(BaseDictionary* attributes);
    /// Totals so far.
    virtual void serializationProgress(uint64_t files, uint64_t bytes) = 0;
};

/// Writes objects into a compact stream of tagged values, and reads them back: texts, bytes, numbers, dates, the null
/// object, arrays and dictionaries of these, and whole files.
///
/// Each object is a kind, a version and a content whose length only the kind tells, so nothing after a damaged object
/// can be read. A stream belongs to one thread at a time: the caller's, or after `startThread` the serializer's, which
/// reads all.
class BaseSerializer final : public Object<"BaseSerializer">, public BaseThread {
public:
    enum Mode {
        ExtractFiles,
        /// Passes over the bytes of files. Their attributes get "fo_pk": where the bytes begin, counted from where the
        /// stream was when the mode was set.
        IndexFiles,
    };

    /// The delegate, which may be null, must outlive the serializer.
    explicit BaseSerializer(IOAbstract* stream, BaseSerializerDelegate* delegate = nullptr);

    void setMode(Mode mode);
    /// Where files go for which the delegate names no folder; at first the folder for temporary files.
    void setDestinationFolder(BaseString* folder) { destinationFolder_ = folder; }

    /// What can't be written becomes the null object in arrays and is left out of dictionaries. Throws an `IOException`
    /// when the stream, or a file that goes into it, fails.
    void _appendSerializableObject(BaseObject* object);
    /// Null at the end of the stream and where it is damaged.
    BaseObject* unserializeObjectFromIO();

private:
    void threadMethod() override;

    void writeInteger(int64_t value);
    void writeReal(double value);
    void writeBytes(std::string_view bytes);
    void serializeArray(BaseArray* array);
    void serializeDictionary(BaseDictionary* dictionary);
    void serializeFile(BaseFile* file);

    // These throw an `IOException` where the stream ends, and return null where they can't go on.
    int64_t readInteger();
    int64_t readCount();
    double readReal();
    BaseBuffer* readBytes();
    BaseObject* readObject();
    BaseObject* readKindAndContent();
    BaseArray* unserializeArray();
    BaseDictionary* unserializeDictionary();
    BaseObject* unserializeFile();
    BaseObject* indexFile(BaseDictionary* attributes, int64_t size);
    BaseObject* extractFile(BaseDictionary* attributes, int64_t size);
    BaseString* folderFor(BaseDictionary* attributes);

    void countBytes(int64_t bytes);
    void countFile();

    const Retained<BaseObject> source_;
    IOAbstract* const sourceStream_;
    IOExceptionFilter stream_;
    BaseSerializerDelegate* const delegate_;
    Retained<BaseString> destinationFolder_;
    Mode mode_ = ExtractFiles;
    int64_t indexBase_ = 0;
    int depth_ = 0;
    uint64_t filesDone_ = 0, bytesDone_ = 0;
};

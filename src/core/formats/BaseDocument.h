#pragma once

#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/values/LockedObjectSlot.h"

/// Named values that a JSON file keeps: the base of routes, settings and the like.
///
/// Its owner decides when it loads and saves. A save replaces the file in one step: whatever happens meanwhile, the old
/// content or all of the new is on disk. Any thread may read and change values.
class BaseDocument : public Object<"BaseDocument", BaseKeyPathStorageObject> {
public:
    /// The checksum in the file tells whether somebody else changed it.
    enum HashMode : uint8_t {
        NoHash = 0,
        HashRequired = 1,
        HashIfPresent = 2,  ///< also takes files without one
        HashIgnored = 3,    ///< writes one, but takes every file
    };
    /// How the file is written. Loading reads every form.
    enum Protection : uint8_t { Plain = 0, Scrambled = 1, Enciphered = 2 };
    /// With `Unlocked`, only single reads and changes of values are thread-safe; they don't wait while another thread
    /// loads or saves.
    enum Locking : bool { Locked, Unlocked };

    explicit BaseDocument(HashMode hashMode = NoHash, Locking locking = Locked, BaseString* hashKey = "hash"_S);

    void setFilePath(BaseString* path);
    BaseString* filePath() { return filePath_.get(); }

    /// Replaces the content by that of the file. False, with an empty document, when the file is missing, out of reach,
    /// damaged or has another checksum. The next save keeps a damaged file under the added extension "damaged". It
    /// merges a file that the document has not read yet with `takeIn` before it replaces it.
    bool load();
    /// False when the content is not safely on disk; the document stays modified.
    bool save();
    /// Whether there is a file, or may be one, that could not be read yet.
    bool isOutOfReach() const { return file_ == File::OutOfReach; }
    bool isModified() const { return modified_; }

    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override;
    BaseObject* valueForKey(BaseString* key) override;
    KeyValueSetResult setValueAtPathComponents(BaseObject* value, BaseTypedArray<BaseString>* components,
                                               uint32_t index, bool create) override;

protected:
    // Called while the document is locked, but for the last one: that is called when a save has let go of it.
    virtual void willLoad() {}
    virtual void didLoad() {}
    virtual void willSave() {}
    virtual void didSave() {}

    /// Fills the content from the file, or writes it. For other formats than JSON.
    virtual bool loadContent();
    virtual bool saveContent();
    /// Merges the content of a file that the document has not read into the document. By default, adds the values whose
    /// keys it lacks.
    virtual void takeIn(BaseDictionary* stored);
    /// Reads the file again and merges it with `takeIn`, unless it is as this document last read or wrote it. False
    /// while it can't be read.
    bool catchUp();
    /// The next save makes a file that has nothing of an earlier one but what the document knows.
    bool beginsAnew() const { return file_ == File::Missing || file_ == File::Damaged; }
    /// For other formats than JSON: puts the checksum into a dictionary that will be written.
    void addHash(BaseDictionary* dictionary) const;
    /// Takes the checksum out of a dictionary that was read. When it is wrong, empties the dictionary.
    bool _hasValidHash(BaseDictionary* dictionary);

    std::unique_lock<std::recursive_mutex> lock();
    void setModified(bool isModified) { modified_ = isModified; }

    const Retained<BaseDictionary> content = makeRetained<BaseDictionary>();
    Retained<BaseArray> allowedKeys;  ///< when set, no other can be read or stored
    Protection protection = Plain;
    Retained<BaseString> passString;  ///< for enciphered files

private:
    /// What the document knows of its file.
    enum class File : uint8_t {
        Seen,  ///< the content comes from there, or nobody has asked yet
        Missing,
        OutOfReach,
        Damaged
    };

    BaseBuffer* readFile();
    BaseDictionary* parse(BaseBuffer* bytes);
    bool makeRoom();
    bool isAllowed(BaseString* key) const { return key && (!allowedKeys || allowedKeys->containsObject(key)); }

    const HashMode hashMode_;
    const Locking locking_;
    const Retained<BaseString> hashKey_;
    std::recursive_mutex mutex_;
    LockedObjectSlot<BaseString> filePath_;
    std::atomic<bool> modified_ = false;
    File file_ = File::Seen;
    Retained<BaseString> digest_;  ///< of the file's bytes as they were last read or written
};

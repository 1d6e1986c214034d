#pragma once

#include <atomic>

#include "core/objects/Retained.h"
#include "core/threads/BaseThread.h"

class BaseBuffer;
class BaseReadOnlyPackage;
class SQLWrapper;

/// Keeps the pictures that map packages lack for views from far away. Its thread composes them once for each edition of
/// a package, from the package's coarsest level up to the whole world, and then posts `notification::mapStyleChanged`.
///
/// A package is in the database whole or not at all. Any thread may call; without a database nothing is ever there.
class HPKLowLodDatabase final : public Object<"HPKLowLodDatabase">, public BaseThread {
public:
    static HPKLowLodDatabase* sharedInstance();

    /// With "hpk_low_lods.db" in the cache folder.
    HPKLowLodDatabase();
    explicit HPKLowLodDatabase(BaseString* path);
    ~HPKLowLodDatabase() override;

    /// Does nothing if this edition is stored already. It replaces any other edition of the same package.
    void enqueue(BaseReadOnlyPackage* package);
    /// A PNG file, or null. Tiles are named as in the packages.
    BaseBuffer* tileContent(BaseString* packageId, BaseString* tileName);
    /// How often stored pictures were replaced by others of the same name.
    uint32_t replacementCount() const { return replacementCount_; }

private:
    void threadMethod() override { serveCalls(); }
    void compose(BaseReadOnlyPackage* package);
    /// False when there is nothing to compose, or when a picture could not be stored.
    bool storeAllLevels(BaseReadOnlyPackage* package, BaseString* packageId);
    bool storeEntry(BaseString* packageId, BaseString* name, BaseBuffer* content);

    const Retained<SQLWrapper> database_;
    std::atomic<uint32_t> replacementCount_ = 0;
};

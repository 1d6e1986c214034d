#pragma once

#include "vectordata/tileclient/VDDatabaseServerSource.h"

/// Two tile-server sources of one map as a single source: the primary one fetches the tiles in view and keeps all
/// tiles, the secondary one fetches large areas as macro tiles and hands their contents over.
///
/// The pair keeps both alive; they know it weakly. Any thread may read through it.
class VDDatabaseServerSourcePair final : public Object<"VDDatabaseServerSourcePair", VDDatabaseSourceAbstract> {
public:
    VDDatabaseServerSourcePair(VDDatabaseServerSource* primary, VDDatabaseServerSource* secondary);

    VDDatabaseServerSource* primary() const { return primary_; }
    VDDatabaseServerSource* secondary() const { return secondary_; }

    /// Both are opened, also when one of them fails.
    bool open() override;
    bool beginUse() override;
    void endUse() override;
    BaseBuffer* getTileData(TileAbstract* tile) override { return primary_->getTileData(tile); }
    BaseString* getTileChecksum(TileAbstract* tile) override { return primary_->getTileChecksum(tile); }
    bool tryReading(const std::function<void()>& work) override { return primary_->tryReading(work); }
    void tileIsDamaged(TileAbstract* tile) override { primary_->tileIsDamaged(tile); }
    BaseDictionary* getMetadata() override { return primary_->getMetadata(); }
    BaseString* getPath() override;
    bool isTileServerSource() override { return true; }
    bool mayArrive(TileAbstract* tile) override { return primary_->mayArrive(tile); }
    void addListener(BaseObject* listener) override { primary_->addListener(listener); }
    SQLWrapper* getDatabase() override { return nullptr; }

private:
    const Retained<VDDatabaseServerSource> primary_, secondary_;
};

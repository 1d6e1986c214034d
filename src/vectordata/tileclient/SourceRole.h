#pragma once

#include "vectordata/tileclient/MacroTileHandOver.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"

/// What a source does for the other one of its pair, whenever its own tiles or metadata change. This base is for a
/// source without a partner, which has nothing to do.
///
/// Belongs to the source's thread.
class VDDatabaseServerSource::SourceRole {
public:
    explicit SourceRole(VDDatabaseServerSource& source) : source_(source) {}
    virtual ~SourceRole() = default;

    /// Once the cache is open, before the thread starts.
    virtual void join() {}
    /// They were asked for at that time. Call before the areas are looked at by them.
    virtual void metadataArrived(double /*requestTime*/, bool /*isNewEdition*/) {}
    /// Whether the partner could take tiles of the present edition.
    virtual bool isInStep() { return true; }

    /// Before a tile is stored, which may change what is. False when it must not be.
    virtual bool prepareToStore(uint32_t /*id*/, BaseString*& /*md5*/, BaseObject*& /*data*/) { return true; }
    /// Deletes tiles that no area needs, but for those that the partner counts on.
    virtual bool deleteTiles(const CompactNumberSet& tiles);
    /// What deleting tiles would free, in bytes.
    virtual int64_t sizeOf(const CompactNumberSet& tiles) { return source_.cache_->sizeOf(tiles); }
    /// What the present edition lacks goes once all that the areas need of that edition is there.
    virtual void dropFormerEdition() {}

    /// Whether the tiles can be told by their checksums from damaged ones.
    virtual bool hasChecksums() const { return true; }
    /// A tile without a checksum is of no use. True when it is to be fetched again.
    virtual bool distrust(uint32_t /*id*/) { return false; }
    /// Has them fetched again.
    virtual void tilesWereLost(const TileTest& /*isLost*/) { source_.refreshAreas(); }

protected:
    VDDatabaseServerSource& source_;
};

/// Of either source of a pair: each must have the edition that the other has.
class VDDatabaseServerSource::PairedRole : public SourceRole {
public:
    PairedRole(VDDatabaseServerSource& source, VDDatabaseServerSourcePair* pair);

    void metadataArrived(double requestTime, bool isNewEdition) override;
    double editionTime() const { return editionTime_; }

protected:
    static PairedRole& roleOf(VDDatabaseServerSource* partner) { return static_cast<PairedRole&>(*partner->role_); }
    /// Null once the pair is gone.
    virtual VDDatabaseServerSource* partner() const = 0;
    /// The partner may be in step now.
    virtual void partnerHasMetadata() {}
    bool hasSameEdition() const;

    /// The messages between the two.
    const Retained<BaseString> processMacroTileName_, deleteMacroTileName_;

private:
    bool isBehind(const PairedRole& other) const { return metadataTime_ < other.editionTime_; }
    void hearOfPartnersMetadata();

    /// When the server was asked for the present metadata, and when they first told of their edition. What was stored
    /// before counts as told at the start, but is still to be asked for.
    std::atomic<double> metadataTime_ = -1, editionTime_ = 0;
};

/// Keeps what the partner's macro tiles hold, beside the tiles that it has fetched itself.
class VDDatabaseServerSource::DisplayRole final : public PairedRole {
public:
    using PairedRole::PairedRole;

    void join() override;
    void metadataArrived(double requestTime, bool isNewEdition) override;
    bool prepareToStore(uint32_t id, BaseString*& md5, BaseObject*& data) override;
    bool deleteTiles(const CompactNumberSet& tiles) override;
    int64_t sizeOf(const CompactNumberSet& tiles) override;
    bool distrust(uint32_t id) override;
    void tilesWereLost(const TileTest& isLost) override;

    bool cameWithMacroTile(uint32_t id) const;

private:
    VDDatabaseServerSource* partner() const override;
    void partnerHasMetadata() override;
    bool doubtFormerMacroTiles();
    void processMacroTile(NotificationMessage& message);
    void deleteMacroTile(NotificationMessage& message);

    double editionOfMacroTiles_ = 0;  ///< when the partner got the edition that they are of
};

/// Fetches macro tiles, hands over what they hold, and keeps a record of each.
class VDDatabaseServerSource::MacroRole final : public PairedRole {
public:
    MacroRole(VDDatabaseServerSource& source, VDDatabaseServerSourcePair* pair);

    void join() override;
    void metadataArrived(double requestTime, bool isNewEdition) override;
    bool isInStep() override { return hasSameEdition(); }
    bool prepareToStore(uint32_t id, BaseString*& md5, BaseObject*& data) override;
    bool deleteTiles(const CompactNumberSet& tiles) override;
    int64_t sizeOf(const CompactNumberSet& tiles) override;
    void dropFormerEdition() override;
    bool hasChecksums() const override { return false; }
    void tilesWereLost(const TileTest& isLost) override;

    /// The partner's file may have been lost, replaced by an older one, or left with holes by an earlier version.
    void compareWithPartner();
    /// The macro tiles with such contents no longer count. False when some still do.
    bool distrustMacroTilesWith(const TileTest& isLost);

private:
    VDDatabaseServerSource* partner() const override;
    void partnerHasMetadata() override { source_.refreshAreas(); }
    bool ask(BaseString* request, BaseBuffer* macroTile);
    void requestTilesList();

    MacroTileHandOver handOver_;
};

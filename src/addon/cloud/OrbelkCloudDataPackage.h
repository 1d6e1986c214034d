#pragma once

#include "addon/cloud/OrbelkCloudDataItem.h"

/// What every device of a cloud group should hold, as the back end describes it. Never changes.
class OrbelkCloudDataPackage final : public Object<"OrbelkCloudDataPackage"> {
public:
    using Items = BaseTypedArray<OrbelkCloudDataItem>;

    /// The description is null when none could be fetched.
    OrbelkCloudDataPackage(BaseDictionary* description, BaseString* group, bool production, BaseString* account);

    bool hasData() const { return description_ != nullptr; }
    BaseDictionary* getDescription() const { return description_; }
    BaseString* getGroup() const { return group_; }
    bool isProduction() const { return production_; }    ///< else it is the group's package for tests
    BaseString* getAccount() const { return account_; }  ///< whose session it was fetched in
    BaseString* getId() const { return orEmpty(getDescription())->stringForKey("id"_S); }
    BaseString* getMessage() const { return orEmpty(getDescription())->stringForKey("message"_S); }
    int64_t getTimestamp() const { return orEmpty(getDescription())->longLongForKey("timestamp"_S); }

    /// In the order of the description. Of waypoints, airspaces and obstacles there is one item at most, and of several
    /// uploads under one name the newest.
    Items* itemsOfKind(CloudItemKind kind) const { return items_[static_cast<std::size_t>(kind)]; }

private:
    Items* readItems(CloudItemKind kind) const;

    const Retained<BaseDictionary> description_;
    const Retained<BaseString> group_;
    const bool production_;
    const Retained<BaseString> account_;
    Retained<Items> items_[static_cast<std::size_t>(CloudItemKind::Aircrafts) + 1];
};

#pragma once

#include <atomic>

#include "core/containers/BaseDictionary.h"
#include "core/io/CloudFoldersManager.h"
#include "core/threads/BaseLockableCollection.h"

class OrbelkCloudDataPackage;
class OrbelkCloudDataPackageUpdater;

enum class CloudSessionState : int32_t { NotTried, NoCredentials, Refused, Unreachable, Requested, Open };

/// The user's session with the cloud service: knows the user's groups, fetches their packages, and tells the service
/// whether this device holds them.
///
/// Any thread may call, but none that draws: requests take up to a minute each, and other callers wait meanwhile. Only
/// the questions for the state and the two switches are answered at once.
class OrbelkCloudController final : public Object<"OrbelkCloudController">, private BaseLockableCollection {
public:
    static OrbelkCloudController* sharedInstance();
    explicit OrbelkCloudController(CloudFoldersManager* folders = CloudFoldersManager::sharedManager());

    /// Opens the session unless it is open: with the token of the web services, else with the name and password that
    /// the host keeps in the settings. Without an answer, the groups of the user's last session stay in use.
    bool getCloudSession();
    /// Forgets the session and its groups, so that the next user gets one of their own. The files stay in use.
    void closeSession();
    CloudSessionState getState() const { return state_; }
    bool isSessionOpen() const { return state_ == CloudSessionState::Open; }
    bool isCloudEnabled() const { return cloudEnabled_; }
    bool isCloudProfilesEnabled() const { return cloudEnabled_ && cloudProfiles_; }

    /// Switched on, the groups get their folders and are compared with their packages.
    void setCloudEnabled(bool enabled, bool save);
    /// A choice that is saved counts whenever the user has that group.
    void setCurrentCloudGroup(BaseString* group, bool save);

    /// The updaters that `updaterForGroup` gives, by group.
    BaseTypedDictionary<OrbelkCloudDataPackageUpdater>* updateAllGroups(bool includeTest, bool requireLocalItems,
                                                                        bool report);
    /// Null when the package can't be fetched, and when the group has no files here and none are to come or
    /// `requireLocalItems`. A device that differs from the production package says so; with `report`, also one that
    /// doesn't.
    OrbelkCloudDataPackageUpdater* updaterForGroup(BaseString* group, bool production, bool requireLocalItems,
                                                   bool report);
    /// Never null, but without data when none came.
    OrbelkCloudDataPackage* getGroupDataPackage(BaseString* group, bool production);

    // True when the service has taken note.
    /// That this device holds the package; false also when another user has logged in since it was fetched.
    bool setMemberDataPackage(OrbelkCloudDataPackage* package);
    /// Without a group, for all of them.
    bool setDeviceOutOfSync(BaseString* group, bool enabled);

    /// Null unless a JSON object comes back.
    BaseDictionary* postCloudJSON(BaseString* method, BaseDictionary* params);

    const Retained<CloudFoldersManager> folders;

private:
    /// Null without credentials.
    BaseDictionary* sessionRequest();
    BaseArray* userNames();
    void forgetUserBefore();
    void recallUser();
    void beginSession(BaseDictionary* reply);
    void clearSession();
    void parseGroups(BaseArray* groups);
    void saveGroups();
    void prepareGroups(bool save);

    /// False once its user has logged out, though another may be logged in.
    bool isOfUser(OrbelkCloudDataPackage* package);
    /// What every request in the session carries; "group_id" only for a group that is known.
    BaseDictionary* requestForGroup(BaseString* group, bool production);
    /// The reply if its result is "ok", else null. A refusal closes the session: it is the only sign that one expired.
    BaseDictionary* call(BaseString* method, BaseDictionary* params);

    std::atomic<CloudSessionState> state_ = CloudSessionState::NotTried;
    std::atomic<bool> cloudEnabled_, cloudProfiles_ = false;

    // Under the lock
    Retained<BaseString> loginName_, password_, userId_, sessionId_;
    /// The ids of groups by their names. The settings share them: they are replaced, never changed.
    Retained<BaseDictionary> productionGroups_, testGroups_;
};

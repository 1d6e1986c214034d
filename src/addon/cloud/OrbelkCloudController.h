#pragma once

#include <atomic>
#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/io/CloudFoldersManager.h"
#include "core/threads/BaseLockableCollection.h"
#include "core/values/LockedObjectSlot.h"

class OrbelkCloudDataPackage;
class OrbelkCloudDataPackageUpdater;

enum class CloudSessionState : int32_t { NotTried, NoCredentials, Refused, Unreachable, Requested, Open };

/// The user's session with the cloud service: knows the user's groups, fetches their packages, and tells the service
/// whether this device holds them.
///
/// Any thread may call, but none that draws: requests take up to a minute each. A request of one user never waits for
/// those of another.
class OrbelkCloudController final : public Object<"OrbelkCloudController">, private BaseLockableCollection {
public:
    static OrbelkCloudController* sharedInstance();
    explicit OrbelkCloudController(CloudFoldersManager* folders = CloudFoldersManager::sharedManager());

    /// Opens the session unless it is open: with the credentials of the web services, or if nobody uses these, with the
    /// name and password that the host keeps in the settings. Without an answer, the groups of the user's last session
    /// stay in use.
    bool getCloudSession();
    /// Forgets the session and its groups, so that the next user gets one of their own. The files stay in use.
    void closeSession();
    /// The web services call it after each login: closes any open session, and opens one for this user.
    void renewSession();

    // The groups of the last session, while no session is open

    /// Called at every login: hides these groups if they are another user's.
    void hideForeignGroups();
    /// Called when a login gets no answer: puts these groups to use again, unless they are another user's.
    void recallGroups();

    CloudSessionState getState() { return session()->state; }
    bool isSessionOpen() { return getState() == CloudSessionState::Open; }
    bool isCloudEnabled() const { return cloudEnabled_; }
    bool isCloudProfilesEnabled() { return cloudEnabled_ && session()->hasProfiles; }

    /// Switched on, the groups get their folders and are compared with their packages.
    void setCloudEnabled(bool enabled, bool save);
    /// A choice that is saved applies again whenever the user has that group.
    void setCurrentCloudGroup(BaseString* group, bool save);

    /// The updaters that `updaterForGroup` gives, by group.
    BaseTypedDictionary<OrbelkCloudDataPackageUpdater>* updateAllGroups(bool includeTest, bool requireLocalItems,
                                                                        bool report);
    /// Null when the package can't be fetched, and when the group has no files here and none are to come or
    /// `requireLocalItems`. Tells the service if the device differs from the production package; with `report`, also if
    /// it doesn't.
    OrbelkCloudDataPackageUpdater* updaterForGroup(BaseString* group, bool production, bool requireLocalItems,
                                                   bool report);
    /// Never null, but without data when none came.
    OrbelkCloudDataPackage* getGroupDataPackage(BaseString* group, bool production);

    // True when the service has taken note.
    /// Reports that this device holds the package. False also when another user has logged in since it was fetched.
    bool setMemberDataPackage(OrbelkCloudDataPackage* package);
    /// Without a group, this holds for all groups.
    bool setDeviceOutOfSync(BaseString* group, bool enabled);

    /// Null unless a JSON object comes back.
    BaseDictionary* postCloudJSON(BaseString* method, BaseDictionary* params);

    const Retained<CloudFoldersManager> folders;

private:
    /// The session of one user. The next user gets a new object, so that a late answer can't change another user's
    /// session.
    struct Session final : Object<"OrbelkCloudController::Session"> {
        std::recursive_mutex opening;  ///< held by the thread that opens it
        std::atomic<CloudSessionState> state = CloudSessionState::NotTried;
        std::atomic<bool> hasProfiles = false;
        LockedObjectSlot<BaseString> id, userId, loginName, password;
        /// The ids of groups by their names. The settings share them: they are replaced, never changed.
        LockedObjectSlot<BaseDictionary> productionGroups{sharedEmptyDictionary()}, testGroups{sharedEmptyDictionary()};

        void useStoredGroups();
        void takeGroups(BaseArray* groups);
        void forgetUser();
        /// What every request in the session carries; "group_id" only for a group that is known.
        BaseDictionary* requestForGroup(BaseString* group, bool production);
    };
    Session* session() { return session_.get(); }

    /// Null without credentials.
    BaseDictionary* sessionRequest(Session* session);
    /// As `UserAccount::userName`, also of a user who is known by the host's settings alone.
    BaseString* userName();
    bool areStoredGroupsOf(BaseString* user);
    void beginSession(Session* session, BaseDictionary* reply);
    /// Prepares the groups, then compares them with their packages, or says that this device has left them.
    void followSwitch(bool save);
    /// Gives the session's groups their folders, or none while the cloud is switched off.
    void prepareGroups(bool save);
    /// False once its user has logged out, though another may be logged in.
    bool isOfUser(OrbelkCloudDataPackage* package);
    /// The reply if its result is "ok", else null. A refusal is the only sign that a session has expired: it closes it,
    /// and the question is asked once more in a new one.
    BaseDictionary* call(Session* session, BaseString* method, BaseDictionary* params);

    std::atomic<bool> cloudEnabled_;
    /// Replaced under the lock, which also guards what settings and folders know of the session's groups.
    LockedObjectSlot<Session> session_{make<Session>()};
};

/*
 * Turns fixed keys into the folders of the map's data, and names or lists files inside them. Each
 * folder function only passes its key to StoragePaths, so a path that was set there decides the
 * result and nothing is remembered here. The listings and the path of the user's database start
 * from these functions and follow the same keys. The folders of a mission are joined from a
 * setting instead, without a key.
 */
#pragma once

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/settings/ConfigurationManager.h"

// The folders of the map's data, each made when it is first asked for.

inline BaseString* documentsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_documents"_S); }
inline BaseString* airspacesFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_airspaces"_S); }
inline BaseString* elevationFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_elevation"_S); }
inline BaseString* mapsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_maps"_S); }
inline BaseString* notamsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_notams"_S); }
inline BaseString* packages3DFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_3D_packages"_S); }
inline BaseString* profilesFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_profiles"_S); }
inline BaseString* routesFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_routes"_S); }
inline BaseString* tilesCacheFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_tiles_cache"_S); }
inline BaseString* waypointsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_waypoints"_S); }
inline BaseString* userWaypointsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_user_waypoints"_S); }
inline BaseString* briefingsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_briefings"_S); }
inline BaseString* missionsFolderPath() { return StoragePaths::getPathForKey("vsk_sp_path_key_missions"_S); }
inline BaseString* instrumentApproachDocumentsFolderPath() {
    return StoragePaths::getPathForKey("vsk_sp_path_key_instrument_approach_documents"_S);
}
inline BaseString* visualApproachDocumentsFolderPath() {
    return StoragePaths::getPathForKey("vsk_sp_path_key_visual_approach_documents"_S);
}

/// A file in the folder of the user's waypoints, unless that key names a file itself.
inline BaseString* userWaypointDatabasePath() {
    BaseString* path = userWaypointsFolderPath();
    // With the folder "/d/user" the result is "/d/user/user_waypoints.db"; a key that was set to
    // the file "/d/my.db" gives that path unchanged.
    return make<BaseFile>(path)->isDirectory() ? path->stringByAppendingPathComponent("user_waypoints.db"_S) : path;
}

/// Full paths.
inline BaseTypedArray<BaseString>* mapsFolderFiles() {
    // Null lets files with whatever extension through.
    return StoragePaths::listFilesWithExtensions(mapsFolderPath(), nullptr, {.fullPaths = true});
}
inline BaseTypedArray<BaseString>* waypointDatabaseFiles() {
    // The case of extensions counts here, since lowerCase stays false: "a.db" is listed, "a.DB"
    // isn't.
    return StoragePaths::listFilesWithExtensions(waypointsFolderPath(), Array("db"_S, "vtdb"_S), {.fullPaths = true});
}

// The folders of the mission that the settings name.

inline BaseString* currentMissionFolder(BaseString* name) {
    // Without the setting the name is appended to an empty string, not to null. The setting is
    // read at each call, so a path that a caller keeps doesn't follow a change of mission.
    return orEmpty(ConfigurationManager::sharedInstance()->getStringValue("mission_manager_current_mission"_S))
        ->stringByAppendingPathComponent(name);
}
inline BaseString* currentMissionNavplansFolder() { return currentMissionFolder("navplans"_S); }
inline BaseString* currentMissionNotamsFolder() { return currentMissionFolder("notams"_S); }

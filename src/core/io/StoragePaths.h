#pragma once

#include <span>

#include "core/containers/BaseArray.h"
#include "core/text/BaseString.h"

class BaseBuffer;
class BaseDictionary;

/// Where things are: the folders for each kind of data, and the files that travel inside the library.
///
/// Folders are known by keys. A key that nobody set stands for the folder of that name in the root folder, which is
/// made when it is asked for. For any thread.
class StoragePaths : public Object<"StoragePaths"> {
public:
    StoragePaths() = delete;

    /// Empty for a key that is asked for before there is a root folder; it stays so until the key is set.
    static BaseString* getPathForKey(BaseString* key);
    /// Null for a key that was neither set nor asked for.
    static BaseString* existingPathForKey(BaseString* key);
    /// Makes the folder, unless the path has an extension. Null forgets the key.
    static void setPathForKey(BaseString* path, BaseString* key);
    static void setRootDirectory(BaseString* path) { setPathForKey(path, "root_dir"_S); }
    /// The file of the library, as the host's start-up found it.
    static void setResourcesPath(BaseString* path) { setPathForKey(path, "sp_path_key_resources"_S); }

    static BaseString* userHomeDirectory() { return getPathForKey("sp_path_key_home"_S); }
    static BaseString* privateDirectory() { return getPathForKey("sp_path_key_private"_S); }
    static BaseString* documentsDirectory() { return getPathForKey("sp_path_key_documents"_S); }
    static BaseString* temporaryDirectory() { return getPathForKey("sp_path_key_temp"_S); }
    static BaseString* cacheDirectory() { return getPathForKey("sp_path_key_cache"_S); }

    struct Listing {
        bool fullPaths = false;         ///< else names
        bool lowerCase = false;         ///< compares extensions without case, and makes the given ones lower case
        bool sortByAccessDate = false;  ///< oldest first, else by name
        bool skipHidden = false;
    };
    /// The files with one of the extensions, all files for null. Folders whose name ends with "dir" count as files.
    static BaseTypedArray<BaseString>* listFilesWithExtensions(BaseString* folder, BaseArray* extensions,
                                                               const Listing& listing);
    static BaseTypedArray<BaseString>* listFilesWithExtension(BaseString* folder, BaseString* extension,
                                                              const Listing& listing);
    /// The folders whose names don't begin with a dot; null where there is no such folder.
    static BaseTypedArray<BaseString>* listDirectoriesInFolder(BaseString* folder, bool fullPaths);
    /// The attributes of all files in the tree below a key's folder, under their relative paths.
    static BaseDictionary* listRelativeTreeFiles(BaseString* rootKey);

    // Resources: files by name, from the archive at the end of the host's program, from the library, or else from the
    // folder that was set for the key "sp_path_key_resources_folder"

    /// A file to read, or null. What is embedded is copied to the temporary folder first.
    static BaseString* filePathFromResources(BaseString* name);
    static BaseBuffer* bufferFromResources(BaseString* name);
    static BaseBuffer* findResourceInsideExeZipFile(BaseString* name);
    /// Valid while the library is loaded; without data when there is no such resource.
    static std::span<const uint8_t> findResourceInsideFile(BaseString* name);
};

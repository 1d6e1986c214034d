#pragma once

#include <vector>

#include "core/io/BaseFile.h"

/// Walks a folder tree, each folder before what it holds, names in alphabetical order:
///
///     for (DirectoryStructureEnumerator walk(root, SkipDots); BaseFile* entry = walk.current(); walk.next()) ...
///
/// Links are followed, but not back into a folder that the walk is in. What is deleted or moved away meanwhile is
/// passed over with `SkipOthers`.
class DirectoryStructureEnumerator {
public:
    /// What isn't delivered. Skipped folders are still entered, hidden ones are not.
    enum Skip : uint32_t {
        SkipDots = 2,  ///< "." and ".."
        SkipHidden = 4,
        SkipFolders = 8,
        SkipFiles = 0x10,
        SkipOthers = 0x20,
    };

    /// Only entries whose whole path matches the regular expression are delivered; null lets all pass.
    DirectoryStructureEnumerator(BaseString* root, uint32_t skip, BaseString* pattern = nullptr);

    /// Null at the end. Held until the next step.
    BaseFile* current() const { return current_; }
    void next();

private:
    struct Level {
        Retained<BaseString> folder;
        Retained<BaseTypedArray<BaseString>> names;
        uint32_t next = 0;
    };

    void enter(BaseString* folder);
    bool leadsBack(BaseString* path) const;
    bool accepts(BaseFile& entry, BaseString* path) const;

    const uint32_t skip_;
    const Retained<BaseString> pattern_;
    std::vector<Level> levels_;
    Retained<BaseFile> current_;
};

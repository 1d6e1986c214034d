#pragma once

#include "core/io/fileNames.h"
#include "core/text/BaseString.h"
#include "platform/files.h"

/// Whether it is certain that the path doesn't exist. False also while the system can't tell: because a server is out
/// of reach, say, or this user may not read the folder.
inline bool isMissing(BaseString* path) {
    return platform::fileStatus(fileNames::pathOnDisk(orEmpty(path)->view())).kind == platform::FileKind::Missing;
}

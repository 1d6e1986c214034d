#pragma once

#include "core/io/fileNames.h"
#include "core/text/BaseString.h"
#include "platform/files.h"

/// Whether surely nothing stands at the path. False also while the system can't tell: a server is away, say, or the
/// folder is closed to this user.
inline bool isMissing(BaseString* path) {
    return platform::fileStatus(fileNames::encodedPath(orEmpty(path)->view())).kind == platform::FileKind::Missing;
}

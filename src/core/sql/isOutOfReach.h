#pragma once

#include "core/text/BaseString.h"

/// Whether the file of a database can't be read now, since somebody has locked it for more than a moment or the system
/// refuses it. For a thread that must not wait as long as queries do.
bool isOutOfReach(BaseString* databasePath);

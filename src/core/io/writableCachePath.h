#pragma once

class BaseString;

/// Where to keep a database of what can be fetched again: at `path`, if that can be written. Otherwise under the same
/// name in the temporary folder, beginning with what the file at `path` holds. That file is never touched meanwhile,
/// and stays in use for reading where it is too large to be copied. What the substitute has gained comes back at the
/// next start that can write. A process always gets the same answer for one path.
BaseString* writableCachePath(BaseString* path);
/// That answer. Only for a file that this process doesn't have open.
BaseString* chooseCachePath(BaseString* path);

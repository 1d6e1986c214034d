#pragma once

class BaseString;

/// Where to keep a database of what can be fetched again: at `path`, if that can be written. Otherwise under the same
/// name in the temporary folder, beginning with what the file at `path` holds. That file is never touched meanwhile,
/// and stays in use for reading where it is too large to be copied. The next start that can write to `path` copies a
/// newer substitute back there. A process always gets the same answer for one path, unless the file could not be read
/// before.
BaseString* writableCachePath(BaseString* path);
/// Decides where, without remembering the answer. Null for a file that can't be read: another program may hold it for a
/// while. Only for a file that this process doesn't have open.
BaseString* chooseCachePath(BaseString* path);

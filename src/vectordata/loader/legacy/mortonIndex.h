#pragma once

class BaseString;
class SQLWrapper;

// The column "waypoint_morton" of a plain waypoint file, and its index: they make the waypoints of a tile one range.

/// Whether both are there and every row has a value. Only that of the first row is compared with its position.
bool isMortonIndexCurrent(SQLWrapper* database);

/// On a connection of its own. False, with nothing changed, when the file can't be written.
bool rebuildMortonIndex(BaseString* path);

/// For this connection alone: the file stays as it is.
bool makeMortonIndexInMemory(SQLWrapper* database);

#pragma once

class BaseString;
class SQLWrapper;

/// Opens a plain waypoint file for reading, with the column "waypoint_morton" and its index, which make the waypoints
/// of a tile one range. Those without a position lie outside of all tiles.
///
/// What is missing or doesn't fit the positions is made anew: in the file, if it may be changed, or else for this
/// connection alone, as also where the file can't be written. Null when the file can't be read or refuses the change.
///
/// Of a file that may be changed this opens a copy: whoever changes it may hold it for long.
SQLWrapper* openWithMortonIndex(BaseString* path, bool mayChangeFile);

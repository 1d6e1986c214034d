#pragma once

class VectorLoaderAbstract;

/// Opens a loader's source anew whenever the user's waypoints or airspaces have changed, which lie in one file: there
/// may be another one in its place. Nobody waits for that, since another program may hold the file; it is tried again
/// until it succeeds, and meanwhile the loader keeps what it has.
void followUserFile(VectorLoaderAbstract* loader);

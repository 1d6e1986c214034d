#pragma once

/// Whether more than the interval lies between two readings of the library's clock. A clock that was set back counts
/// too: else all would stand still until it has caught up.
inline bool hasElapsed(double interval, double since, double now) { return now - since > interval || now < since; }

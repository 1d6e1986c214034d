#pragma once

/// The thread that the host calls the engine on, and the one that draws: mostly the same. Until they are set, no
/// thread is either.

void setMainThread();       ///< the calling thread; it then draws, too
void setRenderingThread();  ///< the calling thread

bool isMainThread();
bool isRenderingThread();
bool isBackgroundThread();  ///< neither of the two

#pragma once

// Time for animations and frame rates: it never steps, and counts from the first use of any of these functions.

void initPerformanceClock();
double elapsedMilliseconds();

/// Makes the present the time of the frame that is drawn now. Call once a frame, on the thread that draws.
void frameClockTick();
/// In place of a tick, for whoever draws frames by a time of their own: the next frame comes that much later.
void frameClockAdvance(double seconds);
/// The time of the current frame in seconds, the same for all that moves in it.
double frameTime();
/// Seconds between the last two frames.
double frameDelta();

#pragma once

/// The time that everything in one frame sees: animations read it, and only the thread that draws moves it on.
class FrameClock {
public:
    /// Once a frame.
    static void tick();
    /// Seconds from the clock's first use to the last tick. Any thread may ask.
    static double currentTime();
    /// Seconds between the last two ticks.
    static double delta();
};

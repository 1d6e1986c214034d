// flight SERVER chart|empty [frames] [trips]: a host that flies by script, and prints a figure on each line.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <numbers>
#include <stdexcept>
#include <thread>
#include <utility>

#include "Map.h"
#include "Options.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int width = 1280, height = 800;
constexpr double startKilometres = 300;

double secondsBetween(Clock::time_point from, Clock::time_point to) {
    return std::chrono::duration<double>(to - from).count();
}

// Counts only while this thread runs, so neither sleeping nor the work of other threads is in it.
double processorSecondsOfThisThread() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

/// Of the process: "VmRSS:" is what it holds, "VmHWM:" the most that it has held.
double megabytes(std::string_view name) {
    // Linux lists a name, a number and a unit on such lines. Reading word by word, the number is
    // what follows the name. A name that isn't found gives 0.
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;)
        if (word == name) status >> kilobytes;
    return kilobytes / 1024;
}

void report(const std::string& name, double value) { std::printf("%s %f\n", name.c_str(), value); }

// Takes a copy, as it sorts, and needs at least one time. Seconds come in and milliseconds go out.
// Of 120 frames the median is number 60 and the slow one number 118, counted from 0.
void reportFrames(const std::string& name, std::vector<double> seconds) {
    std::ranges::sort(seconds);
    report(name + "_median", 1000 * seconds[seconds.size() / 2]);
    report(name + "_slow", 1000 * seconds[seconds.size() * 99 / 100]);
}

/// Works the mouse, a step in each frame and at the pace of a display, and notes how long the frames take.
class Pilot {
public:
    explicit Pilot(Map& map) : map_(map) {}

    std::vector<double> wallTimes, processorTimes;  ///< seconds

    /// Returns when the frame was shown.
    Clock::time_point frame() {
        // A frame that took longer than frameTime is followed at once by the next. The lost time
        // isn't made up, because the new start is read from the clock after the sleep. The wait
        // itself is in neither of the two times.
        std::this_thread::sleep_until(frameStart_ + Map::frameTime);
        frameStart_ = Clock::now();
        const double processorStart = processorSecondsOfThisThread();
        map_.drawFrame();
        processorTimes.push_back(processorSecondsOfThisThread() - processorStart);
        wallTimes.push_back(secondsBetween(frameStart_, Clock::now()));
        return Clock::now();
    }

    // Turns the wheel by at most 30 a frame, which changes the scale by 1.875 percent. From 300 to
    // 2500 km that takes about 115 frames. It ends when the rest is less than one unit of travel,
    // so within 0.0625 percent of the goal.
    void zoomTo(double kilometres) {
        constexpr double zoomOfTravel = 0.075 / 120, largestTravel = 30;
        for (;;) {
            const auto travel = static_cast<int16_t>(
                std::clamp((1 - kilometres / kilometres_) / zoomOfTravel, -largestTravel, largestTravel));
            if (travel == 0) return;
            // The travel goes in the upper half of the low 32 bits. Through uint16_t, -30 becomes
            // 0xFFE2, and its sign doesn't spill into the bits above.
            mouse(Wheel, width / 2, height / 2, uint64_t{static_cast<uint16_t>(travel)} << 16);
            // The pilot never asks the map for its scale but keeps count here. This holds as long
            // as the map answers the wheel with the same factor.
            kilometres_ *= 1 - travel * zoomOfTravel;
            frame();
        }
    }

    void dragInCircle() {
        // Has to be constexpr: drag takes a plain function pointer, so the lambda can't capture
        // anything. The circle starts and ends at (940, 400).
        constexpr double radius = 300;
        drag(120, [](double part) {
            const double angle = 2 * std::numbers::pi * part;
            return std::pair(width / 2 + radius * std::cos(angle), height / 2 + radius * std::sin(angle));
        });
    }

    /// Along the parallel of the Alps.
    void goRoundTheWorld() {
        // Each stroke pulls the map 1000 pixels to the left, from x = 1140 to 140, which makes
        // 32,000 pixels for a trip.
        constexpr int strokes = 32;
        zoomTo(600);
        for (int i = 0; i < strokes; ++i)
            drag(15, [](double part) { return std::pair(width / 2 + 500 - 1000 * part, height / 2.0); });
    }

private:
    enum Message : uint32_t { Move = 0x200, LeftDown = 0x201, LeftUp = 0x202, Wheel = 0x20A };

    void mouse(Message message, double x, double y, uint64_t wParam = 0) {
        // Packs y above x in 16 bits each, so (640, 400) becomes 0x01900280. Neither may be
        // negative, or its sign bits would cover the other.
        map_.mouseMessage(message, wParam, std::lround(y) << 16 | std::lround(x));
    }

    /// The way leads from 0 to 1. The mouse rests before it lets go, so that the map doesn't coast.
    void drag(int steps, std::pair<double, double> (*way)(double part)) {
        auto [x, y] = way(0);
        mouse(LeftDown, x, y);
        const auto moveTo = [&](double part) {
            std::tie(x, y) = way(part);
            mouse(Move, x, y);
            return frame();
        };
        for (int step = 1; step <= steps; ++step) moveTo(static_cast<double>(step) / steps);
        // The end is counted from the first frame at rest. These resting frames are drawn and
        // timed like the others.
        for (const auto end = moveTo(1) + 150ms; moveTo(1) < end;) {
        }
        mouse(LeftUp, x, y);
    }

    Map& map_;
    // In step with the map only if the map starts at the same scale, which fly sees to through the
    // options.
    double kilometres_ = startKilometres;
    Clock::time_point frameStart_;
};

// Draws frames until the picture has stayed the same for two seconds. If the last change came
// after 3.4 s, the loop goes on to 5.4 s but 3.4 is reported.
void measureStart(Pilot& pilot, HostWindow& window, Clock::time_point start) {
    auto lastChange = pilot.frame();
    report("first_frame", secondsBetween(start, lastChange));
    for (std::vector<uint8_t> pixels; Clock::now() < lastChange + 2s;) {
        const auto shown = pilot.frame();
        // Stores the new picture and hands back the previous one. In the first round that is
        // empty, so the first picture counts as a change.
        const std::vector<uint8_t> before = std::exchange(pixels, window.picture().pixels);
        if (pixels != before) lastChange = shown;
    }
    report("complete", secondsBetween(start, lastChange));
}

/// The chart is complete, and nobody touches it.
void measureRest(Pilot& pilot) {
    constexpr int frames = 120;
    // Drops the times from the loading phase, which would otherwise be sorted in with the frames
    // at rest.
    pilot.processorTimes.clear();
    for (int i = 0; i < frames; ++i) pilot.frame();
    reportFrames("rest", pilot.processorTimes);
}

void measureFrames(Pilot& pilot) {
    pilot.wallTimes.clear();
    pilot.processorTimes.clear();
    // Circles at 300, 2500 and 40 km, each followed by the zoom to the next scale. The last zoom
    // leads back to the start.
    for (const double kilometres : {2500.0, 40.0, startKilometres}) {
        pilot.dragInCircle();
        pilot.zoomTo(kilometres);
    }
    reportFrames("frame", pilot.wallTimes);
    reportFrames("thread", pilot.processorTimes);
}

void measureTrips(Pilot& pilot) {
    // The second trip passes over the same ground, so its figure shows what memory still grows by
    // when nothing new comes into view.
    for (const char* name : {"first_trip", "second_trip"}) {
        pilot.goRoundTheWorld();
        report(name, megabytes("VmRSS:"));
    }
}

void fly(const std::vector<std::string>& words) {
    if (words.size() < 2) throw std::runtime_error("Usage: flight SERVER chart|empty [frames] [trips]");
    Options options({});
    options.server = words[0];
    options.sourceSet = words[1] == "empty" ? 99 : 0;
    options.position = {46.8, 9};
    options.kilometres = startKilometres;
    options.width = width;
    options.height = height;

    const auto window = HostWindow::open("Flight", width, height);
    if (!window) throw std::runtime_error("There is no display to open a window on.");
    // Read after the window is open and before the map is made, so first_frame includes the map's
    // constructor but not the window.
    const auto start = Clock::now();
    Map map(*window, options);
    Pilot pilot(map);
    measureStart(pilot, *window, start);
    if (std::ranges::count(words, "frames")) {
        measureRest(pilot);
        measureFrames(pilot);
    }
    if (std::ranges::count(words, "trips")) measureTrips(pilot);
    report("held", megabytes("VmRSS:"));
    report("memory", megabytes("VmHWM:"));
}

}  // namespace

int main(int count, char** arguments) {
    try {
        fly({arguments + 1, arguments + count});
        return 0;
    } catch (const std::runtime_error& failure) {
        std::fprintf(stderr, "%s\n", failure.what());
        return 1;
    }
}

#pragma once

#include <vendramix.h>

#include <chrono>

#include "HostWindow.h"

struct Options;

/// The map in a window: passes on what the user does and draws frame after frame.
class Map final : public HostWindow::Listener {
public:
    using Clock = std::chrono::steady_clock;

    static constexpr std::chrono::microseconds frameTime{16667};

    /// Throws a `std::runtime_error` with a sentence for the user.
    Map(HostWindow& window, const Options& options);

    /// False once the user has closed the window.
    bool drawFrame();

    /// Whether the user has done nothing for so long that nothing moves any more.
    bool isAtRest() const { return Clock::now() - lastInput_ > std::chrono::seconds(2); }

    void windowResized(int width, int height) override;
    void mouseMessage(uint32_t message, uint64_t wParam, int64_t lParam) override;

private:
    HostWindow& window_;
    Clock::time_point lastInput_ = Clock::now();
    std::unique_ptr<mtLibrary, void (*)(mtLibrary*)> library_{nullptr, mtDestroy};
};

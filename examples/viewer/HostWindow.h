#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// A window as any host application has one. What the user does arrives at the listener during `handleEvents`.
class HostWindow {
public:
    struct Listener {
        virtual ~Listener() = default;
        virtual void windowResized(int width, int height) = 0;
        /// As the map takes mouse messages.
        virtual void mouseMessage(uint32_t message, uint64_t wParam, int64_t lParam) = 0;
    };
    struct Picture {
        int width = 0, height = 0;
        std::vector<uint8_t> pixels;  ///< red, green and blue, the upper row first
    };

    /// Null when the system has no display.
    static std::unique_ptr<HostWindow> open(const std::string& title, int width, int height);
    virtual ~HostWindow() = default;

    virtual void* deviceContext() = 0;
    virtual void* window() = 0;
    /// False once the user has closed the window.
    virtual bool handleEvents(Listener& listener) = 0;
    /// Returns as soon as there are events to handle, or else when the time is over.
    virtual void waitForEvents(std::chrono::milliseconds longest) = 0;
    /// What the window shows.
    virtual Picture picture() = 0;
};

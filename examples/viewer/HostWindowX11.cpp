/*
 * Opens an X11 window, translates its events into the mouse messages of Windows that the map
 * takes, and reads its pixels back. The constructor returns once the window is mapped, so that
 * drawing can begin at once. After that handleEvents empties the event queue, and waitForEvents
 * sleeps on the connection's socket between frames. The object owns the connection to the display
 * and closes it after the window.
 */
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <poll.h>

#include <algorithm>

#include "HostWindow.h"

namespace {

/// Mouse messages as the map takes them.
enum MouseMessage : uint32_t { Move = 0x200, LeftDown = 0x201, RightDown = 0x204, MiddleDown = 0x207, Wheel = 0x20A };

class X11Window final : public HostWindow {
public:
    X11Window(Display* display, const std::string& title, int width, int height) : display_(display) {
        window_ = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, static_cast<unsigned>(width),
                                      static_cast<unsigned>(height), 0, 0, 0);
        XStoreName(display, window_, title.c_str());
        // Selected before the window is mapped: MapNotify comes through StructureNotifyMask, and
        // without it waitUntilMapped would wait for ever.
        XSelectInput(display, window_, StructureNotifyMask | PointerMotionMask | ButtonPressMask | ButtonReleaseMask);
        // With this protocol the window manager sends a message when the user closes the window,
        // instead of cutting the connection.
        deleteMessage_ = XInternAtom(display, "WM_DELETE_WINDOW", False);
        XSetWMProtocols(display, window_, &deleteMessage_, 1);
        XMapWindow(display, window_);
        waitUntilMapped();
    }
    ~X11Window() override {
        XDestroyWindow(display_, window_);
        XCloseDisplay(display_);
    }

    void* deviceContext() override { return display_; }
    // The window's number itself travels in the pointer; it is no address to read from.
    void* window() override { return reinterpret_cast<void*>(window_); }

    bool handleEvents(Listener& listener) override {
        while (XPending(display_)) {
            XEvent event;
            XNextEvent(display_, &event);
            // Returns at once; events behind this one stay in the queue.
            if (event.type == ClientMessage && static_cast<Atom>(event.xclient.data.l[0]) == deleteMessage_)
                return false;
            if (event.type == ConfigureNotify) listener.windowResized(event.xconfigure.width, event.xconfigure.height);
            if (event.type == MotionNotify) listener.mouseMessage(Move, 0, position(event.xmotion.x, event.xmotion.y));
            if (event.type == ButtonPress || event.type == ButtonRelease) passButton(event.xbutton, listener);
        }
        return true;
    }

    void waitForEvents(std::chrono::milliseconds longest) override {
        // Xlib may have read events into its own queue already. The socket would then show nothing
        // new, and poll would sleep in spite of them.
        if (XPending(display_)) return;
        pollfd connection{ConnectionNumber(display_), POLLIN, 0};
        poll(&connection, 1, static_cast<int>(longest.count()));
    }

    Picture picture() override {
        // X gives no pixels of what lies beside the screen.
        XWindowAttributes attributes;
        XGetWindowAttributes(display_, window_, &attributes);
        int left, top;
        Window child;
        XTranslateCoordinates(display_, window_, attributes.root, 0, 0, &left, &top, &child);
        // The first visible column and row within the window. With 800 columns at left = -100 on a
        // screen of 1920, x is 100 and the width min(800, 2020) - 100 = 700. At left = 1500, x is
        // 0 and the width 420.
        const int x = std::max(0, -left), y = std::max(0, -top);
        Picture picture{std::min(attributes.width, WidthOfScreen(attributes.screen) - left) - x,
                        std::min(attributes.height, HeightOfScreen(attributes.screen) - top) - y,
                        {}};
        // The window lies wholly beside the screen.
        if (picture.width < 1 || picture.height < 1) return {};
        XImage* image = XGetImage(display_, window_, x, y, static_cast<unsigned>(picture.width),
                                  static_cast<unsigned>(picture.height), AllPlanes, ZPixmap);
        // Without an image the picture keeps its size but has no pixels, which a caller can tell
        // by the empty vector.
        for (int row = 0; image && row < picture.height; ++row) {
            for (int column = 0; column < picture.width; ++column) {
                const unsigned long pixel = XGetPixel(image, column, row);
                // Takes red from bits 16 to 23, green from 8 to 15 and blue from 0 to 7.
                for (const int shift : {16, 8, 0}) picture.pixels.push_back(static_cast<uint8_t>(pixel >> shift));
            }
        }
        if (image) XDestroyImage(image);
        return picture;
    }

private:
    /// Other events stay in the queue: one may tell that the window got another size.
    void waitUntilMapped() {
        XEvent event;
        // Blocks until a MapNotify comes and removes that one alone.
        XIfEvent(
            display_, &event, [](Display*, XEvent* next, XPointer) { return Bool(next->type == MapNotify); }, nullptr);
    }

    // The x is in the low 16 bits and the y in the next 16. A drag can leave the window and give
    // negative values, which the masks keep from spilling over: x = -5, y = 10 gives 0x000AFFFB.
    static int64_t position(int x, int y) { return (static_cast<int64_t>(y & 0xFFFF) << 16) | (x & 0xFFFF); }

    static void passButton(const XButtonEvent& event, Listener& listener) {
        const bool isDown = event.type == ButtonPress;
        const int64_t place = position(event.x, event.y);
        switch (event.button) {
            case Button1:
                // The message for a release is one above that for the press: 0x201 becomes 0x202.
                return listener.mouseMessage(LeftDown + !isDown, 0, place);
            case Button2:
                return listener.mouseMessage(MiddleDown + !isDown, 0, place);
            case Button3:
                return listener.mouseMessage(RightDown + !isDown, 0, place);
            case Button4:
            case Button5: {
                // X reports a notch of the wheel as a press and a release of button 4 or 5, so the
                // press alone counts. The turn goes into bits 16 to 31: -120 is 0xFF88 there, and
                // the cast to 16 bits keeps its sign out of the bits above.
                const int16_t turn = event.button == Button4 ? 120 : -120;
                if (isDown)
                    listener.mouseMessage(Wheel, static_cast<uint64_t>(static_cast<uint16_t>(turn)) << 16, place);
            }
        }
    }

    Display* display_;
    Window window_;
    Atom deleteMessage_;
};

}  // namespace

std::unique_ptr<HostWindow> HostWindow::open(const std::string& title, int width, int height) {
    Display* display = XOpenDisplay(nullptr);
    // From here on the window owns the connection.
    return display ? std::make_unique<X11Window>(display, title, width, height) : nullptr;
}

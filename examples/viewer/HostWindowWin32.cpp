/*
 * Opens a Win32 window, passes its mouse messages and size to a listener, and copies its content
 * into memory. Windows calls a static procedure, which finds the object through a pointer kept in
 * the window's user data. The listener is known to it during handleEvents alone, so mouse messages
 * that come at other times reach the default handling without it. Closing sets a flag, and the
 * window itself lives until the destructor.
 */
#include <windows.h>

#include "HostWindow.h"

namespace {

class Win32Window final : public HostWindow {
public:
    Win32Window(const std::string& title, int width, int height) {
        SetProcessDPIAware();  // else the system stretches the picture, and tells the map of a scale of 1
        WNDCLASSA description{};
        // The window keeps one device context of its own, so the one fetched below stays valid as
        // long as the window.
        description.style = CS_OWNDC;
        description.lpfnWndProc = procedure;
        description.hCursor = LoadCursor(nullptr, IDC_ARROW);
        description.lpszClassName = "VendramixViewer";
        RegisterClassA(&description);
        // The width and height asked for are those of the content. The frame is added around them,
        // or the map would get less.
        RECT frame = {0, 0, width, height};
        AdjustWindowRect(&frame, WS_OVERLAPPEDWINDOW, FALSE);
        window_ =
            CreateWindowExA(0, description.lpszClassName, title.c_str(), WS_OVERLAPPEDWINDOW | WS_VISIBLE, 0, 0,
                            frame.right - frame.left, frame.bottom - frame.top, nullptr, nullptr, nullptr, nullptr);
        // Messages sent during CreateWindowExA come before this, which is why the procedure checks
        // for null.
        SetWindowLongPtrA(window_, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
        context_ = GetDC(window_);
    }
    ~Win32Window() override {
        if (window_) DestroyWindow(window_);
    }

    void* deviceContext() override { return context_; }
    void* window() override { return window_; }

    bool handleEvents(Listener& listener) override {
        listener_ = &listener;
        MSG message;
        while (PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE)) {
            TranslateMessage(&message);
            DispatchMessageA(&message);
        }
        listener_ = nullptr;
        // The system may have given the window another size from the start.
        RECT frame;
        GetClientRect(window_, &frame);
        // size_ starts as 0 by 0, so the first call reports the real size. Later calls report a
        // change once, after the queue is empty.
        if (frame.right != size_.cx || frame.bottom != size_.cy) {
            size_ = {frame.right, frame.bottom};
            listener.windowResized(size_.cx, size_.cy);
        }
        return !isClosed_;
    }

    void waitForEvents(std::chrono::milliseconds longest) override {
        MsgWaitForMultipleObjects(0, nullptr, FALSE, static_cast<DWORD>(longest.count()), QS_ALLINPUT);
    }

    Picture picture() override {
        RECT frame;
        GetClientRect(window_, &frame);
        Picture picture{static_cast<int>(frame.right), static_cast<int>(frame.bottom), {}};
        HDC copy = CreateCompatibleDC(context_);
        BITMAPINFO format{};
        // The negative height puts the upper row first. At 32 bits a pixel the rows need no
        // padding, so pixel i begins at byte 4 * i.
        format.bmiHeader = {sizeof(BITMAPINFOHEADER), picture.width, -picture.height, 1, 32, BI_RGB, 0, 0, 0, 0, 0};
        void* bits = nullptr;
        HBITMAP bitmap = CreateDIBSection(copy, &format, DIB_RGB_COLORS, &bits, nullptr, 0);
        HGDIOBJ before = SelectObject(copy, bitmap);
        BitBlt(copy, 0, 0, picture.width, picture.height, context_, 0, 0, SRCCOPY);
        // GDI may put off its drawing; the bits can be read directly after this.
        GdiFlush();
        const auto* pixels = static_cast<const uint8_t*>(bits);
        // The bytes of a pixel lie as blue, green, red and an unused one, hence the order 2, 1, 0.
        for (int i = 0; i < picture.width * picture.height; ++i)
            for (const int channel : {2, 1, 0}) picture.pixels.push_back(pixels[4 * i + channel]);
        // A bitmap can't be deleted while it is selected into a context.
        SelectObject(copy, before);
        DeleteObject(bitmap);
        DeleteDC(copy);
        return picture;
    }

private:
    static LRESULT CALLBACK procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        auto* self = reinterpret_cast<Win32Window*>(GetWindowLongPtrA(window, GWLP_USERDATA));
        // Not passed on, as the default handling would destroy the window while the map still
        // draws in it.
        if (self && message == WM_CLOSE) {
            self->isClosed_ = true;
            return 0;
        }
        if (self && self->listener_ && message >= WM_MOUSEFIRST && message <= WM_MOUSEWHEEL)
            self->listener_->mouseMessage(message, wParam, lParam);
        // A drag goes on beside the window, and its end must be heard there too.
        if (message >= WM_LBUTTONDOWN && message <= WM_MBUTTONDBLCLK) {
            // wParam tells which buttons are down after this message. If the right one goes up
            // while the left is held, the capture stays until the left one goes up too.
            if (wParam & (MK_LBUTTON | MK_RBUTTON | MK_MBUTTON))
                SetCapture(window);
            else
                ReleaseCapture();
        }
        return DefWindowProcA(window, message, wParam, lParam);
    }

    HWND window_ = nullptr;
    HDC context_ = nullptr;
    Listener* listener_ = nullptr;
    SIZE size_{};  ///< as the listener knows it
    bool isClosed_ = false;
};

}  // namespace

std::unique_ptr<HostWindow> HostWindow::open(const std::string& title, int width, int height) {
    return std::make_unique<Win32Window>(title, width, height);
}

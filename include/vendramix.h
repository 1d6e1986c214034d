/*
 * The interface between a host application and the moving map. Usable from C and C++.
 *
 * The host owns a window; the map draws into it:
 *
 *     mtLibrary* map = mtCreate(NULL, deviceContext, window);
 *     mtInit(map);
 *     mtResize(map, 0, 0, width, height);        // and whenever the window's size changes
 *     while (running) {
 *         mtHandleWndMsg(map, message, wParam, lParam);   // for each mouse message of the window
 *         mtUpdate(map);                                  // once a frame
 *     }
 *     mtDestroy(map);
 *
 * All functions are for one thread, the one that called mtCreate. A null handle, or a call out of this order, has no
 * effect. A process has one map at a time: to move it into another window, destroy it and create it there.
 *
 * The map needs OpenGL 3.3, and makes a context of its own. A host may draw with OpenGL in the same thread: each call
 * leaves the context current that it found, be it of WGL, GLX or EGL. Where it found none, none is current on Linux
 * afterwards; on Windows it may be the map's.
 *
 * Windows: the device context is the window's HDC, the window is its HWND. Its class has the style CS_OWNDC, but not
 * CS_DBLCLKS, with which the second of two quick presses would come as a double click, which the map ignores. A pixel
 * format that the window has already is used if it is double-buffered.
 * Linux: the device context is the X11 Display*, the window is the X11 Window, cast to a pointer. The display stays
 * open until mtDestroy has returned.
 */
#ifndef VENDRAMIX_H
#define VENDRAMIX_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#else
#include <uchar.h>
#endif

/* One map in one window. */
typedef struct mtLibrary mtLibrary;

/* Prepares the window for drawing and makes the calling thread the map's own. `reserved` is not used. Null if the
 * window or the device context is null, OpenGL can't draw there, or another map lives; the log tells which. */
mtLibrary* mtCreate(void* reserved, void* deviceContext, void* window);

/* Builds the map. To be called once, before the three functions below. */
void mtInit(mtLibrary* map);

/* Draws one frame and shows it. The map moves as often as this is called. */
void mtUpdate(mtLibrary* map);

/* Tells which part of the window the map fills, in pixels from the window's upper left corner. Each frame paints the
 * rest of the window black: a host that draws beside the map gives it a child window of its own. */
void mtResize(mtLibrary* map, int32_t x, int32_t y, int32_t width, int32_t height);

/* Hands on a mouse message as the window got it; others are ignored. Where the system has no such messages, the host
 * makes them up: lParam has x in its low 16 bits and y in the next 16, both signed, in pixels from the window's upper
 * left corner. On Windows the wheel's position counts from the screen's corner, as the system sends it. The host
 * captures the mouse while a button is down, so that a release beside the window arrives too.
 *
 *     message           left   right  middle
 *     button pressed    0x201  0x204  0x207     drags, pinches, rotates
 *     button released   0x202  0x205  0x208
 *     mouse moved       0x200
 *     wheel turned      0x20A  wParam has the travel in bits 16 to 31, signed: 120 for a notch away from the user
 */
void mtHandleWndMsg(mtLibrary* map, uint32_t message, uint64_t wParam, int64_t lParam);

/* Ends the drawing and frees the handle. The window stays. Never to be called from a function that the map calls, such
 * as one that hears taps. */
void mtDestroy(mtLibrary* map);

/* The functions below take no map and may be called at any time. */

/* Writes a line of the host's into the map's log, which begins with mtCreate and ends with mtDestroy: at other times
 * the line is lost. The text is UTF-16 and ends with a zero. */
void mtLogMessage(const char16_t* text);

/* The version of this interface. */
int32_t mtGetVersion(void);

/* A fixed text, for hosts that compare it: it doesn't tell one build from another. */
const char* mtGetCommit(void);

/* Switches on the drawing of debug information, for good. */
void mtEnableVEDebug(void);

#ifdef __cplusplus
}
#endif

#endif

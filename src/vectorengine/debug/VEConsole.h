#pragma once

#include "vectorengine/data/VEVector.h"

class BaseColor;
class BaseString;
class VEFont;

/// Lines of text over the map for those who work on the engine, in the order of their keys, below the frame rate.
///
/// There is one console, or none: then nothing here does anything. Any thread may write lines; the thread that draws
/// does all else.
class VEConsole {
public:
    VEConsole() = delete;

    /// Does nothing without a font, or when the console exists.
    static void createShared(VEFont* font, bool visible);
    static void destroyShared();

    /// White without a colour.
    static void setLine(BaseString* key, BaseString* text, BaseColor* color = nullptr);
    static void removeLine(BaseString* key);
    /// Null when there is no such line.
    static BaseString* textOfLine(BaseString* key);

    /// Fades in or out.
    static void setVisible(bool visible);
    /// Whether anything of it is seen or about to be. Who writes a line in every frame can save the work otherwise.
    static bool isShowing();
    /// Call once a frame, seen or not.
    static void render(const VERect& frame);
};

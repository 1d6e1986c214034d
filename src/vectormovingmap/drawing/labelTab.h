#pragma once

#include "vectorengine/data/VEColor.h"

class BaseString;
class VETexture;

/// A text on a tab with round upper corners, to be repeated along an outline: the tab stands on the texture's middle
/// line. The size is in pixels. Null without such a font. For the main thread.
VETexture* makeLabelTabTexture(BaseString* text, BaseString* fontName, uint32_t fontSize, const ColorRGBA& textColor,
                               const ColorRGBA& backgroundColor);

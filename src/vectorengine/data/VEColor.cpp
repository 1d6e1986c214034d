/*
 * Unpacks a colour object into four floats, or passes on the fallback for null.
 */
#include "vectorengine/data/VEColor.h"

#include "core/values/BaseColor.h"

ColorRGBA componentsOf(BaseColor* color, const ColorRGBA& fallback) {
    ColorRGBA components = fallback;
    if (color) color->getComponents(components.r, components.g, components.b, components.a);
    return components;
}

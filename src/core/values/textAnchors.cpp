#include "core/values/textAnchors.h"

BaseArray* textAnchorNames() {
    static BaseArray* const names =
        retain(Array("center_center"_S, "top_left"_S, "top_center"_S, "top_right"_S, "center_right"_S, "bottom_right"_S,
                     "bottom_center"_S, "bottom_left"_S, "center_left"_S));
    return names;
}

BaseArray* textAlignmentNames() {
    static BaseArray* const names = retain(Array("left"_S, "center"_S, "right"_S));
    return names;
}

#pragma once

#include "core/containers/BaseArray.h"

/// "center_center", then the eight places round it from "top_left" clockwise.
BaseArray* textAnchorNames();
/// "left", "center", "right".
BaseArray* textAlignmentNames();

#pragma once

#include "core/values/SmartEnum.h"

/// How content comes into a render group and leaves it.
NAMED_ENUM(VEFadeMode, U8,
           kNone,                // at once
           kCrossFade,           // the new fades in while the old fades out, in 0.4 s
           kFadeInThenFadeOut);  // the new fades in within 0.2 s; then the old fades out as fast

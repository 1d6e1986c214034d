#pragma once

#include "vectordataengine/styles/Style.h"

class BaseImage;

/// Rings of `BaseGeoPoint` in the style's colour, filling 96 x 96 pixels of a transparent image whose first row is the
/// northernmost. Null without a style. Needs no OpenGL: any thread may call it.
BaseImage* airspaceIconImage(BaseArray* polygons, VEStyleFactory::Style* style);

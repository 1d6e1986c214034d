#pragma once

#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"

class VectorEngineTextData;
struct VETextLook;

// The fonts and colours that the texts of render data get, at so many pixels for each point. For any thread.

VETextLook lookOf(const VectorEnginePointData& point, const VectorEnginePointData::Label& label, float scale);
VETextLook lookOf(const VectorEngineTextData& text, float scale);
uint32_t fontSizeOf(const VectorEngineStyledPolygonData::OutlineLabel& label, float scale);

/// For a worker: rasterises the glyphs that the elements of a tile's layer will need.
void prepareGlyphsFor(BaseArray* elements);

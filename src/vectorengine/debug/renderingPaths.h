#pragma once

#include <cstdint>

class BaseMutableString;
class BaseString;

// How the view's layers draw, as the debug buttons show and switch it. Belongs to the thread that draws.

/// Through the 2D functions of the vector engine; else on the canvas.
inline bool layersUseVectorEngine = false;
/// The view changes to the other way before its next frame.
inline bool layerModeSwitchRequested = false;

/// What a layer tells about itself whenever it has drawn its content.
struct LayerRenderingPath {
    enum Category : int32_t { KV, VERedirect, VEPartial, VEFull };

    BaseString* className = nullptr;
    Category category = KV;
};

/// The layers of one category that drew since the lists were cleared.
struct RenderingPathList {
    uint32_t count = 0;
    BaseMutableString* classNames = nullptr;  ///< each followed by ";"; null until the lists are created
};

void createRenderingPathLists();
void clearRenderingPathLists();
void recordLayerRenderingPath(const LayerRenderingPath& record);
const RenderingPathList& renderingPathList(LayerRenderingPath::Category category);

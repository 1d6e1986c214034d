/*
 * Keeps, for each category of rendering path, a count of the layers that drew and a text of their
 * class names. One array holds the lists, with the category's number as the index.
 */
#include "vectorengine/debug/renderingPaths.h"

#include <array>

#include "core/text/BaseMutableString.h"

namespace {

std::array<RenderingPathList, LayerRenderingPath::VEFull + 1> lists;

}  // namespace

void createRenderingPathLists() {
    // A list that has its string keeps it, so a repeated call changes nothing.
    for (RenderingPathList& list : lists)
        if (!list.classNames) list.classNames = makeRetained<BaseMutableString>().detach();
}

void clearRenderingPathLists() {
    for (RenderingPathList& list : lists) {
        list.count = 0;
        if (list.classNames) list.classNames->setLength(0);
    }
}

void recordLayerRenderingPath(const LayerRenderingPath& record) {
    RenderingPathList& list = lists[record.category];
    ++list.count;
    if (!list.classNames) return;
    list.classNames->appendString(record.className ? record.className : "#unk"_S);
    list.classNames->appendByte(';');
}

const RenderingPathList& renderingPathList(LayerRenderingPath::Category category) { return lists[category]; }

/*
 * Splits an encoded tile into its transform and the bytes of its sections, and decodes each
 * section further on demand. A section's header is read at once, its features on the first call of
 * `features`, and its outlines are derived from those. For the outlines, `writeOutline` follows
 * the flagged edges of a ring and `LineWriter` stores them as steps from point to point.
 */
#include "vectordata/loader/tables/VectorTileContent.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/logging/BaseException.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

using VectorTile::Line;
using VectorTile::PolyLine;

/// Writes lines from absolute positions.
class LineWriter {
public:
    struct Position {
        int64_t x = 0, y = 0;
    };

    // Unless a new line begins, `from` must be where the last edge ended: only the step from there
    // is stored.
    void addEdge(const Position& from, const Position& to) {
        if (!line_) {
            line_ = make<Line>();
            line_->x = make<DynamicArray<int>>();
            line_->y = make<DynamicArray<int>>();
            lines->addObject(line_);
            // The first step counts from zero and so holds the start itself. The edges (10,10) to
            // (10,20) to (30,20) give x 10, 0, 20 and y 10, 10, 0.
            addStep({}, from);
        }
        addStep(from, to);
    }
    void endLine() { line_ = nullptr; }

    BaseTypedArray<Line>* const lines = make<BaseTypedArray<Line>>();

private:
    void addStep(const Position& from, const Position& to) {
        line_->x->add(static_cast<int>(to.x - from.x));
        line_->y->add(static_cast<int>(to.y - from.y));
    }

    Line* line_ = nullptr;
};

/// A vertex's flag belongs to the edge that ends there.
void writeOutline(const Line* ring, LineWriter& writer) {
    const std::span<signed char> flags = valuesOf(ring->outline);
    const std::size_t count = flags.size();
    // Without exactly one flag for each vertex the ring has no outline.
    if (count == 0 || valuesOf(ring->x).size() != count || valuesOf(ring->y).size() != count) return;
    std::vector<LineWriter::Position> positions;
    ring->forEachVertex([&](int64_t x, int64_t y) { positions.push_back({x, y}); });

    // From behind a gap, so that a run across the ring's first vertex stays one line.
    const auto gap = static_cast<std::size_t>(std::ranges::find(flags, 0) - flags.begin());
    // With flags 1, 0, 1, 1 the gap is at 1, and the edges 1-2, 2-3 and 3-0 become one line.
    // Without a gap the walk begins at vertex 0 and returns to it.
    for (std::size_t i = gap; i < gap + count; ++i) {
        const std::size_t from = i % count, to = (i + 1) % count;
        if (flags[to])
            writer.addEdge(positions[from], positions[to]);
        else
            writer.endLine();
    }
    writer.endLine();
}

}  // namespace

VectorTileContent::VectorTileContent(BaseBuffer* encoded) {
    parseProtobufMessage(transform, encoded, [this](const ProtobufCallback& section) {
        // Sections stay where they are when a deque grows at its end.
        sections.emplace_back(BaseBuffer::bufferWithBytes(section.data, section.length));
        return false;
    });
    const VectorTile::Tile& tile = *transform;
    // One NaN or infinity among the four is enough to make the sum not finite.
    if (tile.face < 0 || tile.face > 5 || !std::isfinite(tile.x_offset + tile.y_offset + tile.x_scale + tile.y_scale))
        throwException("Tile lies on no face of the cube"_S);
}

VectorTileContent::Section::Section(BaseBuffer* encoded)
    : header(parseProtobufMessage<VectorTile::Section>(
          encoded, [](const ProtobufCallback& value) { return value.kind == ProtobufCallback::String; })),
      encoded_(encoded) {}

VectorTile::Section* VectorTileContent::Section::features() {
    return features_.get([this] { return parseProtobufMessage<VectorTile::Section>(encoded_); });
}

BaseArray* VectorTileContent::Section::outlines() {
    return outlines_.get([this] { return outlinePolylines(features()->polylines); });
}

// An area without flagged edges still gets a polyline, an empty one. The outlines thus keep the
// order and number of the areas, by which their attributes are found.
BaseArray* VectorTileContent::outlinePolylines(BaseArray* polylines) {
    auto* outlines = make<BaseArray>();
    for (const auto* area : ItemsOf<PolyLine>(polylines)) {
        BaseAutoreleaseInstance pool;
        LineWriter writer;
        for (const auto* ring : ItemsOf<Line>(area->lines)) writeOutline(ring, writer);
        auto* outline = make<PolyLine>();
        outline->lines = writer.lines;
        outlines->addObject(outline);
    }
    return outlines;
}

#pragma once

#include <polyclipping/clipper.hpp>

#include "core/objects/BaseObject.h"

/// Rings or lines whose points are whole numbers, for boolean operations. Immutable.
class ClipperPolygon final : public BaseObject {
public:
    /// What `booleanOperation` does; nothing set means the intersection of areas counted by the even-odd rule.
    enum Flag : uint32_t {
        Union = 1,
        KeepCollinear = 2,    ///< points on a straight line stay
        StrictlySimple = 4,   ///< no ring of the result touches itself
        ReverseResult = 8,    ///< rings run the other way round
        NonZeroFilling = 16,  ///< areas are what rings run round in total, not in turn
    };

    /// The first point of a closed ring is not repeated.
    ClipperPolygon(const ClipperLib::Path& path, bool isClosed) : paths(1, path), isClosed(isClosed) {}
    ClipperPolygon(ClipperLib::Paths paths, bool isClosed) : paths(std::move(paths)), isClosed(isClosed) {}

    /// Combines rings or lines with the areas of a clip, which may be null. The result is closed when the subject is.
    static ClipperPolygon* booleanOperation(ClipperPolygon* subject, ClipperPolygon* clip, uint32_t flags);

    /// Positive for counter-clockwise rings with y up.
    double area() const;
    bool hasPaths() const { return !paths.empty(); }
    /// Leaves the destination as it is when there is no path.
    void firstPath(ClipperLib::Path& destination) const;

    const ClipperLib::Paths paths;
    const bool isClosed;
};

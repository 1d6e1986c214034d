/*
 * Runs boolean operations through the Clipper library. booleanOperation passes its arguments to
 * combine, which sets up a new Clipper for each call, and wraps the resulting paths in a new
 * object. When the library throws, the error is logged and the result has no paths.
 */
#include "geography/polygons/ClipperPolygon.h"

#include "core/logging/log.h"
#include "core/objects/BaseAutoreleaseInstance.h"

namespace {

ClipperLib::Paths combine(const ClipperPolygon& subject, const ClipperPolygon* clip, uint32_t flags) {
    using namespace ClipperLib;
    Clipper clipper;
    clipper.PreserveCollinear(flags & ClipperPolygon::KeepCollinear);
    clipper.StrictlySimple(flags & ClipperPolygon::StrictlySimple);
    clipper.ReverseSolution(flags & ClipperPolygon::ReverseResult);
    clipper.AddPaths(subject.paths, ptSubject, subject.isClosed);
    if (clip) clipper.AddPaths(clip->paths, ptClip, true);

    const ClipType operation = flags & ClipperPolygon::Union ? ctUnion : ctIntersection;
    const PolyFillType filling = flags & ClipperPolygon::NonZeroFilling ? pftNonZero : pftEvenOdd;
    Paths result;
    if (subject.isClosed) {
        clipper.Execute(operation, result, filling, filling);
    } else {
        // Clipper returns open paths only through a tree and throws if asked for plain paths when
        // the subject has lines.
        PolyTree tree;
        clipper.Execute(operation, tree, filling, filling);
        OpenPathsFromPolyTree(tree, result);
    }
    return result;
}

}  // namespace

ClipperPolygon* ClipperPolygon::booleanOperation(ClipperPolygon* subject, ClipperPolygon* clip, uint32_t flags) {
    ClipperLib::Paths result;
    try {
        result = combine(*subject, clip, flags);
    } catch (const ClipperLib::clipperException& error) {
        logError("Clipping failed: %s", error.what());
    }
    return make<ClipperPolygon>(std::move(result), subject->isClosed);
}

double ClipperPolygon::area() const {
    double area = 0;
    // Areas are signed: in Clipper's results holes run against their outer ring, so a hole of 4 in
    // a square of 100 leaves 96.
    for (const ClipperLib::Path& path : paths) area += ClipperLib::Area(path);
    return area;
}

void ClipperPolygon::firstPath(ClipperLib::Path& destination) const {
    if (hasPaths()) destination = paths.front();
}

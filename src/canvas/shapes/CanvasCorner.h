#pragma once

#include <optional>

#include "canvas/shapes/CanvasArc.h"

inline ScreenPoint movedAlong(const ScreenPoint& point, const ScreenPoint& direction, float distance) {
    return {point.x + direction.x * distance, point.y + direction.y * distance};
}

/// The piece of an outline around one vertex: from the middle of the segment that arrives there to the middle of the
/// one that leaves. Outlines are drawn piece by piece. Offsets count to the left of the way.
struct CanvasCorner {
    using Neighbour = std::optional<ScreenPoint>;

    enum Shape {
        Nothing,
        Straight,  ///< a line from `entry` to `exit`: also the ends of an outline, and a way that turns right back
        LeftTurn,
        RightTurn,
    };

    /// The circle that rounds a turn off.
    struct Fillet {
        ScreenPoint centre;
        float radius;
        CanvasArc arc;
    };

    /// A neighbour that lies on the vertex counts as none.
    CanvasCorner(Neighbour previous, const ScreenPoint& vertex, Neighbour next);

    /// Where the lines at that offset from both halves of a turn meet.
    ScreenPoint mitre(float offset) const;
    /// Around the vertex on the outside of a turn.
    CanvasArc outerArc() const { return {heading + (shape == LeftTurn ? -90 : 90), turn}; }
    /// With a smaller radius where the halves are too short.
    Fillet fillet(float radius) const;

    Shape shape = Nothing;
    bool hasIncomingHalf = false;
    ScreenPoint entry, vertex, exit;      ///< without a half, its end is the vertex
    ScreenPoint entryNormal, exitNormal;  ///< of length 1, to the left
    double heading = 0;                   ///< of the incoming half, in degrees
    double turn = 0;                      ///< degrees to the left
};

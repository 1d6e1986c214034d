#pragma once

#include <functional>
#include <vector>

/// x goes right and y up.
struct Point {
    double x = 0, y = 0;
};

/// The point at that distance from the origin; the bearing is in degrees, clockwise from up.
Point polar(double distance, double bearing);

/// A part of the plane, known by how far each point lies outside it (negative inside). The distance may be too small,
/// never too large.
class Shape {
public:
    /// Nothing at all.
    Shape();
    explicit Shape(std::function<double(Point)> distance) : distance_(std::move(distance)) {}

    double distanceTo(Point point) const { return distance_(point); }

    Shape operator|(const Shape& other) const;  ///< both together
    Shape operator&(const Shape& other) const;  ///< what they share
    Shape operator-(const Shape& other) const;

    Shape grown(double margin) const;
    /// A line along the edge.
    Shape outline(double width) const;
    Shape at(Point place) const;
    Shape turned(double degreesClockwise) const;
    Shape scaled(double factor) const;
    /// Together with its mirror image left of the vertical axis.
    Shape mirrored() const;
    /// That many copies at equal angles around the origin.
    Shape around(int copies) const;

private:
    std::function<double(Point)> distance_;
};

// Those without points of their own are centred on the origin.

Shape disc(double radius);
Shape ring(double radius, double width);
/// The part of a ring from one bearing clockwise to another, with round ends.
Shape arc(double radius, double from, double to, double width);
Shape ellipse(double width, double height);
Shape box(double width, double height, double cornerRadius = 0);
/// All that lies above a height.
Shape above(double y);
/// Through the points, with round ends and joints.
Shape line(const std::vector<Point>& points, double width);
Shape polygon(const std::vector<Point>& corners);
/// With one corner up.
Shape regularPolygon(int corners, double radius);
Shape star(int tips, double outerRadius, double innerRadius);
/// Two strokes as in the letter X, whose ends lie that far from the middle.
Shape cross(double reach, double width);
/// As tall as `height`, with the dot below.
Shape exclamationMark(double height);
Shape questionMark(double height);

#pragma once

#include "core/geometry/BasePolygonT.h"

/// The outline of a rectangle whose corners are quarter circles; empty for a rectangle without area.
BasePolygonT<BasePointT<double>>* roundedRectPolygon(const BaseRectT<double>& rect, double radius);

/// Appends 8 points from one angle to another, both included, in degrees from the x towards the y axis.
void appendCircularArc(BasePolygonT<BasePointT<double>>* polygon, const BasePointT<double>& centre, double startAngle,
                       double endAngle, double radius);

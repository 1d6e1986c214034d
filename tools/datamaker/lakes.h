#pragma once

#include "datamaker/Shapefile.h"
#include "datamaker/databases.h"

struct Lakes {
    std::vector<Shape> major;  ///< those that Natural Earth has
    std::vector<Shape> minor;
};

/// Natural Earth has the great lakes as they are today, but few others. The shorelines of GSHHG are older and finer:
/// they add the small lakes, and give the middling ones a better shape.
Lakes readLakes(const Sources& sources);

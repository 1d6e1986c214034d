#pragma once

#include "geography/coordinates/CoordinateFormats.h"

/// Finds a position in a free text, as a user types or pastes it: angles in any common form and order, references to
/// the universal and military grids, and to a national grid, either the current format's or that of a country named in
/// front. A fault has a reason only when the text looks like a reference to a universal grid.
PositionReading matchPositionText(std::string_view text, CoordinatesFormat currentFormat);

#pragma once

/// The product that this library is built for, and the abbreviated id of its sources.
inline constexpr char buildName[] = "Pellaris/Pellaris-4.0.0-alpha-03";
inline constexpr char buildCommit[] = "4db5a75c31";

#pragma once

/// What hosts and peers are told of the build. Fixed texts: some compare them, and they say nothing of these sources.
inline constexpr char buildName[] = "Pellaris/Pellaris-4.0.0-alpha-03";
inline constexpr char buildCommit[] = "4db5a75c31";

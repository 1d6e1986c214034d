#pragma once

namespace platform {

/// Seconds since some fixed moment; never steps, and stands still while the machine sleeps.
double monotonicSeconds();

}  // namespace platform

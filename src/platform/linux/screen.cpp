#include "platform/screen.h"

namespace platform {

double screenDotsPerInch() { return 96; }

}  // namespace platform

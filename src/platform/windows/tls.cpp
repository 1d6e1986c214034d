#include "platform/tls.h"

namespace platform {

void keepTlsUntilTheEnd() {}  // TLS is part of the system there, which ends the threads first

}  // namespace platform

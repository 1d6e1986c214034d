#pragma once

namespace platform {

/// To be called before the first TLS connection. From then on connections may last as long as the process: no exit
/// handler takes the library down under the threads that use it, unless the host has used that library before.
void keepTlsUntilTheEnd();

}  // namespace platform

/*
 * Initialises OpenSSL without its exit handler, so that process exit doesn't clean it up.
 */
#include "platform/tls.h"

#include <openssl/crypto.h>

namespace platform {

void keepTlsUntilTheEnd() { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); }

}  // namespace platform

#pragma once

// The TLS side of the scripted HTTP server: a certificate made for this run, and the handshake.

#include <openssl/ssl.h>

namespace aiselkwin_tests {

// Made once for the whole run; the program's client is told to trust it.
SSL_CTX* server_tls();

} // namespace aiselkwin_tests

// openssl_port.h: what the TLS library needs of the firmware.
//
// The library keeps errors and random numbers for each host thread, and all kernel threads share
// one. So a call that waits for a socket, or computes for long, belongs in an outside call (see
// kits/kernel/outside.h), which has a host thread of its own:
//
//     outside_call([&] { length = SSL_read(session, buffer, size); });
//
// Short calls on memory buffers need none. The web server's connections work that way.
#pragma once

#include <openssl/bio.h>

// Before the first use. Further calls do nothing.
void openssl_port_init();

// A stream through one of the stack's sockets, for SSL_set_bio(). Closes the socket in the end if
// it is `owned`. Returns null when memory is short.
BIO *openssl_port_socket(int socket, bool owned);

// Prints the calling thread's error queue on the console, and clears it.
void openssl_port_print_errors();

// openssl_port.h: what the TLS library needs of the firmware.
//
// Its calls wait for the peer, and it keeps errors and random numbers for each host thread. So use
// it within outside calls (see kits/kernel/outside.h), where every thread has a host thread of its
// own:
//
//     outside_call([&] { length = SSL_read(session, buffer, size); });
#pragma once

#include <openssl/bio.h>

// Before the first use. Further calls do nothing.
void openssl_port_init();

// A stream through one of the stack's sockets, for SSL_set_bio(). Closes the socket in the end if
// it is `owned`. Returns null when memory is short.
BIO *openssl_port_socket(int socket, bool owned);

// Prints on the console, and forgets, what has gone wrong for the calling thread.
void openssl_port_print_errors();

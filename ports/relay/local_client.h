// local_client.h: who has connected to a socket of this program, on 127.0.0.1 or of the family
// AF_UNIX. `socket` is the accepted connection.
#pragma once

// Whether the client belongs to root or to the user who runs the printer.
bool local_client_is_trusted(int socket);
// Whether the client is this program itself. Only for sockets of the family AF_UNIX.
bool local_client_is_this_process(int socket);

// socket_table.h: the sockets by number, and the threads that wait for them.
#pragma once

#include "kits/tcpip/sockets/socket.h"

namespace tcpip {

// By number; null where a number is free.
const std::array<socket_ptr, TM_MAX_SOCKETS> &all_sockets();
socket_ptr find_socket(int number);
bool has_free_number();
// Gives it the lowest free number, and returns that. One must be free.
int enter_socket(socket_ptr entered);
// Frees its number. Threads that wait for it are woken.
void remove_socket(socket &removed);

// Keeps the error for the calling thread, and returns -1.
int fail_call(int error);

// Notes TM_CB_ events of a socket, for notify_socket_users(). Without events, only the threads that
// wait for the socket are woken, to look at it again. lwIP's callbacks may call this.
void report(socket &source, int events);
// Wakes the threads and runs the callbacks for what was reported.
void notify_socket_users();

// Waits for a report on one of the sockets. Returns false after the time-out.
bool wait_for_report(const tm_fd_set &sockets, std::uint32_t ticks);

}  // namespace tcpip

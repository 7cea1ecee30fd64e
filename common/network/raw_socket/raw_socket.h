// raw_socket.h: sockets for whole Ethernet frames of one EtherType, such as EAPOL, beside the
// TCP/IP stack.
//
// Any thread may call.
#pragma once

#include <bitset>
#include <cstdint>
#include <span>
#include <string_view>

#include "common/base/bytes/byte_reader.h"
#include "common/base/memory/memory.h"
#include "common/network/raw_socket/raw_frame_queue.h"

constexpr int MAX_RAWSOCKETS = 30;

// May be called more than once.
void raw_socket_init();

// --- for users

// Returns the lowest free socket, or -1.
int raw_socket_open(std::uint16_t ethertype);
// Releases the frames that weren't read. Returns 0.
int raw_socket_close(int socket);

// Binds the socket to a registered interface. Returns 0, or -1 when there is none of that name; a
// socket that was bound before stays so, and that gives 0. An unbound socket receives from all
// interfaces and sends on the first, but can't send once all three are registered.
int raw_socket_setsockopt(int socket, std::string_view interface_name);

// Sends a copy of the frame, which includes its header. Returns its length, or -1.
int raw_socket_send(int socket, byte_span frame);
// Waits for a frame and returns its length. -1: the wait was ended, or the frame didn't fit the
// buffer and is lost.
int raw_socket_recv(int socket, std::span<std::uint8_t> buffer);

using raw_socket_set = std::bitset<MAX_RAWSOCKETS>;
// Waits until a socket is ready, leaves only those in the sets, and returns how many the two hold
// together: 0 after the time-out or a wake-up. An open socket is always writable. A set may be
// null.
int raw_socket_select(raw_socket_set *readable, raw_socket_set *writable, std::uint32_t timeout_ms);
// Ends a waiting select or receive.
void raw_socket_select_wakeup();

// --- for interfaces

// Sends a frame on the interface. Returns a negative number when that fails.
using raw_socket_send_func = int (*)(int registration, mem_owner<std::uint8_t> frame, int length);

// Registers an interface. Only the first 10 characters of its name count. Returns the registration,
// or -1 when all three are taken.
int raw_socket_register_protocol(const char *interface_name, raw_socket_send_func send);
bool raw_socket_is_registered(int registration);

// Whether there is a socket for this frame, which the interface has received.
bool raw_socket_wants_frame(int registration, byte_span frame);
// Gives the frame to that socket. Returns 0 when it has taken the frame over, and -1 when the
// caller keeps it: no socket wants it, or the socket's queue is full.
int raw_socket_deliver(int registration, const raw_frame &frame);

// interface.h: the stack's Ethernet interfaces, and what it expects of their drivers.
//
// Each interface needs a receive thread, which calls tfWaitReceiveInterface() and tfRecvInterface()
// in turn for ever. All callbacks of ipv4.h and ipv6.h run there, one at a time and in order, never
// within the call that caused them. They may wait, and may call the stack.
#pragma once

#include <cstdint>

#include "kits/tcpip/address.h"
#include "kits/tcpip/tcpip.h"

struct tm_interface;
struct tm_driver_buffer;

// The requests to a driver's `ioctl`, one at a time. The stack itself makes the first two.
constexpr int TM_DEV_SEND_COMPLETE = 0x0001;   // call tcpip_send_complete() for what has been sent
constexpr int TM_DEV_SET_MCAST_LIST = 0x0800;  // `option`: `length` addresses of 6 bytes
constexpr int TM_DEV_RECV_OFFLOAD = 0x2000;    // `option`: takes 16 bits, the driver's capabilities

// Each entry returns 0, or -1 for a failure. They may wait for locks.
struct tm_driver {
    int (*open)(tm_interface *);
    int (*close)(tm_interface *);
    // A whole frame without its checksum (`last` is always 1). It lies in memory that devices can
    // reach and stays there until tcpip_send_complete(). At most 32 are outstanding. After a
    // failure the frame is lost, and no completion is expected.
    int (*send)(tm_interface *, std::uint8_t *frame, int length, int last);
    // The next received frame. The stack frees `buffer`, if there is one, and ignores `offload`.
    int (*recv)(tm_interface *, std::uint8_t **frame, int *length, tm_driver_buffer **buffer,
                std::uint16_t *offload);
    int (*ioctl)(tm_interface *, int request, void *option, int length);
    int (*get_phys_addr)(tm_interface *, std::uint8_t *six_bytes);
};

// Adds an interface, closed. Returns null when the name is taken (TM_EALREADY) or the stack hasn't
// started (TM_ENETDOWN). `error` takes the result, and may be null. Indexes count up from 2.
// Interfaces are never removed.
tm_interface *tfAddInterface(const char *name, const tm_driver &driver, int *error);

// Opens the driver, unless it is open, and takes its MAC address. TM_ENETDOWN when the driver
// fails. The interface has no IPv4 address until tfFinishOpenInterface().
int tfOpenInterface(tm_interface *interface);
// Stops the address clients and the conflict detection without reports, removes all addresses and
// closes the driver. Closing a closed interface succeeds.
int tcpip_close_interface(tm_interface *interface);
bool tcpip_interface_is_open(const tm_interface *interface);

// --- lookups; null or 0 when there is no such interface

tm_interface *tcpip_find_interface(const char *name);
tm_interface *tcpip_interface_by_index(unsigned index);
unsigned tfIfNameToIndex(const char *name);
const char *tfIfIndexToName(unsigned index);
unsigned tcpip_interface_index(const tm_interface *interface);
// The address that the driver gave at the last open.
tm_mac_addr tcpip_interface_mac(const tm_interface *interface);

// A word that belongs to whoever added the interface.
void tcpip_set_interface_word(tm_interface *interface, std::uintptr_t word);
std::uintptr_t tcpip_interface_word(const tm_interface *interface);

// Passes a request to the driver. TM_EINVAL when that fails, TM_ENETDOWN while the interface is
// closed.
int tfIoctlInterface(tm_interface *interface, int request, void *option, int length);

// --- the receive thread

// Waits until the driver has announced a frame, or the stack has other work for this thread.
void tfWaitReceiveInterface(tm_interface *interface);
// Takes one announced frame from the driver, and runs the callbacks that are due.
void tfRecvInterface(tm_interface *interface);

// --- for drivers: these never wait and never call a driver, so they may be called under any lock
// and from an interrupt handler. A null interface is ignored.

// The driver holds `frames` more frames, which the receive thread can take with `recv`.
void tcpip_notify_recv_isr(tm_interface *interface, int frames);
// Frames have left. If others wait for room, the receive thread asks for TM_DEV_SEND_COMPLETE.
void tcpip_notify_sent_isr(tm_interface *interface);
// The driver is done with the oldest frame that it was given to send.
void tcpip_send_complete(tm_interface *interface);

constexpr int TM_DRIVER_BUFFER_SIZE = 1536;
// A receive buffer that devices can reach, aligned to 32 bytes; null when none is left or `length`
// is too large. Works before the stack has started.
std::uint8_t *tcpip_get_driver_buffer(tm_driver_buffer **buffer, int length);
void tcpip_free_driver_buffer(tm_driver_buffer *buffer);

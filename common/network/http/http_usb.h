// http_usb.h: HTTP and IPP over the USB device port.
//
// The USB side hands each of its channels to the web server, which serves it in a thread of its own
// for as long as the printer runs. A channel can't be closed: after a bad request or a time-out the
// server discards what the host still sends, and then expects a new request.
#pragma once

#include <cstdint>

#include "common/devices/usb/usb_device.h"

struct http_usb_channel {
    usb_interface_id interface;  // usb_id_http, or one of the usb_id_ipp_ numbers
    void *handle;                // for the two functions
    // Returns the number of bytes as soon as there are any, 0 when the time ran out, or a negative
    // value when the transfer was cancelled (bus reset, cable pulled), which aborts the request.
    int (*read)(void *handle, void *buffer, std::uint32_t size, std::uint32_t timeout_ticks);
    // Takes over the buffer, which comes from mem_malloc(), even when it fails. Waits for a slow
    // host. Returns a negative value when the host has gone or has stopped reading.
    int (*write)(void *handle, void *buffer, std::uint32_t size);
};

// Begins to serve a channel; called once for each. May be called during start-up, also before
// http_init().
void http_usb_serve(const http_usb_channel &channel);

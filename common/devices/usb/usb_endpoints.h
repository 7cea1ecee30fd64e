// usb_endpoints.h: the data of the interfaces. Each OUT endpoint has a buffer of one packet. The
// host gets NAK until a reader has emptied it, which is the flow control of the whole print path.
#pragma once

#include "common/devices/usb/usb_dc.h"
#include "common/devices/usb/usb_device.h"
#include "common/system/pipes/connect_mgr.h"

// --- these take usb_lock() themselves

// Gives the interface's data to the connection manager.
IOReg *usb_dev_create_pipe(usb_handle handle, pipe_type type);
// Like usb_dev_intf_write(), on the interrupt endpoint.
int usb_dev_intf_write_status(usb_handle handle, void *buffer, std::uint32_t size,
                              std::uint32_t timeout);

// --- the caller holds usb_lock()

// The service of endpoints 1 to 15: a transfer has ended.
void usb_dev_bulk_service(const usb_dc_event &event);

// The host selects an interface's setting, or leaves it. Data that has arrived for a pipe is kept.
void usb_dev_init_intf_endpoints(usb_intf_details_t &setting, std::uint16_t bulk_max_packet);
void usb_dev_deinit_intf_endpoints(usb_intf_details_t &setting);

// Another program of the host has taken an interface that has a pipe: what has arrived is still
// read, and then the stream ends. Ignores the web server's interfaces.
void usb_dev_end_stream(const usb_intf_details_t &setting);
// Another program has taken an interface of the web server: drops the request of the one before,
// and its answer. Ignores interfaces that have a pipe.
void usb_dev_drop_web_request(usb_intf_details_t &setting);
// Drops what hasn't been read or sent, and ends the stream for the interface's reader.
void usb_dev_reset_intf(usb_intf_details_t &setting);
// The host has gone, or has reset the bus: deselects all interfaces and ends their streams. What
// has arrived for a pipe is still read; everything else is dropped.
void usb_dev_cancel_all();

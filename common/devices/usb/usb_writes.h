// usb_writes.h: a queue of writes for each IN endpoint.
#pragma once

#include "common/base/memory/memory.h"
#include "common/devices/usb/usb_dc.h"
#include "common/devices/usb/usb_device.h"

// --- these take usb_lock() themselves

// Returns the length, or an error as usb_dev_intf_write() does.
int usb2write(mem_owner<std::uint8_t> buffer, std::uint32_t length, std::uint32_t timeout,
              unsigned endpointNum);
// Returns false when the host hasn't taken all writes within `timeout` ticks.
bool usb_dev_wait_until_sent(unsigned endpoint, std::uint32_t timeout);
// Drops the writes whose time is over.
void usb_dev_write_watchdog();

// --- the caller holds usb_lock()

// `no_zero_length` as in usb_intf_config_t.
void usb_dev_enable_in(unsigned endpoint, std::uint16_t max_packet, usb_endpoint_type type,
                       bool no_zero_length);
// Also drops the endpoint's writes.
void usb_dev_disable_in(unsigned endpoint);
// A transfer of the endpoint has ended: starts the next.
void usb_dev_chunk_was_sent(unsigned endpoint);
// Drops the endpoint's writes.
void usb_dev_flush_in(unsigned endpoint);
// Whether an interface has writes that the host hasn't taken.
bool usb_dev_intf_has_in_data(std::uint16_t id);

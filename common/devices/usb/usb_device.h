// usb_device.h: the USB device port, with its interfaces for printing, scanning, HTTP and IPP. Any
// thread may call. See docs/usb.md.
#pragma once

#include <cstdint>

struct Observer_t;
struct Subject_t;

// The device comes onto the bus once all services have started. Returns 0 or -1.
int usb_device_init();

// Put the device on the bus, and take it off. They return 0, or -1 when there is no controller.
int usb_dev_start();
int usb_dev_stop();

bool usb_dev_cable_connected();

// --- settings, which hold from the next start on. The functions return 0, or -1 for a value that
// doesn't exist or couldn't be stored.

enum usb_speed_setting : std::uint8_t { USB_SPEED_HIGH1, USB_SPEED_FULL1 };

// `speed` is a usb_speed_setting.
int usb_device_get_speed(std::uint8_t *speed);
int usb_device_set_speed(std::uint8_t speed);
// 1 or 0: whether the port offers IPP. Also fails on a machine without a network.
int usb_ippdevice_set_enable(const std::uint32_t *enable);

// --- events. Observers are called in the device thread, or by usb_dev_stop(). They read the event
// and its value with the getters.

constexpr std::uint32_t USB_DEV_SUBJECT_EVENT_ID = 0x19221923;

enum usb_dev_event : std::uint8_t {
    usb_event_unplugged = 1,
    usb_event_plugged,
    usb_event_address_set,  // the value is the address
    usb_event_configured_again,
    usb_event_interface_set,  // the value is its number
    // The values of the next three have the descriptor's type in bits 8 to 15.
    usb_event_device_descriptor_read,
    usb_event_configuration_descriptor_read,
    usb_event_os_string_read,
};

void usb_dev_attach_observer(Observer_t *observer);
void usb_dev_detach_observer(Observer_t *observer);
usb_dev_event usb_dev_get_event(const Subject_t *subject);
std::uint32_t usb_dev_get_value(const Subject_t *subject);

// --- the interfaces

enum usb_interface_id : std::uint8_t {
    usb_id_printer = 0,
    usb_id_scan = 1,
    usb_id_http = 2,
    usb_id_ipp_a = 7,  // the alternate settings of those three
    usb_id_ipp_b = 8,
    usb_id_ipp_d = 10,
};

using usb_handle = struct usb_intf_details_t *;

// What the calls below return when they fail.
constexpr int CONIO_CONERR = -2;  // no host, or the transfer was cancelled
constexpr int usb_timed_out = -3;

// Take usb_id_http, and one of the usb_id_ipp_ numbers. Null for another id, and for an interface
// that the port doesn't offer.
usb_handle usb_http_get_handle(unsigned id);
usb_handle usb_ipp_get_handle(unsigned id);

// Returns the number of bytes when the buffer is full, after a short packet that isn't empty, or
// when the host has paused for `timeout` ticks. With a time-out of 0 and no data the result is 0.
// One reader at a time for each interface.
int usb_dev_intf_read(usb_handle handle, void *buffer, std::uint32_t size, std::uint32_t timeout);
// Queues the buffer, which comes from mem_malloc() and is the port's from now on, and returns its
// size. If the host hasn't taken it within `timeout` ticks (0: no limit), the next write to the
// endpoint drops it, or a check every five minutes. Null and a size of 0 stall the endpoint.
int usb_dev_intf_write(usb_handle handle, void *buffer, std::uint32_t size, std::uint32_t timeout);
// The same for an answer to what was read, piece by piece: waits until the host has taken the
// pieces before. When it doesn't do so within `timeout` ticks, or the host that asked has gone, the
// call fails, and the rest of the answer is dropped.
int usb_dev_intf_answer(usb_handle handle, void *buffer, std::uint32_t size, std::uint32_t timeout);
// Like usb_dev_intf_write(), on the scan interface's interrupt endpoint.
int usb_scan_write_status(void *buffer, std::uint32_t size, std::uint32_t timeout);

// --- higher layers define these

// Whether the machine has a network, and so a web server.
bool usb_device_offers_http();
// Registers two service commands that try the port with a large transfer (see docs/acl.md).
void usb_register_acl_commands();
constexpr std::uint16_t acl_test_out = 0xF001;  // to the printer
constexpr std::uint16_t acl_test_in = 0xF002;   // from the printer

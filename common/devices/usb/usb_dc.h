// usb_dc.h: the driver of the USB device controller: registers, transfers, and the events of the
// bus.
//
// The caller holds usb_lock(), and so do the services when they are called.
#pragma once

#include <cstdint>
#include <span>

#include "common/devices/interrupt/irq.h"
#include "common/devices/usb/usb_protocol.h"
#include "kits/board/cpu.h"

constexpr unsigned usb_dc_endpoints = 16;
// Buffers begin a cache line, since the cache is cleaned and invalidated by whole lines.
constexpr std::uint32_t usb_dc_alignment = cpu_cache_line_size;
inline bool usb_dc_is_aligned(const void *buffer)
{
    return reinterpret_cast<std::uintptr_t>(buffer) % usb_dc_alignment == 0;
}

enum usb_direction : std::uint8_t { usb_out, usb_in };
enum usb_endpoint_type : std::uint8_t { usb_control, usb_isochronous, usb_bulk, usb_interrupt };

constexpr usb_direction usb_direction_of(unsigned endpoint_address)
{
    return endpoint_address & usb_address_in ? usb_in : usb_out;
}

enum usb_dc_result : std::uint8_t {
    usb_dc_ok = 0,
    usb_dc_no_free_xd = 3,  // too many transfers wait
    usb_dc_bad_component = 130,
    usb_dc_no_service = 131,
    usb_dc_service_exists = 132,
    usb_dc_bad_device = 139,
    usb_dc_send_failed = 147,
    usb_dc_receive_failed = 148,
    usb_dc_init_busy = 149,
    usb_dc_deinit_busy = 150,
};

// Resets and configures the controller, and attaches the handler. The device isn't on the bus yet.
// There is only device 0.
usb_dc_result usb_dc_open(unsigned device_number, irq_handler_t handler);
// The controller's interrupt number.
unsigned usb_dc_irq();
// Attaches the handler of usb_dc_open() again, in place of a wake-up handler.
void usb_dc_take_irq_back();
// Puts the device on the bus, or takes it off.
void usb_dc_set_running(bool is_running);
// Does what the controller's interrupt asks for, and calls the services.
void usb_dc_isr();

// --- services. Types 1 to 15 are the completions of those endpoints.

enum usb_service_type : std::uint8_t {
    USB_SERVICE_EPO = 0,  // endpoint 0: a setup packet, or the end of a transfer
    USB_SERVICE_BUS_RESET = 16,
    USB_SERVICE_SUSPEND = 17,  // a change of the port has shown it suspended
    USB_SERVICE_RESUME = 19,
    USB_SERVICE_SLEEP_IRQ = 20,        // the suspend interrupt
    USB_SERVICE_SPEED_DETECTION = 21,  // `length`: the speed
    USB_SERVICE_NAK = 24,              // `length`: the IN endpoints' bits
    usb_service_types,
};

enum usb_bus_speed : std::uint8_t { usb_full_speed = 0, usb_high_speed = 2 };

struct usb_dc_event {
    std::uint8_t type;  // a usb_service_type, or an endpoint

    // For an endpoint: a setup packet has come, which usb_dc_read_setup() gets, or else a transfer
    // has ended.
    bool is_setup = false;
    usb_direction direction = usb_out;
    const void *buffer = nullptr;
    std::uint32_t length = 0;  // the bytes that were moved, or as the type says
    std::uint8_t errors = 0;   // the token_errors of usb_registers.h; 0: none
};

using usb_dc_service = void (*)(const usb_dc_event &event);

// Each type has one service.
usb_dc_result usb_dc_add_service(std::uint8_t type, usb_dc_service service);
// Calls the service of the event's type.
usb_dc_result usb_dc_notify_service(const usb_dc_event &event);

// --- status

enum usb_device_state : std::uint16_t {
    usb_state_configured = 0,
    usb_state_addressed = 1,
    usb_state_default = 2,
    usb_state_powered = 3,
    usb_state_suspended = 128,
    usb_state_initial = 255,
};

enum usb_status_component : std::uint8_t {
    usb_status_device_state = 1,  // a usb_device_state
    usb_status_address = 3,
    usb_status_configuration = 4,
    usb_status_frame_count = 5,
    usb_status_device = 6,  // bit 0: self-powered; bit 1: remote wake-up
    // These four can only be set. The value counts for the test mode alone: it is the wIndex of the
    // host's request.
    usb_status_test_mode = 7,
    usb_status_force_full_speed = 8,
    usb_status_phy_low_power = 9,
    usb_status_allow_high_speed = 10,
    usb_status_halt = 0x10,  // with an endpoint's address: 1 while that is halted
};

usb_dc_result usb_dc_get_status(std::uint8_t component, std::uint16_t *value);
usb_dc_result usb_dc_set_status(std::uint8_t component, std::uint16_t value);

// --- endpoints

// `no_zero_length`: a transfer of whole packets isn't followed by an empty one. An endpoint that
// has a transfer is refused, here and by the next.
usb_dc_result usb_dc_init_ep(unsigned endpoint, std::uint16_t max_packet, usb_direction direction,
                             usb_endpoint_type type, bool no_zero_length);
usb_dc_result usb_dc_deinit_ep(unsigned endpoint, usb_direction direction);
bool usb_dc_ep_is_enabled(unsigned endpoint, usb_direction direction);
void usb_dc_set_zlt(unsigned endpoint, bool no_zero_length);  // of the IN direction
// Endpoint 0 stalls in both directions, until the next setup packet.
void usb_dc_stall_ep(unsigned endpoint, usb_direction direction);
// The next packet is a DATA0.
void usb_dc_reset_toggle(unsigned endpoint, usb_direction direction);
void usb_dc_read_setup(unsigned endpoint, std::span<std::uint8_t, 8> packet);

// --- transfers. The buffer belongs to the controller until the endpoint's service is called, or
// the transfer is cancelled. An endpoint's transfers are carried out one after the other.

usb_dc_result usb_dc_send(unsigned endpoint, const void *buffer, std::uint32_t length);
// The buffer has whole cache lines (see usb_dc_alignment).
usb_dc_result usb_dc_recv(unsigned endpoint, void *buffer, std::uint32_t length);

// Ends all of the endpoint's transfers, also those that have completed unnoticed, without calling
// the service. Returns how many bytes they have moved.
std::uint32_t usb_dc_cancel_transfer(unsigned endpoint, usb_direction direction);

// Has all endpoints but 0 answer with NAK. Their transfers go on later where they were stopped.
void usb_dc_park_transfers();
void usb_dc_resubmit_parked();

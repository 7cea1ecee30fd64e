// usb_host_parts.h: the records that the sources of the USB host stack share.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "kits/kernel/kernel.h"
#include "kits/usb_host/usb_host.h"
#include "machine/usb/host_port.h"

struct rtu_device {
    std::vector<std::uint8_t> device_descriptor, configuration;
    std::map<rtu_device_callback, void *> client_data;
    std::vector<rtu_device_callback> callbacks;  // to call when it goes
    void (*woken)() = nullptr;
    bool is_configured = false;
    bool is_there = true;
};

// Runs `service` as an interrupt of the host controller, in which threads may be woken.
void usb_host_interrupt(std::function<void()> service);

// Set in bmRequestType and in an endpoint's address when the data goes to the host.
constexpr std::uint8_t usb_host_from_device = 0x80;

// A control transfer with the only device. Returns the bytes transferred or an error.
int usb_host_control(std::uint8_t bmRequestType, std::uint8_t bRequest, std::uint16_t wValue,
                     std::uint16_t wIndex, std::uint16_t wLength, void *data);

// The error for the end of a transfer; 0 when it is done.
int usb_host_error(machine::usb_status status);

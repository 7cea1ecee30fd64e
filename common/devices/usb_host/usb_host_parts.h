// usb_host_parts.h: what the sources of the USB host port share.
#pragma once

#include <cstdint>

struct usb_host_config_t;
struct rtu_device;
struct rtu_config_descriptor;
struct rtu_device_descriptor;

// The configuration that the port was started with.
const usb_host_config_t &usb_host_config();

// The Wi-Fi class driver's part when a device comes or goes. `event` is an rtu_device_event.
void usb_wlan_device_callback(rtu_device *device, std::uint8_t event);

// Show the descriptors in the log.
void usb_dump_device(const rtu_device_descriptor &device);
void usb_dump_configuration(const rtu_config_descriptor &config);

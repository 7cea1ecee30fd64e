// usb_host_parts.h: what the sources of the USB host port share.
#pragma once

#include <cstdint>

struct usb_host_config_t;
struct rtu_device;
struct rtu_config_descriptor;
struct rtu_device_descriptor;

// The configuration that the port was started with.
const usb_host_config_t &usb_host_config();

// Registers, from the base of their host, and bits.
constexpr std::uint32_t usbcmd = 0x40, usbcmd_run = 1 << 0, usbcmd_schedules = 3 << 4;
constexpr std::uint32_t usbsts = 0x44, usbsts_halted = 1 << 12;
// The USB host stack (kits/usb_host/devices.cpp) writes this one too, and keeps its test bits.
constexpr std::uint32_t portsc1 = 0x84, portsc1_force_resume = 1 << 6, portsc1_suspend = 1 << 7;
constexpr unsigned portsc1_test_shift = 16;  // four bits

// The Wi-Fi class driver's part when a device comes or goes. `event` is an rtu_device_event.
void usb_wlan_device_callback(rtu_device *device, std::uint8_t event);

// Show the descriptors in the log.
void usb_dump_device(const rtu_device_descriptor &device);
void usb_dump_configuration(const rtu_config_descriptor &config);

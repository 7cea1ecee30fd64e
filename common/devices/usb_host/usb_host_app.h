// usb_host_app.h: the printer's USB host port, and the events on it.
//
// An event is a subject (see common/base/observer/observer.h): its observers are called in the host
// stack's thread, and read it with the getters.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"

struct rtu_device;

// Starts the host stack, and registers the commands "usb". Returns 0. Register the transports of
// usb_wlan.h before.
int usb_host_app_init();

constexpr std::uint32_t USB_HOST_EVENT_ID = 0x8888;

// The host stack reports devices only.
enum usb_host_event_t : std::uint8_t {
    USB_HOST_EVENT_HUB,
    USB_HOST_EVENT_DEVICE,
    USB_HOST_EVENT_ROOT_HUB,
    USB_HOST_EVENT_OVER_CURRENT,
    USB_HOST_EVENT_SETUP_FAILED,
};

enum usb_host_sub_event_t : std::uint8_t { USB_HOST_ATTACHED, USB_HOST_REMOVED };

struct usb_host_event_data_t : Subject_t {
    std::uint8_t event;      // a usb_host_event_t
    std::uint8_t sub_event;  // a usb_host_sub_event_t
    rtu_device *device;
    // For a device that was attached, bit 24 of the port's register, whose meaning isn't known;
    // else 0.
    std::uint8_t value;
};

void usb_host_attach_observer(Observer_t *observer);
void usb_host_detach_observer(Observer_t *observer);

std::uint8_t usb_host_event_get_event(const Subject_t *subject);
std::uint8_t usb_host_event_get_sub_event(const Subject_t *subject);
rtu_device *usb_host_event_get_device(const Subject_t *subject);
std::uint8_t usb_host_event_get_value(const Subject_t *subject);

// --- what the host stack tells

void usb_host_events_init();
void usb_host_device_attached(rtu_device *device);
void usb_host_device_removed(rtu_device *device);

// --- the port's registers

// Suspend and resume the port of a host, and log that. Hosts are numbered from 0.
void usb_host_suspend_host(unsigned host);
void usb_host_resume_host(unsigned host);

void usb_host_register_commands();

// usb_device_private.h: what the files of the device layer share.
//
// One lock guards the controller's driver, the registry and all endpoints. The device thread holds
// it while it serves an interrupt; readers release it while they wait.
#pragma once

#include "common/devices/usb/usb_dc.h"
#include "common/devices/usb/usb_device.h"

struct tx_mutex;

tx_mutex &usb_lock();

void usb_dev_notify(usb_dev_event event, std::uint32_t value);
// The device leaves the bus for a second. Doesn't wait.
void usb_dev_request_bus_restart();

// --- usb_control.cpp: endpoint 0, and the services for what happens on the bus

void usb_dev_ep0_service(const usb_dc_event &event);
void usb_dev_bus_reset_service(const usb_dc_event &event);
void usb_dev_speed_service(const usb_dc_event &event);
// Allows high speed on the bus, or not, as the setting says.
void usb_dev_apply_speed_choice();

// --- usb_functions.cpp

// Describes the device, and adds its interfaces.
void usb_device_configure();
// The speed setting as it was at the start.
bool usb_device_forces_full_speed();

// --- for the power driver. Each request returns when the device thread has followed.

void usb_dev_pwr_init();
// False while the driver is at the lowest power level, or on the way there or back.
bool usbd_pwr_level_not_lowest();

// The device stays on the bus, but answers with NAK; the thread serves nothing.
void usb_dev_request_nak_mode();
void usb_dev_request_nak_exit();
// Like usb_dev_request_nak_exit(), but for an interrupt handler: doesn't wait.
void usb_dev_nak_wake();
void usb_dev_request_turn_off();
void usb_dev_request_turn_on();

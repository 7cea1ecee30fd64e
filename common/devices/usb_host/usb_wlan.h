// usb_wlan.h: the class driver of the Wi-Fi module on the USB host port. It finds out which module
// has come, opens its pipes and keeps account of its transfers.
//
// A family of modules differs by its transport, which is registered before the port starts:
//
//     attached   pipes open, completion thread running ─ start()
//     a transfer has ended                             ─ complete(), in the completion thread
//     detached   stop() ─ transfers cancelled, completion thread ended, pipes closed ─ removed()
//
// Pipe 0 is the control pipe; the others are numbered as the transport lists them, from 1.
#pragma once

#include <cstdint>
#include <span>

#include "kits/usb_host/usb_host.h"

enum wifi_chip_type_t : std::uint32_t {
    WIFI_CHIP_NONE,
    WIFI_CHIP_W5J2,
    WIFI_CHIP_ARVO2100,
};
// The module that came last, even when it has gone since.
wifi_chip_type_t wifi_usb_get_chip_type();

// The modules that have these chips.
enum wlan_card_type : std::uint16_t {
    WLAN_CARD_OTHER = 0,
    WLAN_CARD_W5J2 = 1,
    WLAN_CARD_W5J6 = 2,
    WLAN_CARD_ARVO2100 = 17,
};

struct wlan_pipe_plan {
    std::uint8_t endpoint;
    rtu_direction direction;
    std::uint8_t max_pending;
};

struct wlan_transport {
    wifi_chip_type_t chip;
    const char *thread_name;  // of the completion thread
    std::span<const wlan_pipe_plan> pipes;
    // Whose packet size wlan_transfer_length() goes by. 0 for a transport that doesn't call that.
    std::uint8_t packet_size_pipe = 0;

    // In the host stack's thread, which may wait: load the firmware, start the driver. Returns 0 or
    // an error, which is ignored: stop() and removed() are called either way.
    int (*start)(wlan_card_type card_type);
    // `context` is what the transfer was started with. The message is freed afterwards.
    void (*complete)(const rtu_message &message, unsigned pipe, void *context);
    // The module is gone: let nobody wait for it, and start no more transfers.
    void (*stop)();
    void (*removed)();

    // Around a suspended port; either may be null. suspend() may refuse with -1.
    int (*suspend)();
    void (*resume)();
};
// The record must stay. The first one for a chip counts, so that a test can bring its own.
void wlan_register_transport(const wlan_transport &transport);

// --- for transports and drivers. Transfers fail with -1 when no module is there.

// Starts a transfer, whose end complete() gets. One that never ends is cancelled after ten seconds,
// if it goes out or if a later one of its pipe has ended. Returns 0 or -1.
int wlan_start_transfer(unsigned pipe, void *buffer, std::uint32_t length, void *context);
// Transfers and waits, at most `time_limit_ms`. Stores the bytes transferred, 0 after a failure.
// Returns 0 or -1.
int wlan_bulk_msg(unsigned pipe, void *buffer, std::uint32_t length, std::uint32_t *actual,
                  std::uint32_t time_limit_ms);
// A request on the control pipe. Returns the bytes transferred or a negative error.
int wlan_control_msg(std::uint8_t request_type, std::uint8_t request, std::uint16_t value,
                     std::uint16_t index, void *data, std::uint16_t length);
// One byte more for whole packets, so that no transfer needs an empty packet at its end.
std::uint32_t wlan_transfer_length(std::uint32_t length);
// For complete(), when a read has failed. Returns true once for each pipe after the port was
// suspended: that was the reason then, and the read is to be started again.
bool wlan_pipe_was_suspended(unsigned pipe);

// --- power

// Suspends the port. `woken` is called when the module wakes it, in the completion thread; without
// it the port is resumed then. Returns 0, or -1 when the module's driver refuses.
int wlan_usb_suspend(void (*woken)());
void wlan_usb_resume();

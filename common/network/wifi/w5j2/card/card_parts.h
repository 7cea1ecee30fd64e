// card_parts.h: what the sources of the card share.
#pragma once

#include "common/network/wifi/w5j2/card/card.h"

// --- transfers

// Submits the USB reads that take what the module sends.
void wlan_usb_rx_init();

// --- requests

// Whoever waits for a request: whether it is done, and the dlan_status that it got.
struct dlan_waiter {
    bool is_done = false;
    int status = 0;
};
// Creates the lock, the semaphore and the event flags of requests, at the first start.
void wosl_create_requests();
// The scan has reported, or never will: the next one may start.
void wosl_end_scan();
// Host sleep has begun or ended.
void wosl_note_host_sleep(bool is_active);
// Another module has come, which is awake, whatever the last one did.
void wosl_forget_sleep();

// --- the station comes back to a network that it has lost

// Starts the thread that brings it back.
void wosl_create_reassociation();
// Has it try after this time, if dlan_interface::reassoc_required is still set then.
void wosl_start_reassociation(std::uint32_t ms);
void wosl_stop_reassociation();

// --- frames

// w5j2_driver::send. Always returns 0, since the frame comes back with wifi_intf_tx_done() even
// when it is dropped.
int wosl_hard_start_xmit(std::uint8_t vif, std::uint8_t *frame, int length, void *context);

// card_parts.h: what the sources of the card share.
#pragma once

#include "common/network/wifi/w5j2/card/card.h"

// --- transfers

// Reads wait for the module's transfers from here on.
void wlan_usb_rx_init();

// --- requests

struct dlan_waiter {
    bool is_done = false;
    int status = 0;
};
// Creates what requests wait with, at the first start.
void wosl_create_requests();
// Nobody waits for a scan any longer.
void wosl_end_scan();
// Host sleep has begun or ended.
void wosl_note_host_sleep(bool is_active);
// Another module has come, which is awake.
void wosl_forget_sleep();

// --- the station comes back to its network

void wosl_create_reassociation();
// Tries again after this time, as long as it is wanted.
void wosl_start_reassociation(std::uint32_t ms);
void wosl_stop_reassociation();

// --- frames

// w5j2_driver::send. Always returns 0, since the frame comes back with wifi_intf_tx_done() even
// when it is dropped.
int wosl_hard_start_xmit(std::uint8_t vif, std::uint8_t *frame, int length, void *context);

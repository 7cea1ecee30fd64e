// wosl_card.h: what the transport tells the card.
#pragma once

#include <cstdint>

enum wlan_card_type : std::uint16_t;

// In the host stack's thread: loads the firmware, and hands the card to the Wi-Fi layer. Returns 0,
// or -1 when the module doesn't start, or when this driver doesn't know the card type: see
// wlan_transport::start (common/devices/usb_host/usb_wlan.h).
int wosl_add_card(wlan_card_type card_type);
// When it returns, nobody uses the module.
void wosl_remove_card();
// The module doesn't answer any longer: whoever waits for it returns.
void wosl_card_lost();

// Around a suspended port. wosl_suspend() returns -1 when the module doesn't agree to sleep: then
// the port must stay awake.
int wosl_suspend();
void wosl_resume();

// wosl_card.h: what the transport tells the card.
#pragma once

#include <cstdint>

// In the host stack's thread: loads the firmware, and hands the card to the Wi-Fi layer. Returns 0
// or -1.
int wosl_add_card(std::uint16_t card_type);
// When it returns, nobody uses the module.
void wosl_remove_card();
// The module doesn't answer any longer: whoever waits for it returns.
void wosl_card_lost();

// Around a suspended port.
int wosl_suspend();
void wosl_resume();

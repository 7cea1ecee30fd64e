// guests.h: who mustn't come into the printer's own network, though he registers properly.
//
// - One of two devices whose buttons are pushed at the same time: it may be a neighbour's.
// - Whoever has a PIN that a guest may have computed. From message 4 he learns one half of the PIN
//   that the user has typed, from message 6 the other, and may come back when it is typed again.
#pragma once

#include "common/network/wifi/frames/headers.h"
#include "common/network/wps/eap_wsc.h"

// Loads the PINs that are refused: the last 16 that a guest may have computed.
void wps_guests_init();

// Like eap_wsc_serve(), but gives up when two buttons are pushed. Stores a PIN as soon as the guest
// can compute it, and removes it when he proves that he knew it before.
eap_wsc_turn wps_serve_guest(eap_wsc_registrar &registrar, byte_span answer);

// A probe request, which says whether a device's button is pushed. Any thread may call.
void wps_note_probe_request(const wifi_address &device, byte_span elements);
// Whether two devices or more have looked for a registrar whose button is pushed, in the last 15 s.
bool wps_are_guests_ambiguous();

// Whether the PIN is refused.
bool wps_is_pin_known(std::string_view pin);

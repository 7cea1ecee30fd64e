// supplicant.h: joins WPA and WPA2 networks with a W5J2, which takes keys but knows no handshake.
//
// The thread "WPA Supplicant" runs while the station's network has a passphrase. It looks for the
// network by itself, and comes back to it when the connection is lost.
#pragma once

#include "common/base/bytes/byte_reader.h"
#include "common/network/wifi/w5j2/control/w5j2_control.h"

// Starts the thread anew with these settings, or ends it if they aren't enabled. Returns when that
// is done: 0, or -1 when it can't start, or wasn't running. It doesn't start while WPS runs, nor
// without a module; a thread that runs then goes on. Any thread but its own may call.
int SupConfig(const w5j2_supplicant_config &config);

// The driver's events, as the Linux wireless extensions have them: length (2), command (2), and
// what belongs to it. Copies them. Any thread may call.
void wpa_driver_wext_event_wireless(byte_span events);

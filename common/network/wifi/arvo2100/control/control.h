// control.h: the start and the end of the ARVO2100's driver, in the USB host stack's thread.
#pragma once

// Loads the firmware, waits for its first message, sets the interfaces up, and tells the Wi-Fi
// layer. Returns 0 or an error.
int Arvowifi_halEntry();
// The module has gone. Whoever waits for it returns.
void Arvowifi_halExit();

// Registers the command "wifitest".
void arvo_radio_test_init();

// control.h: the start and the end of the ARVO2100's driver, in the USB host stack's thread.
#pragma once

// Loads the firmware, waits for its first message, sets the interfaces up, and tells the Wi-Fi
// layer. Returns 0 or an error.
int Arvowifi_halEntry();
// The module has gone. Whoever waits for it returns.
void Arvowifi_halExit();

// Makes the driver known, and the command "wifitest". Before the USB host port starts.
void arvo_wifi_register();

// api.h: what the Wi-Fi layer, WPS and the radio test ask of the ARVO2100's driver. Not for its
// event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Switch WIFI_INTF_STA or WIFI_INTF_UAP on or off, if it isn't yet. They return when it is done.
void arvo_wifi_on(std::uint8_t vif);
void arvo_wifi_off(std::uint8_t vif);
// The module is there, and has started.
bool arvo_wifi_is_ready();

// Scans for one network, or with null for all, and waits for the results, which are added to
// `found`. Switches the station's interface on. Returns 0 or -1.
int arvo_wifi_scan_network(const char *ssid, scan_info &found);

// Hands the driver's record (chip.h) to the Wi-Fi layer.
void arvo_control_attach();

// --- wifitest_cmd.cpp

// Registers the command "wifitest".
void arvo_radio_test_register();
// Forgets the test that runs: its module has gone.
void arvo_radio_test_reset();

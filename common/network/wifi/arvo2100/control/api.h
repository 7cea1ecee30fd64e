// api.h: what the Wi-Fi layer, WPS and the radio test ask of the ARVO2100's driver. Not for its
// event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Switch an interface on as station or access point, or off. They return when it is done.
void arvo_wifi_on(std::uint8_t vif);
void arvo_wifi_off(std::uint8_t vif);
bool arvo_wifi_is_ready();

// A scan for one network, or for all. Waits for the results; returns 0 when they are there.
int arvo_wifi_scan_network(const char *ssid, scan_info &found);

// Fills chip.h's record, and hands it to the Wi-Fi layer.
void arvo_control_attach();

// --- wifitest_cmd.cpp

void arvo_radio_test_register();
void arvo_radio_test_reset();

// wifi_config_parts.h: what the sources of the configuration share.
#pragma once

#include <cstdint>

#include "common/network/wifi/settings/wifi_records.h"

// Ask the thread "twconfig" to apply an interface's settings, or to scan. They never wait: a
// message that finds no room in its queue is lost.
void wConfigPostApply(std::uint8_t iface);
void wConfigPostScan();

// How often the settings of the printer's own network have been applied since the start.
unsigned wifi_config_uap_apply_count();

// Creates the thread that switches the module on and off.
void radio_power_init();

// Scans for one name, or with null for all, waits for the results and stores them. Returns false
// when the module can't.
bool scan_ap(const char *ssid);
// How many scans have brought results since the start.
unsigned wifi_config_scan_count();
// Puts the strongest first, and fills in the bars and ranks.
void wifi_sort_scan_info(scan_info &found);

// Registers all commands "wifi", and "iperf3".
void wireless_register_cmds();

// The scan that wifi_intf_start_scan() has asked for.
void wifi_config_run_scan();

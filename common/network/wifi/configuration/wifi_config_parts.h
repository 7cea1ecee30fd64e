// wifi_config_parts.h: what the sources of the configuration share.
#pragma once

#include <cstdint>

#include "common/network/wifi/settings/wifi_records.h"

// Never wait. A message that finds no room is lost.
void wConfigPostApply(std::uint8_t iface);
void wConfigPostScan();

// How often the settings of the printer's own network have been applied since the start.
unsigned wifi_config_uap_count();

void radio_power_init();

// Scans for one name, or with null for all, and stores the results. Returns false when the module
// can't.
bool scan_ap(const char *ssid);
// How many scans have brought results since the start.
unsigned wifi_config_scan_count();
// Puts the strongest first, and fills in the bars and ranks.
void wifi_sort_scan_info(scan_info &found);

void wireless_register_cmds();

// The scan that wifi_intf_start_scan() has asked for.
void wifi_config_run_scan();

// station_parts.h: what the sources of the station share with each other, and with the access
// point.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// --- scan.cpp

// A beacon or probe response, which may belong to a scan.
void arvowifi_sta_rx_beacon(arvowifi_vif &vif, byte_span frame, const wifi_header &header,
                            std::int8_t signal);
// The probe request of scans. The module puts the name into it.
std::vector<std::uint8_t> arvowifi_probe_req_build(arvowifi_vif &vif);
// Whether a WPS element, from the OUI on, says that the registrar waits for a guest, and is
// complete enough to count the registrar. Most beacons aren't.
bool arvo_wps_registrar_waits(byte_span wps);
// Listens on all channels. Returns 0 or an error; arvowifi_scan_is_running() tells the end, and the
// results are arvo_scan_results() and, for each channel, how busy it is. Not in the event thread.
int arvo_scan_channels(arvowifi_vif &vif);
const std::vector<std::uint8_t> &arvo_channel_loads();
// Forgets a scan whose module has gone.
void arvo_scan_reset();
// Another network is wanted now: a scan that still runs doesn't join the one that it has found.
void arvo_scan_forget_found();

// --- join.cpp

// Begins to join the network in `vif.bss`.
void arvowifi_join_start(arvowifi_vif &vif);
// Ends the printer's own network if it is on another channel than the station's.
void arvo_make_way(const arvowifi_vif &vif);
void arvowifi_rx_assoc_rsp(arvowifi_vif &vif, byte_span frame);

// --- channels.cpp: what the printer's country allows

// Asks anew for the country, which the user may have changed since the last scan.
void arvowifi_ieee80211_channel_country();
std::uint8_t arvo_first_channel();
std::uint8_t arvo_channel_count();
bool arvo_may_use_channel(unsigned channel);

// --- capabilities.cpp

// What the printer says of itself, as bits of wifi_capability.
inline std::uint16_t arvo_own_capability(const arvowifi_security_config &config)
{
    constexpr std::uint16_t always =
        WIFI_CAPABILITY_ESS | WIFI_CAPABILITY_SHORT_PREAMBLE | WIFI_CAPABILITY_SHORT_SLOT;
    return config.privacy ? always | WIFI_CAPABILITY_PRIVACY : always;
}
// A bit of the element ERP: short preambles may not be used.
constexpr std::uint8_t arvo_erp_long_preambles = 0x04;
// Whole elements, with id and length.
void arvo_write_ht_capabilities(byte_writer &out);
void arvo_write_ht_operation(byte_writer &out, std::uint8_t channel);
void arvo_write_wmm_parameters(byte_writer &out);
void arvo_write_wmm_info(byte_writer &out);
// Takes what the access point says of its queues, or the defaults, and tells the module. Returns 0
// or an error.
int arvo_set_edca(arvowifi_vif &vif, byte_span wmm_parameters);
// A mask of wifi_rates as the module numbers them.
std::uint32_t arvowifi_rate_mask_to_hw(std::uint32_t mask);
struct arvo_link;
// Notes in the link what its station, or its access point, can do.
void arvo_note_abilities(arvo_link &link, const wifi_elements &elements);

// --- ../control/wifitest_cmd.cpp

// Nobody else may scan or open a network now.
bool arvo_radio_test_is_running();
// The module's scan has ended. Returns whether that was the radio test's.
bool arvo_radio_test_scan_ended();

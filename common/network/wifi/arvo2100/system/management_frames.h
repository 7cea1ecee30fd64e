// management_frames.h: what the sources that send management frames share. Any thread may call.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// What follows the header of an authentication frame: algorithm, transaction and status, two bytes
// each.
constexpr std::size_t arvo_auth_fields_size = 6;

// Writes the header: wifi_mgmt_header_size bytes. The module fills in the sequence number.
void arvo_write_mgmt_header(byte_writer &out, const arvowifi_vif &vif, wifi_frame_kind kind,
                            const wifi_address &to, const wifi_address &bssid);
// `kind` is WIFI_DEAUTH or WIFI_DISASSOC.
void arvowifi_send_deauth(arvowifi_vif &vif, const wifi_address &to, wifi_deauth_reason reason,
                          wifi_frame_kind kind = WIFI_DEAUTH);

// uap_config.h: the configuration of the printer's own network, a dlan_uap_bss_config_rec, which
// goes to the module and back as TLVs: type (2), length (2), value.
#pragma once

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/commands/commands.h"

// The record's protocol, ciphers and key management are sets of these.
enum uap_protocol : std::uint16_t {
    UAP_OPEN = 1,
    UAP_WEP = 2,
    UAP_WPA = 8,
    UAP_WPA2 = 0x20,
    UAP_WPA_AND_WPA2 = UAP_WPA | UAP_WPA2,
    UAP_WAPI = 0x80,
};
enum uap_cipher : std::uint8_t { UAP_TKIP = 4, UAP_CCMP = 8 };
enum uap_key_management : std::uint16_t { UAP_PSK = 2, UAP_NO_KEY_MANAGEMENT = 4 };
constexpr std::uint8_t UAP_5GHZ = 0x01;   // in band_config, and in the flags of a channel
constexpr std::uint8_t UAP_UAPSD = 0x80;  // in qos_info: dozing stations fetch their frames
constexpr std::uint32_t UAP_LAST_CHANNEL = 165, UAP_MOST_STATIONS = 10;
// What bytes 0 and 4 of the record's mcs_set hold, for MCS 0 to 7 and for MCS 32.
constexpr std::uint8_t UAP_MCS_0_TO_7 = 0xFF, UAP_MCS_32 = 0x01;

// TLVs that others than uap_config.cpp read or write, too. The last two are only in events.
constexpr std::uint16_t uap_tlv_mac_addr = 0x012B, uap_tlv_forwarding = 0x0136,
                        uap_tlv_association_frame = 0x0168, uap_tlv_power_save = 0x0194;

// In a field of 32 bits: it isn't set. Larger numbers count as unset, too.
constexpr std::uint32_t uap_unset = 0x7FFFFFFF;
// A record in which nothing is set. Whoever fills in some fields and sends it changes only those.
dlan_uap_bss_config_rec wosl_uap_cfg_init();

// Leaves out what is unset, or out of range: the module keeps its own value.
void wlan_uap_write_config(byte_writer &out, const dlan_uap_bss_config_rec &config);
// Fields without a TLV are 0.
dlan_uap_bss_config_rec wlan_uap_parse_bss_config(byte_reader tlvs);

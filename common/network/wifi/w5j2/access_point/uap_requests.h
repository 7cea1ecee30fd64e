// uap_requests.h: what the driver's core can be asked of the printer's own network, beside what it
// does for both interfaces.
#pragma once

#include <cstdint>

enum uap_request : std::uint32_t {
    UAP_REQUEST_START = 0x20001,
    UAP_REQUEST_STOP = 0x20002,
    UAP_REQUEST_MAC_ADDRESS = 0x20006,
    UAP_REQUEST_CONFIGURATION = 0x2000C,  // a dlan_uap_bss_config_rec
    UAP_REQUEST_DEAUTHENTICATE = 0x2000D,
    UAP_REQUEST_RESET = 0x2000E,
    UAP_REQUEST_STATISTICS = 0x50001,
    UAP_REQUEST_FIRMWARE = 0x50003,
    UAP_REQUEST_STATE = 0x50005,  // a dlan_connection_info
    UAP_REQUEST_STATIONS = 0x50007,
    UAP_REQUEST_KEY = 0x60004,  // a dlan_key
    UAP_REQUEST_WAPI = 0x60008,
    UAP_REQUEST_POWER_MODE = 0x90007,
    UAP_REQUEST_ELEMENT = 0x200001,
    UAP_REQUEST_D5 = 0x200007,
    UAP_REQUEST_CUSTOM_ELEMENTS = 0x20000A,  // a custom_ie_list
    UAP_REQUEST_BYTE_PAIR = 0x20000B,
};

// request_ids.h: what the users of an interface can ask of the driver's core. UAP requests are for
// the printer's own network; most others are for the station, and some for both.
//
// Comments name the record that a request carries, or what isn't in its name. Other values are
// described beside the function that handles the request: see dlan_request_rec (commands.h).
#pragma once

#include <cstdint>

// The upper half of a request's number.
enum wlan_request_group : std::uint32_t {
    WLAN_GROUP_SCAN = 0x10000,
    WLAN_GROUP_BSS = 0x20000,
    WLAN_GROUP_RADIO = 0x30000,
    WLAN_GROUP_MIB = 0x40000,
    WLAN_GROUP_INFORMATION = 0x50000,
    WLAN_GROUP_SECURITY = 0x60000,
    WLAN_GROUP_RATE = 0x70000,
    WLAN_GROUP_TX_POWER = 0x80000,
    WLAN_GROUP_POWER = 0x90000,
    WLAN_GROUP_WMM = 0xA0000,
    WLAN_GROUP_WPS = 0xB0000,
    WLAN_GROUP_11N = 0xC0000,
    WLAN_GROUP_11D = 0xD0000,
    WLAN_GROUP_REGISTERS = 0xE0000,
    WLAN_GROUP_SPECTRUM = 0x110000,
    WLAN_GROUP_MISC = 0x200000,
};

enum wlan_request : std::uint32_t {
    WLAN_REQ_SCAN = 0x10001,
    WLAN_REQ_SCAN_FOR_SSID = 0x10002,
    WLAN_REQ_SCAN_BY_PLAN = 0x10003,  // a user_scan_config
    WLAN_REQ_SCAN_SETTINGS = 0x10004,
    WLAN_REQ_SCAN_CANCEL = 0x10006,
    WLAN_REQ_SCAN_FORGET = 0x10007,  // empties the table of networks

    WLAN_REQ_BSS_START = 0x20001,  // joins a network, or starts one; a dlan_network
    WLAN_REQ_BSS_STOP = 0x20002,   // leaves it, or stops it
    WLAN_REQ_BSS_MODE = 0x20003,   // a wlan_bss_mode
    WLAN_REQ_CHANNEL = 0x20004,
    WLAN_REQ_CHANNEL_LIST = 0x20005,
    WLAN_REQ_MAC_ADDRESS = 0x20006,
    WLAN_REQ_MULTICAST_LIST = 0x20007,
    WLAN_REQ_BSS_FIND = 0x20008,       // a dlan_network
    WLAN_REQ_BEACON_PERIOD = 0x20009,  // of ad hoc networks, as the next two
    WLAN_REQ_ATIM_WINDOW = 0x2000A,
    WLAN_REQ_ADHOC_CHANNEL = 0x2000B,
    WLAN_REQ_UAP_CONFIG = 0x2000C,          // a dlan_uap_bss_config_rec
    WLAN_REQ_UAP_DEAUTHENTICATE = 0x2000D,  // throws a station out
    WLAN_REQ_UAP_RESET = 0x2000E,

    WLAN_REQ_RADIO = 0x30001,  // on or off
    WLAN_REQ_BANDS = 0x30002,
    WLAN_REQ_ANTENNA = 0x30003,

    WLAN_REQ_RTS_THRESHOLD = 0x40001,
    WLAN_REQ_FRAG_THRESHOLD = 0x40002,
    WLAN_REQ_RETRY_LIMIT = 0x40003,

    WLAN_REQ_STATISTICS = 0x50001,
    WLAN_REQ_SIGNAL = 0x50002,
    WLAN_REQ_FW_INFO = 0x50003,
    WLAN_REQ_VERSION_TEXT = 0x50004,
    WLAN_REQ_BSS_INFO = 0x50005,      // a dlan_connection_info
    WLAN_REQ_UAP_STATIONS = 0x50007,  // a wifi_uap_station_list

    WLAN_REQ_AUTH_MODE = 0x60001,
    WLAN_REQ_ENCRYPT_MODE = 0x60002,
    WLAN_REQ_WPA_ENABLED = 0x60003,
    WLAN_REQ_KEY = 0x60004,         // a dlan_key
    WLAN_REQ_PASSPHRASE = 0x60005,  // a credential: see dlan_credential_kind
    WLAN_REQ_CHIP_PSK = 0x60006,    // whether the module does the handshakes
    WLAN_REQ_SUPPLICANT_PROFILE = 0x60007,
    WLAN_REQ_WAPI_ENABLED = 0x60008,
    WLAN_REQ_PORT_CONTROL = 0x60009,

    WLAN_REQ_RATE_CONFIG = 0x70001,
    WLAN_REQ_DATA_RATE = 0x70002,  // the present one
    WLAN_REQ_SUPPORTED_RATES = 0x70003,

    WLAN_REQ_TX_POWER = 0x80001,  // for all rates
    WLAN_REQ_TX_POWER_OF_RATE = 0x80002,

    WLAN_REQ_PS_MODE = 0x90001,  // sleep between beacons
    WLAN_REQ_HOST_SLEEP = 0x90002,
    WLAN_REQ_INACTIVITY = 0x90003,
    WLAN_REQ_SLEEP_PERIOD = 0x90004,
    WLAN_REQ_PS_PARAMETERS = 0x90005,
    WLAN_REQ_SLEEP_TIMING = 0x90006,
    WLAN_REQ_UAP_PS_MODE = 0x90007,
    WLAN_REQ_IS_IDLE = 0x90008,  // whether nothing waits for the module

    WLAN_REQ_WMM_ENABLED = 0xA0001,
    WLAN_REQ_QOS_INFO = 0xA0002,
    WLAN_REQ_TS_ADD = 0xA0003,  // a traffic stream
    WLAN_REQ_TS_DELETE = 0xA0004,
    WLAN_REQ_AC_LIFETIME = 0xA0005,
    WLAN_REQ_PRIORITY_STATS = 0xA0006,
    WLAN_REQ_AC_STATUS = 0xA0007,
    WLAN_REQ_TS_QUERY = 0xA0008,

    WLAN_REQ_WPS_SESSION = 0xB0001,

    WLAN_REQ_HT_TX_SETTINGS = 0xC0001,
    WLAN_REQ_HT_CAPABILITIES = 0xC0002,
    WLAN_REQ_BA_DECLINE = 0xC0003,
    WLAN_REQ_AGGREGATION = 0xC0004,
    WLAN_REQ_BA_PARAMETERS = 0xC0005,
    WLAN_REQ_TX_BUFFER = 0xC0006,
    WLAN_REQ_AMSDU_SETTINGS = 0xC0007,
    WLAN_REQ_MCS_SET = 0xC0008,
    WLAN_REQ_BEAMFORMING = 0xC0009,

    WLAN_REQ_DOMAIN_ENABLED = 0xD0001,
    WLAN_REQ_DOMAIN_FORGET = 0xD0002,  // what networks have announced
    WLAN_REQ_DOMAIN = 0xD0003,

    WLAN_REQ_REGISTER = 0xE0001,
    WLAN_REQ_EEPROM = 0xE0002,
    WLAN_REQ_MEMORY = 0xE0003,

    WLAN_REQ_RADAR_CHECK = 0x110001,
    WLAN_REQ_DFS_TEST = 0x110002,

    WLAN_REQ_GENERIC_IE = 0x200001,  // an element for association requests
    WLAN_REQ_REGION = 0x200002,
    WLAN_REQ_WARM_RESET = 0x200003,    // module and driver are as after the start
    WLAN_REQ_IDLE_TIMERS = 0x200004,   // signs of life for the module
    WLAN_REQ_HOST_COMMAND = 0x200005,  // a user's own
    WLAN_REQ_CLOCKS = 0x200006,
    WLAN_REQ_EMPTY_D5 = 0x200007,         // WLAN_CMD_EMPTY_D5
    WLAN_REQ_WORLDWIDE_SAFE = 0x200008,   // see wifi_intf_get_var_wws()
    WLAN_REQ_FUNC_INIT = 0x200009,        // a dlan_function_order
    WLAN_REQ_CUSTOM_IE = 0x20000A,        // a custom_ie_list
    WLAN_REQ_UAP_BYTE_PAIR = 0x20000B,    // WLAN_CMD_UAP_BYTE_PAIR
    WLAN_REQ_ADDRESS_OFFLOAD = 0x20000C,  // the sleeping printer's address
    WLAN_REQ_RX_FILTER = 0x20000D,
    WLAN_REQ_WAKE_FILTER = 0x20000E,
    WLAN_REQ_BAND_REGIONS = 0x20000F,
    WLAN_REQ_TEMPERATURE = 0x200010,
};

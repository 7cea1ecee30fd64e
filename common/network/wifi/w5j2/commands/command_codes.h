// command_codes.h: the numbers of the W5J2's commands, and of what some of them carry. Where only
// the module knows what a command does, its name says how its body looks, or its number: PM_WORDS,
// UAP_BYTE_PAIR, EMPTY_D5.
#pragma once

#include <cstddef>
#include <cstdint>

// The first word of each transfer on the command port, once the module's firmware runs.
constexpr std::uint32_t dlan_command_type = 0xF00DFACE;  // a command, or its answer
constexpr std::uint32_t dlan_event_type = 0xBEEFFACE;
// A command's header: see commands.h.
constexpr std::size_t wlan_command_header = 8;
constexpr std::uint16_t wlan_response_bit = 0x8000;  // in the code of an answer

enum dlan_command_code : std::uint16_t {
    WLAN_CMD_HARDWARE_SPEC = 0x0003,
    WLAN_CMD_SCAN = 0x0006,
    WLAN_CMD_STATISTICS = 0x000B,
    WLAN_CMD_MULTICAST_LIST = 0x0010,
    WLAN_CMD_ASSOCIATE = 0x0012,
    WLAN_CMD_MIB_VALUE = 0x0016,
    WLAN_CMD_MAC_REGISTER = 0x0019,
    WLAN_CMD_BASEBAND_REGISTER = 0x001A,
    WLAN_CMD_RF_REGISTER = 0x001B,
    WLAN_CMD_RADIO_CONTROL = 0x001C,
    WLAN_CMD_RF_CHANNEL = 0x001D,
    WLAN_CMD_TX_POWER_LEVEL = 0x001E,
    WLAN_CMD_ANTENNA = 0x0020,
    WLAN_CMD_DEAUTHENTICATE = 0x0024,
    WLAN_CMD_PACKET_FILTER = 0x0028,
    WLAN_CMD_ADHOC_START = 0x002B,
    WLAN_CMD_ADHOC_JOIN = 0x002C,
    WLAN_CMD_ADHOC_STOP = 0x0040,
    WLAN_CMD_MAC_ADDRESS = 0x004D,
    WLAN_CMD_EEPROM_READ = 0x0059,
    WLAN_CMD_COUNTRY_DOMAIN = 0x005B,
    WLAN_CMD_TS_QUERY = 0x005D,
    WLAN_CMD_KEY_MATERIAL = 0x005E,
    WLAN_CMD_POWER_LIMITS = 0x005F,
    WLAN_CMD_PEER_POWER_QUERY = 0x0060,
    WLAN_CMD_CHANNEL_SWITCH_NOTICE = 0x0061,
    WLAN_CMD_REPORT_REQUEST = 0x0062,
    WLAN_CMD_REPORT_QUERY = 0x0063,
    WLAN_CMD_PM_SLEEP_TIMING = 0x0066,
    WLAN_CMD_PM_TIMEOUT = 0x0068,
    WLAN_CMD_TS_ADD = 0x006E,
    WLAN_CMD_TS_DELETE = 0x006F,
    WLAN_CMD_AC_LIFETIME = 0x0070,
    WLAN_CMD_WMM_STATUS = 0x0071,
    WLAN_CMD_TX_RATE_QUERY = 0x007F,
    WLAN_CMD_PRIORITY_STATS = 0x0081,
    WLAN_CMD_NETWORK_STATUS = 0x0083,
    WLAN_CMD_MEMORY_ACCESS = 0x0086,
    WLAN_CMD_PM_WORDS = 0x008A,
    WLAN_CMD_CONFIG_DATA = 0x008F,
    WLAN_CMD_VALUE_LIST = 0x0094,
    WLAN_CMD_VERSION_EXT = 0x0097,
    WLAN_CMD_WAKE_FILTER = 0x009A,
    WLAN_CMD_SIGNAL_INFO = 0x00A4,
    WLAN_CMD_FUNC_INIT = 0x00A9,
    WLAN_CMD_FUNC_SHUTDOWN = 0x00AA,
    WLAN_CMD_UAP_EMPTY_AE = 0x00AE,
    WLAN_CMD_UAP_SYS_RESET = 0x00AF,
    WLAN_CMD_UAP_SYS_CONFIGURE = 0x00B0,
    WLAN_CMD_UAP_BSS_START = 0x00B1,
    WLAN_CMD_UAP_BSS_STOP = 0x00B2,
    WLAN_CMD_UAP_STA_LIST = 0x00B3,
    WLAN_CMD_UAP_STA_DEAUTH = 0x00B5,
    WLAN_CMD_PMK_CONFIG = 0x00C4,
    WLAN_CMD_SUPPLICANT_PROFILE = 0x00C5,
    WLAN_CMD_HT_SETTINGS = 0x00CD,
    WLAN_CMD_ADDBA_REQUEST = 0x00CE,  // block acknowledgement, as the next two
    WLAN_CMD_ADDBA_RESPONSE = 0x00CF,
    WLAN_CMD_DELBA = 0x00D0,
    WLAN_CMD_POWER_TABLE = 0x00D1,
    WLAN_CMD_EMPTY_D5 = 0x00D5,
    WLAN_CMD_TX_RATE_CONFIG = 0x00D6,
    WLAN_CMD_TX_BUFFER = 0x00D9,
    WLAN_CMD_IDLE_CONFIG = 0x00DA,
    WLAN_CMD_AMSDU_SETTINGS = 0x00DF,
    WLAN_CMD_PS_MODE = 0x00E4,
    WLAN_CMD_HOST_SLEEP = 0x00E5,
    WLAN_CMD_AUX_REGISTER = 0x00ED,
    WLAN_CMD_MGMT_IE_LIST = 0x00F2,
    WLAN_CMD_BSS_MODE = 0x00F7,
    WLAN_CMD_REGION_POWER = 0x00FB,  // the transmit power that a region allows
    WLAN_CMD_UAP_BYTE_PAIR = 0x0103,
    WLAN_CMD_ENERGY_DETECT = 0x0124,
};
// Commands of Wi-Fi Direct: see ../wifi_direct/host_command.h.
enum wfd_command : std::uint16_t {
    WFD_CMD_PARAMS_CONFIG = 0x00EA,
    WFD_CMD_MODE_CONFIG = 0x00EB,
    WFD_CMD_SERVICE_DISCOVERY = 0x00EC,
    WFD_CMD_ACTION_FRAME = 0x00F4,
};

// The module's events. Those without a name here stand only in the tables of
// ../station/station_events.cpp.
enum wlan_event : std::uint16_t {
    WLAN_EVENT_BEACONS_LOST = 3,
    WLAN_EVENT_ADHOC_PEER_SEEN = 4,
    WLAN_EVENT_DEAUTHENTICATED = 8,
    WLAN_EVENT_AWAKE = 10,
    WLAN_EVENT_WANTS_TO_SLEEP = 11,
    WLAN_EVENT_ADHOC_PEERS_LOST = 17,
    WLAN_EVENT_HOST_SLEEP_AWAKE = 18,
    WLAN_EVENT_WMM_CHANGED = 23,
    WLAN_EVENT_STATION_LEFT = 44,  // the printer's own network, as the next two
    WLAN_EVENT_STATION_JOINED = 45,
    WLAN_EVENT_UAP_STARTED = 46,
    WLAN_EVENT_ADDBA_REQUEST = 51,  // block acknowledgement, as the next two
    WLAN_EVENT_DELBA = 52,
    WLAN_EVENT_BA_TIMEOUT = 55,
    WLAN_EVENT_TX_BUFFER_SIZE = 66,
    WLAN_EVENT_UAP_IDLE = 67,
    WLAN_EVENT_UAP_ACTIVE = 68,
    WLAN_EVENT_HOST_SLEEP_CHANGED = 71,
    WLAN_EVENT_WIFI_DIRECT = 73,
    WLAN_EVENT_SERVICE_DISCOVERY = 74,  // of Wi-Fi Direct
    WLAN_EVENT_RSN_CONNECTED = 81,      // a station of the printer's own network
    WLAN_EVENT_STATION_DOZES = 85,      // or no longer
    WLAN_EVENT_FRAMES_TAKEN = 89,       // frames received that the module has kept for itself
};

// Types of TLVs that several sources write or read, in commands, answers and events.
enum wlan_tlv : std::uint16_t {
    WLAN_TLV_SSID = 0x0000,
    WLAN_TLV_RATES = 0x0001,
    WLAN_TLV_DS_PARAM = 0x0003,
    WLAN_TLV_CF_PARAM = 0x0004,
    WLAN_TLV_HT_OPERATION = 0x003D,  // the body of that element
    // For each channel:
    //
    //     radio (1): bit 0 5 GHz, from bit 4 on a dlan_second_channel | channel (1)
    //         | flags (1), least and greatest time in ms (2 each): 0 but for scans
    WLAN_TLV_CHANNEL_BAND = 0x0101,
    WLAN_TLV_EXTRA_IE = 0x010A,  // whole elements
    WLAN_TLV_TSF = 0x0113,
    WLAN_TLV_AUTH_TYPE = 0x011F,
    WLAN_TLV_PASSPHRASE = 0x013C,
    WLAN_TLV_PROTOCOL = 0x0140,
    WLAN_TLV_DROP_RATES = 0x0151,
    WLAN_TLV_RATE_BITMAPS = 0x0153,
    WLAN_TLV_POWER_GROUPS = 0x0154,
    WLAN_TLV_WAPI_IE = 0x015E,
};

// WLAN_CMD_PS_MODE: its actions, beside dlan_action_get, and the kinds of sleep that they switch.
constexpr std::uint16_t wlan_ps_enable = 0xFF, wlan_ps_disable = 0xFE;
constexpr std::uint16_t wlan_ps_confirm = 5;  // the module, which has asked, may sleep now
enum wlan_sleep_kind : std::uint32_t {
    SLEEP_BETWEEN_BEACONS = 0x10,
    // Modes 1 and 2 of WLAN_REQ_UAP_PS_MODE. Only the module knows how they differ.
    SLEEP_AS_ACCESS_POINT_1 = 0x200,
    SLEEP_AS_ACCESS_POINT_2 = 0x100,
    SLEEP_AS_ACCESS_POINT = SLEEP_AS_ACCESS_POINT_1 | SLEEP_AS_ACCESS_POINT_2,
};

// In WLAN_CMD_KEY_MATERIAL a key is a TLV: kind (2), usage (2), length (2), and the key. The usage
// is a set of wlan_key_usage.
constexpr std::uint16_t wlan_key_tlv = 0x0100;
enum wlan_key_kind : std::uint16_t {
    WLAN_KEY_WEP = 0,
    WLAN_KEY_TKIP = 1,
    WLAN_KEY_CCMP = 2,
    WLAN_KEY_WAPI = 3,
};
enum wlan_key_usage : std::uint16_t {
    WLAN_KEY_GROUP = 1,
    WLAN_KEY_PAIRWISE = 2,
    WLAN_KEY_ENABLED = 4,
};

// WLAN_CMD_POWER_TABLE sets the power for groups of rates:
//
//     action (2) | 0 (2) | is fixed (4) | type (2), length (2) | a wlan_power_group | ...
//
// Without groups, it ends before the type, and the module chooses the power.
constexpr std::size_t wlan_power_header_size = 8;
enum wlan_rate_class : std::uint8_t {
    WLAN_DSSS_RATES = 3,
    WLAN_OFDM_RATES = 7,
    WLAN_HT_RATES = 8,
};
struct wlan_power_group {
    std::uint8_t kind;            // a wlan_rate_class
    std::uint8_t first, last;     // rates, numbered from 0 in each class
    std::uint8_t step;            // of the power
    std::int8_t lowest, highest;  // in dBm
    std::uint8_t is_40_mhz, zero;
};
static_assert(sizeof(wlan_power_group) == 8);
// In requests, a rate's number is 0 to 3 for 802.11b, 4 to 11 for 802.11g, and 12 and more for MCS
// 0 and more.
constexpr std::uint32_t wlan_first_ofdm_rate = 4, wlan_first_mcs_rate = 12;
// `rates` is a wlan_rate_class.
constexpr std::uint32_t wlan_first_rate_of(std::uint8_t rates)
{
    return rates == WLAN_HT_RATES     ? wlan_first_mcs_rate
           : rates == WLAN_OFDM_RATES ? wlan_first_ofdm_rate
                                      : 0;
}

// The module's settings that WLAN_CMD_MIB_VALUE reads and writes.
enum wlan_mib_object : std::uint32_t {
    WLAN_MIB_RTS_THRESHOLD = 5,
    WLAN_MIB_RETRY_LIMIT = 6,
    WLAN_MIB_FRAG_THRESHOLD = 8,
    WLAN_MIB_802_11D = 9,
    WLAN_MIB_802_11H = 10,
    WLAN_MIB_WORLDWIDE_SAFE = 17,
    WLAN_MIB_TEMPERATURE = 34,
};

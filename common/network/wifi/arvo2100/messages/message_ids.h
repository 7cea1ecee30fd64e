// message_ids.h: the numbers of the messages between the ARVO2100's firmware and its driver, and of
// the settings that some of them carry.
#pragma once

#include <cstdint>

// Bits of a message's id, beside its number.
constexpr unsigned wsm_if_id_shift = 6;
constexpr std::uint16_t wsm_confirm_bit = 0x0400;     // in the id of a request's answer
constexpr std::uint16_t wsm_indication_bit = 0x0800;  // of what the firmware reports by itself
// What names the message: its number, with these two bits.
constexpr std::uint16_t wsm_message_mask = wsm_indication_bit | wsm_confirm_bit | 0x003F;

enum wsm_id : std::uint16_t {
    WSM_TRANSMIT = 0x0004,  // a frame, which only the transport sends
    WSM_READ_MIB = 0x0005,
    WSM_WRITE_MIB = 0x0006,
    WSM_SCAN = 0x0007,
    WSM_CONFIGURATION = 0x0009,
    WSM_RESET = 0x000A,
    WSM_JOIN = 0x000B,
    WSM_ADD_KEY = 0x000C,
    WSM_REMOVE_KEY = 0x000D,
    WSM_SET_PM = 0x0010,  // power save of a station, which the driver doesn't use
    WSM_SET_BSS_PARAMS = 0x0011,
    WSM_SET_EDCA = 0x0013,
    WSM_START = 0x0017,
    WSM_SET_RX_LIMIT = 0x001A,  // a limit for what is received, which the driver doesn't set
    WSM_UPDATE_IE = 0x001B,
    WSM_MAP_LINK = 0x001C,
    WSM_SET_CHANNEL_TYPE = 0x0024,
};

// What the firmware reports by itself, and its answers to WSM_TRANSMIT, for which nobody waits.
// There are more, which the driver ignores.
enum wsm_report : std::uint16_t {
    WSM_TX_CONFIRM = 0x0404,
    WSM_MULTI_TX_CONFIRM = 0x041E,
    WSM_MULTI_TX_RATE_CONFIRM = 0x041F,
    WSM_EXCEPTION = 0x0800,  // the firmware has run into an error
    WSM_STARTUP = 0x0801,
    WSM_RECEIVE = 0x0804,
    WSM_EVENT = 0x0805,
    WSM_SCAN_COMPLETE = 0x0806,
    WSM_SUSPEND_RESUME = 0x080C,
    WSM_LMAC_LOG = 0x0810,
};

// Settings of the firmware. What those mean that have only a number is the maker's secret.
enum wsm_mib : std::uint16_t {
    MIB_WEP_DEFAULT_KEY = 0x0005,
    MIB_TEMPLATE_FRAME = 0x1002,
    MIB_OPERATIONAL_MODE = 0x1006,
    MIB_BEACON_WAKEUP = 0x1007,
    MIB_1009 = 0x1009,
    MIB_100E = 0x100E,
    MIB_ASSOCIATION_MODE = 0x1010,
    MIB_UAPSD = 0x1013,
    MIB_1025 = 0x1025,
    MIB_INACTIVITY = 0x1035,
    MIB_ETF_MODE = 0x1038,  // 1 while the radio test receives
    MIB_COMMAND = 0x1039,   // a line of text
    MIB_MAC_ADDRESS = 0x103A,
    MIB_EFUSE = 0x103C,
};

// Frames that the module sends by itself, as MIB_TEMPLATE_FRAME numbers them.
enum wsm_template : std::uint8_t {
    TEMPLATE_PROBE_REQUEST = 0,
    TEMPLATE_BEACON = 1,
    TEMPLATE_PROBE_RESPONSE = 5
};

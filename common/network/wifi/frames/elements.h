// elements.h: the information elements in management frames: id (1) | length (1) | body.
#pragma once

#include "common/base/bytes/byte_writer.h"

enum wifi_element_id : std::uint8_t {
    WIFI_ELEMENT_SSID = 0,
    WIFI_ELEMENT_RATES = 1,
    WIFI_ELEMENT_CHANNEL = 3,
    WIFI_ELEMENT_TIM = 5,
    WIFI_ELEMENT_IBSS = 6,     // the ATIM window of an ad hoc network
    WIFI_ELEMENT_COUNTRY = 7,  // the channels that it allows
    WIFI_ELEMENT_CHALLENGE = 16,
    WIFI_ELEMENT_CHANNEL_SWITCH = 37,
    WIFI_ELEMENT_ERP = 42,
    WIFI_ELEMENT_HT_CAPABILITIES = 45,
    WIFI_ELEMENT_RSN = 48,
    WIFI_ELEMENT_MORE_RATES = 50,
    WIFI_ELEMENT_TIMEOUT = 56,
    WIFI_ELEMENT_EXTENDED_CHANNEL_SWITCH = 60,
    WIFI_ELEMENT_HT_OPERATION = 61,
    WIFI_ELEMENT_SECONDARY_CHANNEL = 62,
    WIFI_ELEMENT_WAPI = 68,
    WIFI_ELEMENT_VENDOR = 221,
};

constexpr std::size_t wifi_max_element = 2 + 255;  // bytes, with id and length
constexpr std::size_t wifi_max_ssid = 32;

// Vendor elements begin with an OUI and a type.
constexpr std::uint32_t WIFI_VENDOR_WPA = 0x0050F201;
constexpr std::uint32_t WIFI_VENDOR_WMM = 0x0050F202;
constexpr std::uint32_t WIFI_VENDOR_WPS = 0x0050F204;

// Calls `visit(id, whole)` for each element, with its id and length. Ends before an element that
// runs past the end.
template <typename Visit>
void wifi_visit_elements(byte_span elements, Visit visit)
{
    byte_reader in{elements};
    while (in.left() >= 2) {
        std::size_t start = in.position();
        std::uint8_t id = in.u8();
        in.skip(in.u8());
        if (in.failed())
            return;
        visit(id, elements.subspan(start, in.position() - start));
    }
}

// The first such element, with its id and length; or nothing. `vendor` is a WIFI_VENDOR_ constant.
byte_span wifi_find_element(byte_span elements, std::uint8_t id);
byte_span wifi_find_vendor_element(byte_span elements, std::uint32_t vendor);

// The bodies of the elements that the drivers read; of a vendor element from the OUI on. Of several
// with one id it is the last. What was absent, or too short to be one, has no data().
struct wifi_elements {
    byte_span ssid;  // at most wifi_max_ssid bytes; none for a hidden network
    byte_span rates, more_rates;
    byte_span channel;
    byte_span tim;
    byte_span erp;
    byte_span wpa, rsn;
    byte_span wps;
    byte_span wmm_info, wmm_parameters;
    byte_span ht_capabilities, ht_operation;
    byte_span challenge;
    byte_span timeout;
    byte_span channel_switch, extended_channel_switch, secondary_channel;
};
wifi_elements wifi_read_elements(byte_span elements);
// The elements of a beacon, probe, association or authentication frame; nothing for other frames.
byte_span wifi_elements_of(byte_span management_frame);

inline bool wifi_has(byte_span element)
{
    return element.data() != nullptr;
}

void wifi_write_element(byte_writer &out, std::uint8_t id, byte_span body);

// --- rates. In a mask, bit i stands for wifi_rates[i].

struct wifi_rate {
    std::uint8_t half_megabits;
    std::uint8_t hardware_index;  // of the ARVO2100
    bool is_basic;                // the printer's own frames mark it as one that all must know
};
constexpr wifi_rate wifi_rates[] = {{2, 0, true},    {4, 1, true},    {11, 2, true},
                                    {22, 3, true},   {12, 6, false},  {18, 7, false},
                                    {24, 8, false},  {36, 9, false},  {48, 10, false},
                                    {72, 11, false}, {96, 12, false}, {108, 13, false}};
constexpr std::uint32_t wifi_all_rates = 0xFFF;

struct wifi_rate_masks {
    std::uint32_t basic = 0, supported = 0;
};
wifi_rate_masks wifi_read_rates(const wifi_elements &elements);
// The elements Supported Rates and, for more than eight, Extended Supported Rates.
void wifi_write_rates(byte_writer &out, std::uint32_t mask);

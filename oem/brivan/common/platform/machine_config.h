// machine_config.h: what makes one machine differ from the next: its model, its serial numbers and
// its addresses. The product defines the models and the values of a machine that has none yet.
#pragma once

#include <cstdint>
#include <span>

#include "common/system/platform/platform.h"

// The configuration word: the machine_series in the low byte, and above it what the machine has.
constexpr std::uint32_t machine_type_mask = 0xFF;
constexpr std::uint32_t machine_has_net = 1u << 16;  // Ethernet
constexpr std::uint32_t machine_has_wifi = 1u << 17;
constexpr std::uint32_t machine_has_adf = 1u << 18;  // a document feeder
constexpr std::uint32_t machine_has_fax = 1u << 19;
constexpr std::uint32_t machine_has_fb = 1u << 20;  // a flatbed

struct machine_model {
    std::uint32_t configuration;  // the configuration word
    const char *name;
    const char *sku;
    std::uint16_t usb_product_id;
};
// The first one stands for every machine whose word isn't listed.
extern const std::span<const machine_model> machine_models;

// The factory data of one machine, as it is stored.
struct machine_config {
    std::uint32_t word;  // the configuration word
    std::uint8_t mac_address[6];
    std::uint8_t wifi_region;  // wifi_region_us or its like, 0: none
    std::uint8_t wifi_wws;     // 1: only the channels that are allowed worldwide
    char serial_number[14];    // texts end with a zero
    char formatter_serial_number[18];
};
extern const machine_config machine_config_defaults;

// machine_config.h: what makes one machine differ from the next: its model, its serial numbers and
// its addresses. The product defines the models and the values of a machine that has none yet.
#pragma once

#include <cstdint>
#include <span>

// The configuration word: the machine's type in the low byte, and what it has.
constexpr std::uint32_t machine_type_mask = 0xFF;
constexpr std::uint32_t machine_has_net = 1u << 16;
constexpr std::uint32_t machine_has_wifi = 1u << 17;
constexpr std::uint32_t machine_has_adf = 1u << 18;
constexpr std::uint32_t machine_has_fax = 1u << 19;
constexpr std::uint32_t machine_has_fb = 1u << 20;

struct machine_model {
    std::uint32_t configuration;
    const char *name;
    const char *sku;
    std::uint16_t usb_product_id;
};
// The first one stands for every machine whose word isn't listed.
extern const std::span<const machine_model> machine_models;

struct machine_config {
    std::uint32_t word;
    std::uint8_t mac_address[6];
    std::uint8_t wifi_region;
    std::uint8_t wifi_wws;
    char serial_number[14];
    char formatter_serial_number[18];
};
extern const machine_config machine_config_defaults;

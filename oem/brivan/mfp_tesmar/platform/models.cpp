// models.cpp: the machines that this firmware serves. A configuration word never changes its
// meaning, since shipped machines store it.
#include "oem/brivan/common/platform/machine_config.h"

namespace {

constexpr std::uint32_t flatbed = machine_has_fb;
constexpr std::uint32_t feeder = machine_has_fb | machine_has_adf;
constexpr std::uint32_t wifi = machine_has_wifi;
constexpr std::uint32_t network = machine_has_net | machine_has_wifi;

constexpr machine_model models[] = {
    {series_ks4150 | feeder | network, "KS4150nw Series", "KS4150NW", 0x5462},
    {series_ks4150 | feeder | wifi, "KS4150w Series", "KS4150W", 0x5461},
    {series_ks4150 | feeder, "KS4150 Series", "KS4150", 0x5460},
    {series_ks4000 | flatbed | network, "KS4000nw Series", "KS4000NW", 0x5362},
    {series_ks4000 | flatbed | wifi, "KS4000w Series", "KS4000W", 0x5361},
    {series_ks4000 | flatbed, "KS4000 Series", "KS4000", 0x5360},
    {series_ks4200 | feeder | network, "KS4200nw Series", "KS4200NW", 0x5562},
    {series_ks4200 | feeder, "KS4200 Series", "KS4200", 0x5560},
    {series_k4200 | flatbed | network, "K4200nw Series", "K4200NW", 0x5062},
    {series_k4200 | flatbed, "K4200 Series", "K4200", 0x5060},
    {series_k4150 | feeder | network, "K4150nw Series", "K4150NW", 0x5262},
    {series_k4150 | feeder, "K4150 Series", "K4150", 0x5260},
    {series_k4100 | flatbed | wifi, "K4100w Series", "K4100W", 0x5161},
    {series_k4100 | flatbed, "K4100 Series", "K4100", 0x5160},
    {series_k4300 | flatbed | wifi, "K4300w Series", "K4300W", 0x4361},
    {series_k4300 | flatbed, "K4300 Series", "K4300", 0x4360},
};

}  // namespace

constinit const std::span<const machine_model> machine_models{models};

// The Ethernet link assigns an address to a machine that has none.
constinit const machine_config machine_config_defaults{
    .word = models[0].configuration,
    .mac_address = {},
    .wifi_region = 0,
    .wifi_wws = 1,
    .serial_number = "BR54A00000001",
    .formatter_serial_number = "BRF54A26010000001",
};

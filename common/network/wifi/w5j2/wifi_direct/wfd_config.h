// wfd_config.h: what the printer tells of itself in Wi-Fi Direct, and what the panel shows of that.
#pragma once

#include <string>
#include <vector>

#include "common/network/wifi/frames/headers.h"

struct wfd_config {
    wifi_address address{};  // of the device, of its interfaces and of the group
    std::string group_ssid;
    std::string device_name, manufacturer, model_name, model_number, serial_number;
    std::uint8_t uuid[16]{};

    std::uint8_t device_capability = 0, group_capability = 0;  // bits of the attribute "capability"
    std::uint8_t owner_intent = 1;                             // to own the group: 0 to 15
    std::uint8_t invitation_flags = 0;                         // 0: the attribute isn't sent
    std::uint8_t listen_channel = 6, operating_channel = 6;
    std::vector<std::uint8_t> channels{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
};
// With the printer's names and addresses.
wfd_config wfd_config_create();

// The attributes for the elements P2P and WPS.
struct wfd_attributes {
    std::vector<std::uint8_t> p2p, wps;
};
wfd_attributes wifidirect_build_config_ies(const wfd_config &config);

// Has the module add them to its frames. Returns 0 or -1.
int wfd_configure();

// For the panel. Signal and speed aren't known.
struct wfd_info {
    std::uint16_t status = 0;  // a wfd_mode of wfd_parameters.h
    std::uint8_t signal = 0, channel = 0, speed = 0;
    std::string dev_name, ssid;
    std::string ip_addr;  // empty when there is none
};
wfd_info wfd_get_info();

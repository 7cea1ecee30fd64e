// wfd_groups.h: groups that the module keeps, so that their members come together again without a
// new introduction. The functions return 0 or -1.
#pragma once

#include <string>
#include <vector>

#include "common/network/wifi/frames/headers.h"

struct wfd_group {
    bool is_owner = false;
    wifi_address bssid{}, device_id{};
    std::string ssid;
    std::vector<std::uint8_t> key;
    std::vector<wifi_address> peers;  // only the owner knows them
};
int wifidirect_set_persistent_group(std::uint8_t index, const wfd_group &group);
// When there is no group with this index, `group` stays as it was and the result is 0, too.
int wifidirect_get_persistent_group(std::uint8_t index, wfd_group &group);

constexpr std::uint8_t wfd_cancel_group = 255;
// Has the module bring group 0 to 3 together again, or, with wfd_cancel_group, stop that.
int wifidirect_invoke_persistent_group(std::uint8_t index);

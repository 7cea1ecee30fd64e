// wfd_parameters.h: the module's settings of Wi-Fi Direct, and its state. Functions that return an
// int give 0 or -1, and change nothing on a failure.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

// Each is one to three numbers. Only the module knows the units of its times.
enum wfd_parameter : std::uint8_t {
    WFD_DISCOVERY_PERIOD,  // shortest, longest
    WFD_INTENT,            // to own the group: 0 to 15
    WFD_LISTEN_CHANNEL,
    WFD_OPERATING_CHANNEL,
    WFD_OPP_PS,            // opportunistic power save: bit 7 on, bits 0 to 6 CTWindow
    WFD_CAPABILITY,        // of the device, of the group
    WFD_PRESENCE_REQUEST,  // type, duration, interval
    WFD_EXT_LISTEN_TIME,   // period, interval
    WFD_PROVISIONING,      // action (1 request, 2 response), configuration methods, password id
    WFD_WPS_METHOD,        // a wfd_wps_method
    WFD_PARAMETERS,        // how many there are
};
enum wfd_wps_method : std::uint32_t { WFD_WPS_PIN = 1, WFD_WPS_PUSH_BUTTON = 2 };

// Numbers that are missing are set to 0.
int wifidirect_set(wfd_parameter parameter, std::initializer_list<std::uint32_t> numbers);
int wifidirect_get(wfd_parameter parameter, std::span<std::uint32_t> numbers);

// When the group's owner is absent. The module keeps several, by an index.
struct wfd_absence {
    bool enabled = false;
    std::uint8_t count_or_type = 0;            // 255: again and again
    std::uint32_t duration = 0, interval = 0;  // the log says ms, but frames have them in µs
};
int wifidirect_set_noa(std::uint8_t index, const wfd_absence &absence);
// `absence` stays as it was when there is none with this index.
int wifidirect_get_noa(std::uint8_t index, wfd_absence &absence);

// Sets how the module looks for others to its defaults.
int wfd_params_configure();

enum wfd_mode : std::uint16_t {
    WFD_STOPPED,
    WFD_STARTED,
    WFD_GROUP_OWNER,
    WFD_CLIENT,
    WFD_FIND_STARTED,
    WFD_FIND_STOPPED,
};
int wifidirect_set_mode(wfd_mode mode);
// `status` is a wfd_mode, or another number that the module answers.
int wifidirect_get_mode(std::uint16_t &status);

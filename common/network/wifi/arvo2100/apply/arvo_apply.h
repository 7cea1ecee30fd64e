// arvo_apply.h: applies the settings to an ARVO2100, whose driver puts these functions into its
// record (see common/network/wifi/chip.h). Only the thread "twconfig" calls them.
#pragma once

#include <cstdint>

// The words of wifi_credentials.
enum arvo_key_management : std::uint16_t {
    ARVO_KEYS_WEP_OR_NONE = 1,
    ARVO_KEYS_WPA = 4,
    ARVO_KEYS_WPA2 = 0x80,
    ARVO_KEYS_WPA_OR_WPA2 = 0x100,
};
enum arvo_authentication : std::uint16_t { ARVO_AUTH_WEP_OPEN = 1, ARVO_AUTH_WEP_SHARED = 0x200 };

void arvo_wConfigApplyStaSettings();
void arvo_wConfigApplyUapSettings();

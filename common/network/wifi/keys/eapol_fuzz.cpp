// EAPOL-Key frames, key data and security elements, whatever a stranger makes of them.
#include <cstdlib>

#include "common/network/wifi/keys/eapol_key.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    byte_span input{data, size};
    if (std::optional<eapol_key_frame> frame = eapol_read_key(input)) {
        // Key data is a part of the input, so it can't be longer.
        if (frame->data.size() > input.size())
            std::abort();
        // This precedes eapol_decrypt_data, which changes the frame's data in place.
        for (std::uint32_t protocol : {WIFI_PROTOCOL_WPA, WIFI_PROTOCOL_RSN})
            for (std::uint32_t group : {WIFI_CIPHER_WEP40, WIFI_CIPHER_TKIP, WIFI_CIPHER_CCMP}) {
                auto key = eapol_read_group_key(*frame, {.protocol = protocol, .group = group});
                if (key && key->key.size() != eapol_key_length(group))
                    std::abort();
            }
        (void)eapol_mic_is_right(input, {});
        (void)eapol_decrypt_data(*frame, {});
    }
    // The raw input also serves as key data, so that this parser runs even when the input is no
    // valid frame.
    eapol_key_data found = eapol_read_data(input);
    (void)eapol_elements_match(found, input, found.rsn);
    (void)eapol_choose_suites(input);
    return 0;
}

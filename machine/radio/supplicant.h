// supplicant.h: the station's end of the handshakes of WPA and WPA2 (see authenticator.h).
#pragma once

#include "machine/radio/eapol_key.h"
#include "machine/radio/link_keys.h"

namespace machine {

class supplicant {
public:
    // `keys` get what the handshake gives, and `send` its answers. `done` is called once, when data
    // may pass. `network_key` is that of network_key().
    supplicant(handshake_terms terms, bytes network_key, link_keys &keys,
               std::function<void(frame_view ethernet)> send, std::function<void()> done);

    // An EAPOL-Key frame from the access point. Wrong ones are ignored.
    void take(frame_view ethernet);

private:
    void answer(const eapol_key &asked, std::uint16_t information, bytes data = {});
    void take_nonce(const eapol_key &asked);
    void take_install(const eapol_key &asked);
    void take_group(const eapol_key &asked);
    bool install_group(const eapol_key &asked);
    void finish();

    const handshake_terms terms_;
    const bytes network_key_;
    link_keys &link_keys_;
    const std::function<void(frame_view)> send_;
    std::function<void()> done_;

    const key_nonce nonce_ = random_nonce();
    pairwise_keys keys_{};
    std::uint64_t counter_ = 0;
    bool is_installed_ = false;
    bytes installed_group_key_;  // when it comes again, its packet numbers go on
};

}  // namespace machine

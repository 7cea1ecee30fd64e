#include "machine/radio/supplicant.h"

#include <utility>

#include "machine/radio/frames.h"
#include "machine/radio/security.h"

namespace machine {

supplicant::supplicant(handshake_terms terms, bytes network_key, link_keys &keys,
                       std::function<void(frame_view ethernet)> send, std::function<void()> done)
    : terms_{std::move(terms)}, network_key_{std::move(network_key)}, link_keys_{keys},
      send_{std::move(send)}, done_{std::move(done)}
{
}

void supplicant::take(frame_view ethernet)
{
    std::optional<eapol_key> asked = read_eapol_key(ethernet);
    if (!asked || !(asked->information & eapol_ack))
        return;
    if (!(asked->information & eapol_mic)) {
        if (asked->information & eapol_pairwise && !is_installed_)
            take_nonce(*asked);
        return;
    }
    if (asked->replay_counter <= counter_ || !mic_is_right(ethernet, keys_))
        return;
    counter_ = asked->replay_counter;
    if (asked->information & eapol_pairwise)
        take_install(*asked);
    else if (is_installed_)
        take_group(*asked);
}

void supplicant::answer(const eapol_key &asked, std::uint16_t information, bytes data)
{
    eapol_key key = terms_.blank_message();
    key.information |= eapol_mic | information;
    key.key_size = 0;
    key.replay_counter = asked.replay_counter;
    if (!data.empty())
        key.nonce = nonce_;  // only message 2 has data, and the nonce with it
    key.data = std::move(data);
    send_(write_eapol_key(terms_.access_point, terms_.station, key, keys_));
}

void supplicant::take_nonce(const eapol_key &asked)
{
    keys_ = derive_keys(network_key_, terms_.access_point, terms_.station, asked.nonce, nonce_);
    answer(asked, eapol_pairwise, terms_.station_element);
}

// The answer goes out before the key is in.
void supplicant::take_install(const eapol_key &asked)
{
    bytes data = asked.data;
    if (terms_.is_wpa2) {
        std::optional<bytes> decrypted = decrypt_key_data(asked, keys_);
        if (!decrypted)
            return;
        data = std::move(*decrypted);
    }
    if (copy_security_element(data, terms_.is_wpa2) != terms_.access_point_element)
        return;  // somebody else's beacons announced a weaker network
    answer(asked, eapol_pairwise | (terms_.is_wpa2 ? eapol_secure : 0));
    if (!std::exchange(is_installed_, true))
        link_keys_.set_pairwise(
            link_cipher{terms_.pairwise, reversed_link_key(keys_.link), pairwise_key_id});
    if (terms_.is_wpa2 && install_group(asked))
        finish();
}

void supplicant::take_group(const eapol_key &asked)
{
    if (!install_group(asked))
        return;
    answer(asked, eapol_secure);
    finish();
}

bool supplicant::install_group(const eapol_key &asked)
{
    std::optional<bytes> data = decrypt_key_data(asked, keys_);
    if (!data)
        return false;
    std::optional<group_key> group;
    if (terms_.is_wpa2)
        group = read_group_key(*data, terms_.group);
    else
        group = {terms_.group, asked.information >> eapol_key_id_shift & 3u, std::move(*data)};
    if (!group)
        return false;
    if (installed_group_key_ != group->key) {
        installed_group_key_ = group->key;
        link_keys_.set_group(
            group->key_id, link_cipher{terms_.group, reversed_link_key(group->key), group->key_id});
    }
    return true;
}

void supplicant::finish()
{
    if (done_)
        std::exchange(done_, nullptr)();
}

}  // namespace machine

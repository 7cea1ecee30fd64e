#include "machine/radio/authenticator.h"

#include <algorithm>
#include <utility>

#include "machine/radio/frames.h"

namespace machine {

authenticator::authenticator(handshake_terms terms, bytes network_key, group_key group,
                             handshake_patience patience, actions owner)
    : terms_{std::move(terms)}, network_key_{std::move(network_key)}, group_{std::move(group)},
      patience_{patience}, owner_{std::move(owner)}
{
}

void authenticator::start()
{
    ask(message::nonce);
}

void authenticator::renew(group_key group)
{
    group_ = std::move(group);
    if (unanswered_ == message::none || unanswered_ == message::group)
        ask(message::group);
    else if (unanswered_ == message::install)
        has_newer_group_ = true;
}

void authenticator::ask(message next)
{
    unanswered_ = next;
    tries_ = 0;
    first_counter_ = counter_ + 1;
    send_unanswered();
}

void authenticator::send_unanswered()
{
    if (tries_ >= patience_.tries)
        return owner_.failed(unanswered_ == message::group ? reason_group_timeout
                                                           : reason_handshake_timeout);
    late_.after(tries_ == 0 ? patience_.first : patience_.later);
    ++tries_;
    eapol_key key = unanswered_message();
    key.replay_counter = ++counter_;
    owner_.send(write_eapol_key(terms_.station, terms_.access_point, key, keys_));
}

eapol_key authenticator::unanswered_message()
{
    eapol_key key = terms_.blank_message();
    key.information |= eapol_ack;
    key.nonce = nonce_;
    if (unanswered_ == message::nonce) {
        key.information |= eapol_pairwise;
        return key;
    }
    key.information |= eapol_mic;
    std::ranges::copy_n(random_nonce().begin(), std::ssize(key.iv), key.iv.begin());
    if (unanswered_ == message::install) {
        key.information |= eapol_pairwise | eapol_install;
        key.data = terms_.access_point_element;
        if (!terms_.is_wpa2)
            return key;
        append_group_key(key.data, group_);
    } else if (terms_.is_wpa2) {
        append_group_key(key.data, group_);
    } else {
        key.information |= group_.key_id << eapol_key_id_shift;
        key.key_size = static_cast<std::uint16_t>(group_.key.size());
        key.data = group_.key;
    }
    key.information |= eapol_secure | (terms_.is_wpa2 ? eapol_encrypted : 0);
    encrypt_key_data(key, keys_);
    return key;
}

void authenticator::take(frame_view ethernet)
{
    std::optional<eapol_key> answer = read_eapol_key(ethernet);
    if (!answer || answer->information & eapol_ack || answer->replay_counter < first_counter_ ||
        answer->replay_counter > counter_)
        return;
    if (unanswered_ == message::nonce)
        return take_nonce(*answer, ethernet);
    if ((unanswered_ != message::install && unanswered_ != message::group) ||
        !mic_is_right(ethernet, keys_))
        return;
    late_.cancel();
    if (unanswered_ == message::install) {
        owner_.install({terms_.pairwise, keys_.link, pairwise_key_id});
        if (!terms_.is_wpa2 || std::exchange(has_newer_group_, false))
            return ask(message::group);
    }
    unanswered_ = message::none;
    owner_.done();
}

// A MIC that fits shows that the station knows the passphrase.
void authenticator::take_nonce(const eapol_key &answer, frame_view ethernet)
{
    pairwise_keys keys =
        derive_keys(network_key_, terms_.access_point, terms_.station, nonce_, answer.nonce);
    if (!mic_is_right(ethernet, keys) || answer.data != terms_.station_element)
        return;
    keys_ = keys;
    ask(message::install);
}

}  // namespace machine

/*
 * Chooses the key for each frame between two stations. protect() takes the pairwise key for
 * unicasts and the chosen group key for group frames, or for unicasts too with WEP, while open()
 * finds the group key by the id in the frame. An encrypted EAPOL frame that opens makes protect()
 * encrypt EAPOL as well, and an accepted plain frame stops that.
 */
#include "machine/radio/link_keys.h"

#include <algorithm>

#include "machine/radio/frames.h"

namespace machine {
namespace {

bool is_wep(const std::optional<link_cipher> &key)
{
    return key && key->is_wep();
}

bool carries_eapol(frame_view mpdu)
{
    std::vector<frame> carried = read_data(mpdu);
    return !carried.empty() && ethernet_type(carried[0]) == type_eapol;
}

}  // namespace

void link_keys::set_group(unsigned key_id, std::optional<link_cipher> key)
{
    group_[key_id % group_.size()] = std::move(key);
}

void link_keys::forget()
{
    *this = {};
}

void link_keys::protect(bytes &mpdu, bool is_eapol)
{
    std::optional<mpdu_header> header = read_header(mpdu);
    if (!header || (is_eapol && !eapol_is_protected_))
        return;
    std::optional<link_cipher> &group = group_[sending_];
    if (pairwise_ && !is_group(header->receiver))
        pairwise_->protect(mpdu);
    else if (group && (is_group(header->receiver) || is_wep(group)))
        group->protect(mpdu);
}

bool link_keys::open(bytes &mpdu)
{
    std::optional<mpdu_header> header = read_header(mpdu);
    if (!header)
        return false;
    // Looked up before the cipher's open(), which removes the key id with the IV.
    std::optional<link_cipher> &group = group_[key_id_of(mpdu)];
    bool is_protected = header->flags & flag_protected;
    if (!is_protected) {
        // Once a pairwise or WEP key is set, only EAPOL may come in the clear.
        bool may_be_plain = !pairwise_ && std::ranges::none_of(group_, is_wep);
        if (!may_be_plain && !carries_eapol(mpdu))
            return false;
        eapol_is_protected_ = false;
        return true;
    }
    std::optional<link_cipher> &key = pairwise_ && !is_group(header->receiver) ? pairwise_ : group;
    if (!key || key->open(mpdu) != link_cipher::verdict::good)
        return false;
    if (carries_eapol(mpdu))
        eapol_is_protected_ = true;
    return true;
}

}  // namespace machine

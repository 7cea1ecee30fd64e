// link_keys.h: the keys that one station has for another, and which frames they protect.
#pragma once

#include <optional>

#include "machine/radio/link_cipher.h"

namespace machine {

class link_keys {
public:
    // WEP has four group keys only, which protect unicasts too.
    void set_pairwise(std::optional<link_cipher> key) { pairwise_ = std::move(key); }
    void set_group(unsigned key_id, std::optional<link_cipher> key);
    // Which group key protects what is sent.
    void use_group(unsigned key_id) { sending_ = key_id % group_.size(); }
    void forget();

    bool has_pairwise() const { return pairwise_.has_value(); }

    // Encrypts a data frame, if there is a key for it. EAPOL is protected as the last EAPOL frame
    // from the peer was: message 4 of a handshake must pass in the clear although the key is in.
    void protect(bytes &mpdu, bool is_eapol);
    // Decrypts a data frame. False when it can't be read, or lacks the protection that it needs.
    bool open(bytes &mpdu);

private:
    std::optional<link_cipher> pairwise_;
    std::array<std::optional<link_cipher>, 4> group_;
    unsigned sending_ = 0;
    bool eapol_is_protected_ = false;
};

}  // namespace machine

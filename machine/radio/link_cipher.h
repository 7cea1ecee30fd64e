// link_cipher.h: encrypts and decrypts 802.11 frames, as WEP, TKIP and CCMP demand.
//
// There is one object for each key, pairwise or group. A new key counts from 0, also when it is the
// same again, so a test sees whether a key is installed twice.
#pragma once

#include <array>
#include <memory>

#include "machine/network/packets.h"

struct evp_cipher_ctx_st;

namespace machine {

enum class cipher_suite : std::uint8_t { wep40, wep104, tkip, ccmp };

constexpr std::size_t wep40_key_size = 5, wep104_key_size = 13;

// How long a cipher's keys are: 5, 13, 32 and 16 bytes. That of TKIP is the temporal key (16), the
// MIC key for sending (8) and the one for receiving (8).
std::size_t key_size_of(cipher_suite suite);

class link_cipher {
public:
    // `bad_icv` is also a protected frame that is too short.
    enum class verdict : std::uint8_t { good, not_protected, replayed, bad_icv, bad_mic };

    // A key that is too short is filled with zeros, and one that is too long is cut. `key_id` is 0
    // to 3, and stands in what protect() makes; open() takes any.
    link_cipher(cipher_suite suite, frame_view key, unsigned key_id);

    cipher_suite suite() const { return suite_; }
    bool is_wep() const { return suite_ == cipher_suite::wep40 || suite_ == cipher_suite::wep104; }
    unsigned key_id() const { return key_id_; }

    // What protect() adds behind the header, and at the end: WEP 4 and 4, TKIP 8 and 12, CCMP 8
    // and 8.
    std::size_t iv_size() const;
    std::size_t trailer_size() const;

    // Sets the Protected bit, adds the IV, encrypts, adds MIC and ICV. Leaves alone what has no
    // whole header.
    void protect(bytes &mpdu);
    // Takes all that away again. Only a good frame is changed.
    verdict open(bytes &mpdu);

private:
    struct context_deleter {
        void operator()(evp_cipher_ctx_st *context) const;
    };
    static constexpr std::size_t priorities = 17;  // of QoS data 16, and all other frames

    void protect_wep(bytes &mpdu, std::size_t header);
    void protect_tkip(bytes &mpdu, std::size_t header);
    void protect_ccmp(bytes &mpdu, std::size_t header);
    verdict open_wep(bytes &mpdu, std::size_t header);
    verdict open_tkip(bytes &mpdu, std::size_t header);
    verdict open_ccmp(bytes &mpdu, std::size_t header);
    std::uint64_t &last_received(frame_view mpdu);

    cipher_suite suite_;
    unsigned key_id_;
    bytes key_;
    std::uint64_t sent_ = 0;
    std::array<std::uint64_t, priorities> received_{};
    std::unique_ptr<evp_cipher_ctx_st, context_deleter> context_;
};

// The key id in a protected frame, 0 to 3, or 0 when it is cut off.
unsigned key_id_of(frame_view mpdu);

}  // namespace machine

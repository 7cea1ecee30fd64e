// authenticator.h: the access point's end of the handshakes of WPA and WPA2, with one station.
//
//     access point                                        station
//       its nonce                           ------>
//                                           <------       its nonce, MIC
//       MIC, install (WPA2: group key)      ------>
//                                           <------       MIC
//       (WPA, and each new one) group key   ------>
//                                           <------       MIC
#pragma once

#include "machine/core/clock.h"
#include "machine/radio/eapol_key.h"

namespace machine {

struct handshake_patience {
    nanoseconds first = 100ms;  // until a message is sent for the second time
    nanoseconds later = 1s;     // before each further time
    unsigned tries = 4;         // how often each message is sent, at most
};

class authenticator {
public:
    struct actions {
        std::function<void(frame_view ethernet)> send;
        std::function<void(link_cipher pairwise)> install;
        // The station has all keys. Called after each new handshake and group key too.
        std::function<void()> done;
        // It didn't answer, or doesn't know the passphrase. May not destroy the authenticator.
        std::function<void(std::uint16_t reason)> failed;
    };

    authenticator(handshake_terms terms, bytes network_key, group_key group,
                  handshake_patience patience, actions owner);

    // Begins the handshake, or another one in the middle of a connection.
    void start();
    // An EAPOL-Key frame from the station. Wrong ones are ignored.
    void take(frame_view ethernet);
    // Hands out a new group key, as soon as the handshake allows.
    void renew(group_key group);
    // Sends and expects nothing more.
    void stop() { late_.cancel(); }
    bool is_done() const { return unanswered_ == message::none; }

private:
    // What the station has still to answer: nothing before start(), nor when it has all keys.
    enum class message : std::uint8_t { start, nonce, install, group, none };

    void ask(message next);
    void send_unanswered();
    eapol_key unanswered_message();
    void take_nonce(const eapol_key &answer, frame_view ethernet);

    const handshake_terms terms_;
    const bytes network_key_;
    group_key group_;
    const handshake_patience patience_;
    const actions owner_;

    const key_nonce nonce_ = random_nonce();
    pairwise_keys keys_{};
    message unanswered_ = message::start;
    std::uint64_t counter_ = 0;
    std::uint64_t first_counter_ = 0;  // when `unanswered_` was first sent
    unsigned tries_ = 0;
    bool has_newer_group_ = false;  // than the one in the message that is on its way
    event late_{[this] { send_unanswered(); }};
};

}  // namespace machine

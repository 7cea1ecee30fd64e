// registrar.h: the WPS button of an access point. Whoever then registers at it gets its passphrase.
//
//     point.registrar().press_button();         // or tell_pin("12345670")
//
// It serves one guest at a time, for 120 s after the button or the PIN.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "machine/core/clock.h"
#include "machine/network/packets.h"

namespace machine {

class access_point_mac;
class printer_operator;

class wps_registrar {
public:
    // The values in a message, by wps_attribute.
    using attributes = std::map<unsigned, bytes>;

    struct network {
        std::string name, passphrase;
    };
    wps_registrar(access_point_mac &point, network given) : point_{point}, given_{std::move(given)}
    {
    }

    // Names another network that guests get too, such as the same on another band.
    void tell_also(network other) { others_.push_back(std::move(other)); }

    // WPS has this PIN for whoever presses a button.
    void press_button() { begin("00000000", true); }
    void tell_pin(std::string pin) { begin(std::move(pin), false); }
    bool is_waiting() const { return limit_.pending(); }

    // An EAPOL frame of a guest's, with its Ethernet header. Ignored unless it is waiting.
    void take(frame_view ethernet);

private:
    void begin(std::string pin, bool is_button);
    void end();
    void announce();

    void send_eap(std::uint8_t code, bytes rest);
    void send(std::uint8_t op_code, const bytes &message);
    // The guest is sent away after its next message. `error` is a configuration error of WPS.
    void refuse(unsigned error);
    void take_message(std::uint8_t op_code, const bytes &message);
    void answer_m1(const attributes &m1, const bytes &message);
    void answer_with_m2d();
    void answer_m3(const attributes &m3);
    // Whether the guest's secret shows that it knows this half of the PIN, 0 or 1.
    bool proves_half(const attributes &received, unsigned half) const;

    // Which kind of password a guest has to come with.
    bytes password_id() const;
    bytes credential(const network &told) const;
    // The message with the two attributes that end it, of which the last is its authenticator.
    bytes authentic(bytes message) const;
    // An attribute with these settings enciphered, and what such an attribute's value holds.
    bytes encrypt(bytes settings) const;
    attributes decrypt(const bytes &settings) const;
    // The hash of a secret with that half of the PIN.
    bytes hash(const bytes &secret, unsigned half) const;

    access_point_mac &point_;
    const network given_;
    std::vector<network> others_;
    std::string pin_;
    bool is_button_ = false;
    event limit_{[this] { end(); }};

    mac_address guest_{};
    std::uint8_t identifier_ = 0;
    unsigned awaited_ = 0;  // the type of the next message (see wps_messages.h), or none
    bytes guest_nonce_, nonce_;
    bytes guest_key_, key_;  // the public ones
    bytes authentication_key_, wrapping_key_;
    bytes secret_[2];     // the registrar's, for the halves of the PIN
    bytes promised_[2];   // the hashes of the guest's secrets
    bytes last_message_;  // in either direction; the next one's authenticator covers it too
};

void add_wps_verb(printer_operator &person, wps_registrar &registrar);

}  // namespace machine

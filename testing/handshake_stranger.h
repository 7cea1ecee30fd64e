// handshake_stranger.h: somebody in the air who repeats and forges the frames of others'
// handshakes, and notes whether a sender's packet numbers ever go back. They do when a key is
// installed a second time.
#pragma once

#include <map>
#include <optional>

#include "machine/radio/air.h"
#include "machine/radio/frames.h"

// Places in an EAPOL-Key frame, whose layout is in machine/radio/eapol_key.h.
constexpr std::size_t handshake_counter_low_byte = 16;
constexpr std::size_t handshake_nonce = 17;
constexpr std::size_t handshake_data = 99;

// Returns where the EAPOL-Key frame begins in a frame of the air, or 0 when it holds none.
inline std::size_t find_handshake(const machine::bytes &mpdu)
{
    constexpr std::size_t type_size = 2;
    if (!machine::is_data(mpdu) || mpdu[1] & machine::flag_protected)
        return 0;
    std::size_t type = machine::header_size(mpdu) + sizeof machine::llc_header;
    std::size_t eapol = type + type_size;
    bool is_eapol = mpdu.size() >= eapol + handshake_data &&
                    (mpdu[type] << 8 | mpdu[type + 1]) == machine::type_eapol;
    return is_eapol ? eapol : 0;
}

class handshake_stranger : public machine::radio {
public:
    explicit handshake_stranger(machine::air &around) : air_{around}
    {
        air_.join(*this);
        air_.observe([this](const machine::air_frame &seen) { check_numbers(seen); });
    }
    ~handshake_stranger() override { air_.leave(*this); }

    unsigned channel() const override { return any_channel; }
    bool owns(const machine::mac_address &) const override { return false; }

    void hear(const machine::air_frame &heard) override
    {
        std::size_t eapol = find_handshake(heard.mpdu);
        if (eapol == 0)
            return;
        ++handshake_frames;
        send(heard, [](machine::bytes &) {});
        // Three forgeries that seem newer: with another counter, another nonce, other key data.
        for (std::size_t place : {handshake_counter_low_byte, handshake_nonce, handshake_data}) {
            send(heard, [=](machine::bytes &forged) {
                ++forged[eapol + handshake_counter_low_byte];
                if (eapol + place < forged.size())
                    forged[eapol + place] ^= 0x55;
            });
        }
    }

    unsigned handshake_frames = 0;
    unsigned numbers_gone_back = 0;

private:
    struct sender {
        bool uses_tkip;
        std::uint64_t last_number = 0;
    };

    // Sends the frame again, changed and with a sequence number of its own.
    template <typename Change>
    void send(machine::air_frame frame, Change change)
    {
        change(frame.mpdu);
        machine::set_sequence(frame.mpdu, ++sequence_);
        air_.send(*this, std::move(frame));
    }

    // Looks at enciphered unicasts, but not at those that are sent again: they keep their number.
    // Behind the header stand 8 bytes with the packet number, whose byte 0 is the lowest:
    //
    //     CCMP    byte 0 | byte 1 | 0 | flags | bytes 2 to 5
    //     TKIP    byte 1 | one made of byte 1 | byte 0 | flags | bytes 2 to 5
    void check_numbers(const machine::air_frame &seen)
    {
        constexpr std::uint8_t long_iv = 0x20;  // a flag: bytes 2 to 5 are there
        const machine::bytes &mpdu = seen.mpdu;
        std::size_t iv = machine::header_size(mpdu);
        std::optional<machine::mpdu_header> header = machine::read_header(mpdu);
        if (header && header->kind == machine::frame_kind::authentication)
            senders_.clear();  // there will be new keys
        if (!header || !machine::is_data(mpdu) || machine::is_group(header->receiver) ||
            !(header->flags & machine::flag_protected) || header->flags & machine::flag_retry ||
            mpdu.size() < iv + 8 || !(mpdu[iv + 3] & long_iv))
            return;
        // Numbers begin at 1, so in a sender's first frame this byte is 1 with TKIP. With CCMP it
        // is always 0.
        sender first{.uses_tkip = mpdu[iv + 2] != 0};
        sender &from =
            senders_.try_emplace({header->receiver, header->transmitter}, first).first->second;
        std::uint64_t number =
            from.uses_tkip ? mpdu[iv] << 8 | mpdu[iv + 2] : mpdu[iv + 1] << 8 | mpdu[iv];
        for (std::size_t place = 4; place < 8; ++place)
            number |= std::uint64_t{mpdu[iv + place]} << (8 * (place - 2));
        if (number <= from.last_number)
            ++numbers_gone_back;
        from.last_number = number;
    }

    machine::air &air_;
    std::uint16_t sequence_ = 0;
    // By receiver and transmitter.
    std::map<std::pair<machine::mac_address, machine::mac_address>, sender> senders_;
};

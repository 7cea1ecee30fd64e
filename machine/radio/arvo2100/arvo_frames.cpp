// The frames between the driver and the air, with their keys.
#include <algorithm>
#include <utility>

#include "machine/core/bus.h"
#include "machine/radio/arvo2100/arvo_core.h"

namespace machine {
namespace {

constexpr std::uint32_t gave_up = 10;  // a status of WSM_TX_CONFIRM: nobody acknowledged it
constexpr std::uint32_t bad_mic = 5, no_key = 9;  // statuses of WSM_RECEIVE

arvo_cipher cipher_code(cipher_suite suite)
{
    switch (suite) {
    case cipher_suite::tkip:
        return arvo_tkip;
    case cipher_suite::ccmp:
        return arvo_ccmp;
    default:
        return arvo_wep;
    }
}

// Unknown rates count as the slowest.
unsigned rate_index(unsigned rate)
{
    auto found = std::ranges::find(arvo_rates, rate);
    return found == std::end(arvo_rates) ? 0 : static_cast<unsigned>(found - arvo_rates);
}

}  // namespace

// --- keys

//     type | index | 0 (2) | 40 bytes that differ by type:
//     WEP, group       key id | length | 0 (2) | key (16)
//     WEP, pairwise    peer (6) | 0 | length | key (16)
//     TKIP, group      key (16) | receiving MIC key (8) | key id
//     TKIP, pairwise   peer (6) | 0 (2) | key (16) | receiving MIC key (8) | sending MIC key (8)
//     CCMP, group      key (16) | key id
//     CCMP, pairwise   peer (6) | 0 (2) | key (16)
void arvo_core::add_key(request &in)
{
    byte_reader &record = in.content;
    unsigned type = record.u8(), index = record.u8();
    record.skip(2);
    std::optional<mac_address> peer;
    if (type == arvo_wep_pairwise || type == arvo_tkip_pairwise || type == arvo_ccmp_pairwise) {
        peer.emplace();
        std::ranges::copy(record.bytes(mac_size), peer->begin());
    }
    cipher_suite suite = cipher_suite::ccmp;
    bytes key;
    unsigned key_id = 0;
    auto read_wep_key = [&](std::size_t length) {
        key = copy_of(record.bytes(std::min(length, wep104_key_size)));
        suite = key.size() > wep40_key_size ? cipher_suite::wep104 : cipher_suite::wep40;
    };
    switch (type) {
    case arvo_wep_group: {
        key_id = record.u8();
        std::size_t length = record.u8();
        record.skip(2);
        read_wep_key(length);
        break;
    }
    case arvo_wep_pairwise:
        record.skip(1);
        read_wep_key(record.u8());
        break;
    case arvo_tkip_group: {
        suite = cipher_suite::tkip;
        key = copy_of(record.bytes(16));
        frame_view mic_key = record.bytes(8);
        append(key, mic_key);  // an access point sends with the same one as it receives
        append(key, mic_key);
        key_id = record.u8();
        break;
    }
    case arvo_tkip_pairwise: {
        suite = cipher_suite::tkip;
        record.skip(2);
        key = copy_of(record.bytes(16));
        frame_view receiving_mic_key = record.bytes(8);
        append(key, record.bytes(8));
        append(key, receiving_mic_key);
        break;
    }
    case arvo_ccmp_group:
        key = copy_of(record.bytes(16));
        key_id = record.u8();
        break;
    case arvo_ccmp_pairwise:
        record.skip(2);
        key = copy_of(record.bytes(16));
        break;
    default:
        report_misuse("arvo2100", "a key of unknown kind");
        return confirm(in, refused);
    }
    keys_.insert_or_assign(index, installed_key{in.interface, peer, {suite, key, key_id & 3u}});
    confirm(in, accepted);
}

// The content is that with which the key was added.
void arvo_core::remove_key(request &in)
{
    in.content.skip(1);
    keys_.erase(in.content.u8());
    confirm(in, accepted);
}

// Returns null when there is none. `peer` is a group's address for frames to a group. Group keys of
// WEP protect unicasts too. What is received names its key by `key_id`, and so does WEP when it
// sends; otherwise an access point sends with the only one that it has for groups.
arvo_core::installed_key *arvo_core::find_key(unsigned interface, const mac_address &peer,
                                              unsigned key_id, key_use use)
{
    installed_key *for_group = nullptr;
    for (auto &[index, key] : keys_) {
        if (key.interface != interface)
            continue;
        if (key.peer && *key.peer == peer)
            return &key;
        bool is_wep = key.cipher.is_wep();
        bool fits = key.cipher.key_id() == key_id || (use == key_use::to_send && !is_wep);
        if (!key.peer && fits && (is_wep || is_group(peer)))
            for_group = &key;
    }
    return for_group;
}

// --- to the air

//     message header (12) | packet id (4) | rate index | queue (2 bits), link id | 0 | flags
//         | 0 (8) | transmit flags (4) | 2 bytes of padding, if the flags say so | frame
void arvo_core::take_frame(unsigned interface, frame_view message)
{
    byte_reader in{message};
    in.skip(12);
    std::uint32_t packet_id = in.le32();
    outgoing frame{.interface = interface, .rate = in.u8()};
    frame.link = in.u8() >> 2;
    in.skip(1);
    std::uint8_t flags = in.u8();
    in.skip(8);
    if (in.le32() & arvo_wants_confirm)
        frame.confirmed = packet_id;
    if (flags & arvo_has_padding)
        in.skip(2);
    frame.mpdu = copy_of(in.rest());
    if (in.failed() || interface >= interfaces || frame.rate >= std::size(arvo_rates) ||
        header_size(frame.mpdu) == 0) {
        report_misuse("arvo2100", "a frame of %zu bytes for interface %u at rate %u",
                      frame.mpdu.size(), interface, frame.rate);
        return;
    }
    ++in_flight_;
    if (scan_)
        held_.push_back(std::move(frame));
    else
        transmit(std::move(frame));
}

// The driver has left room for what the cipher adds.
void arvo_core::transmit(outgoing frame)
{
    const interface_state &own = interfaces_[frame.interface];
    set_sequence(frame.mpdu, sequence_++);
    if (own.role_now == role::idle)
        return finish(frame, false);
    if (frame.mpdu[1] & flag_protected) {
        mpdu_header header = *read_header(frame.mpdu);
        installed_key *key =
            find_key(frame.interface, header.receiver, own.wep_key, key_use::to_send);
        std::size_t body = header_size(frame.mpdu);
        if (!key || frame.mpdu.size() < body + key->cipher.iv_size() + key->cipher.trailer_size())
            return finish(frame, false);
        auto room = frame.mpdu.begin() + static_cast<std::ptrdiff_t>(body);
        frame.mpdu.erase(room, room + static_cast<std::ptrdiff_t>(key->cipher.iv_size()));
        frame.mpdu.resize(frame.mpdu.size() - key->cipher.trailer_size());
        frame.mpdu[1] &= static_cast<std::uint8_t>(~flag_protected);
        key->cipher.protect(frame.mpdu);
    }
    air_frame passing{std::move(frame.mpdu), own.channel, arvo_rates[frame.rate]};
    air_.send(*this, std::move(passing),
              [this, frame](bool acknowledged) { finish(frame, acknowledged); });
}

void arvo_core::finish(const outgoing &sent, bool acknowledged)
{
    tries &counted = interfaces_[sent.interface].tried[sent.link];
    ++counted.attempts[sent.rate];
    if (!acknowledged)
        ++counted.failures[sent.rate];
    if (!second_over_.pending())
        second_over_.after(1s);
    if (sent.confirmed) {
        bytes content;  // packet id (4) | status (4) | 0 (12)
        std::uint32_t status = acknowledged ? 0 : gave_up;
        append_le32(content, *sent.confirmed);
        append_le32(content, status);
        content.resize(20);
        send_message(WSM_TX_CONFIRM, sent.interface, content);
    }
    --in_flight_;
    if (std::exchange(has_refused_, false))
        host_.ready();
}

void arvo_core::transmit_own(unsigned interface, const mpdu_header &header, air::sent_action sent)
{
    bytes mpdu = write_header(header);
    set_sequence(mpdu, sequence_++);
    air_.send(*this, {std::move(mpdu), interfaces_[interface].channel}, std::move(sent));
}

//     interface (4) | link id (4) | for each rate: failures (2) | for each rate: attempts (2)
//
// The host isn't woken for them. They are reported with those of the next frame that it sends.
void arvo_core::report_tries()
{
    if (host_sleeps_)
        return;
    for (unsigned interface = 0; interface < interfaces; ++interface) {
        for (const auto &[link, counted] : std::exchange(interfaces_[interface].tried, {})) {
            bytes content;
            append_le32(content, interface);
            append_le32(content, link);
            for (const auto *each : {&counted.failures, &counted.attempts}) {
                for (unsigned value : *each)
                    append_le16(content, value);
            }
            send_message(WSM_MULTI_TX_RATE_CONFIRM, interface, content);
        }
    }
}

// --- from the air

unsigned arvo_core::channel() const
{
    if (scan_ && scan_->place < scan_->channels.size() && channel_over_.pending())
        return scan_->channels[scan_->place].number;
    for (const interface_state &each : interfaces_) {
        if (each.role_now != role::idle)
            return each.channel;
    }
    return test_channel_;
}

bool arvo_core::owns(const mac_address &address) const
{
    return std::ranges::find(interfaces_, address, &interface_state::address) != interfaces_.end();
}

// Beacons and probes are the module's own business, except in scans. But an access point's driver
// hears who is looking for a network, unless it would have to wake for that.
bool arvo_core::is_for(const interface_state &own, const mpdu_header &header) const
{
    bool is_own = header.receiver == own.address;
    switch (own.role_now) {
    case role::station:
        if (header.kind == frame_kind::beacon || header.kind == frame_kind::probe_response ||
            header.kind == frame_kind::probe_request)
            return false;
        if (header.transmitter != own.bssid)
            return is_own;
        // The access point repeats the station's own frames to groups.
        return is_own || (is_group(header.receiver) && header.third != own.address);
    case role::access_point:
        return header.kind == frame_kind::probe_request ? !host_sleeps_ : is_own;
    default:
        return false;
    }
}

void arvo_core::hear(const air_frame &heard)
{
    std::optional<mpdu_header> header = read_header(heard.mpdu);
    if (!header || has_crashed_)
        return;
    if (scan_)
        note_in_scan(heard);
    for (unsigned i = 0; i < interfaces; ++i) {
        interface_state &own = interfaces_[i];
        if (own.role_now == role::idle || own.channel != heard.channel)
            continue;
        if (header->kind == frame_kind::beacon && header->transmitter == own.bssid) {
            note_beacon(i);
            if (joining_ && joining_->interface == i)
                end_joining(true);
        }
        if (own.role_now == role::access_point && header->kind == frame_kind::probe_request)
            answer_probe(own, *header, heard.mpdu);
        if (!is_for(own, *header))
            continue;
        unsigned link = own.role_now == role::access_point ? note_station(own, header->transmitter)
                        : header->transmitter == own.bssid ? arvo_link_of_access_point
                                                           : arvo_link_of_stranger;
        hand_over(i, link, heard);
    }
}

//     status (4) | channel (2) | rate index | signal | cipher (3 bits), link id from bit 25 on (4)
//         | 0 (4) | frame
//
// The frame is deciphered, but keeps its header and the room of IV, ICV and MIC.
void arvo_core::hand_over(unsigned interface, unsigned link, const air_frame &heard)
{
    std::uint32_t status = 0, flags = link << arvo_link_shift;
    bytes mpdu = heard.mpdu;
    if (interface < interfaces && header_size(mpdu) != 0 && mpdu[1] & flag_protected) {
        mpdu_header header = *read_header(mpdu);
        const mac_address &peer = is_group(header.receiver) ? header.receiver : header.transmitter;
        installed_key *key = find_key(interface, peer, key_id_of(mpdu), key_use::to_receive);
        bytes plain = mpdu;
        auto verdict = key ? key->cipher.open(plain) : link_cipher::verdict::not_protected;
        if (verdict == link_cipher::verdict::replayed || verdict == link_cipher::verdict::bad_icv)
            return;
        status = !key ? no_key : verdict == link_cipher::verdict::bad_mic ? bad_mic : 0;
        flags |= key ? cipher_code(key->cipher.suite()) : arvo_no_cipher;
        if (status == 0) {
            std::size_t body = header_size(mpdu);
            std::ranges::copy(frame_view{plain}.subspan(body),
                              std::span{mpdu}.subspan(body + key->cipher.iv_size()).begin());
        }
    }
    bytes content;
    append_le32(content, status);
    append_le16(content, heard.channel);
    content.push_back(static_cast<std::uint8_t>(rate_index(heard.rate)));
    content.push_back(static_cast<std::uint8_t>(heard.signal));
    append_le32(content, flags);
    append_le32(content, 0);
    append(content, mpdu);
    send_message(WSM_RECEIVE, interface, content);
}

}  // namespace machine

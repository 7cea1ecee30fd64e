// The W5J2's station: scans, joining and keys.
#include <algorithm>
#include <utility>

#include "machine/radio/abilities.h"
#include "machine/radio/w5j2/tlvs.h"
#include "machine/radio/w5j2/w5j2_core.h"

namespace machine {
namespace {

// What the driver reads at most, less the heads of the answer and of its TLVs.
constexpr std::size_t longest_answer = 2048 - 64;
constexpr std::size_t most_rates = 8;  // in the first of the two elements

std::string text_up_to_zero(frame_view field)
{
    return {field.begin(), std::ranges::find(field, 0)};
}

template <typename Action>
void for_each_tlv(byte_reader &in, Action act)
{
    while (in.left() >= 4) {
        std::uint16_t type = in.le16();
        frame_view value = in.bytes(in.le16());
        if (in.failed())
            return;
        act(type, value);
    }
}

}  // namespace

void w5j2_core::make_station(const mac_address &address)
{
    station_ = std::make_unique<station_mac>(
        air_, address,
        station_events{
            .frame = [this](frame_view ethernet) { hand_over(station_interface, ethernet); },
            .lost = [this](std::uint16_t reason) { lose(reason); },
            .action = [this](frame_view body) { take_action(body); }});
    adhoc_ = std::make_unique<adhoc_mac>(
        air_, address,
        adhoc_events{
            .frame = [this](frame_view ethernet) { hand_over(station_interface, ethernet); },
            .company =
                [this](bool is_heard) {
                    report(station_interface,
                           is_heard ? WLAN_EVENT_ADHOC_PEER_SEEN : WLAN_EVENT_ADHOC_PEERS_LOST);
                }});
    // What the last one still wanted to send has gone with it.
    in_flight_ = 0;
    if (std::exchange(has_refused_, false))
        host_.ready();
}

void w5j2_core::lose(std::uint16_t reason)
{
    bytes body;
    append_le16(body, reason);
    append(body, station_->bssid());
    report(station_interface, reason == 0 ? WLAN_EVENT_BEACONS_LOST : WLAN_EVENT_DEAUTHENTICATED,
           body);
}

// --- block acknowledgement
//
// An access point asks for a session for each priority. The driver decides, and puts the frames in
// order. In the air each frame goes alone all the same.

//     category | action | of a request: token | parameters (2) | time-out (2) | first number (2)
//                       | of an end:    parameters (2) | reason (2)
//
// The driver's event has 0 and the peer (6) instead of category and action.
void w5j2_core::take_action(frame_view body)
{
    byte_reader in{body};
    std::uint8_t category = in.u8(), action = in.u8();
    if (category != category_block_acknowledgement || in.left() < 4)
        return;
    bytes told{0};
    append(told, station_->bssid());
    if (action == action_request && in.left() >= 7) {
        append(told, in.bytes(5));
        append_le16(told, in.le16() >> 4);  // behind the number of a fragment
        report(station_interface, WLAN_EVENT_ADDBA_REQUEST, told);
    } else if (action == action_end) {
        append(told, in.bytes(4));
        report(station_interface, WLAN_EVENT_DELBA, told);
    }
}

//     0 | peer (6) | token | status (2) | parameters (2) | time-out (2) | first number (2)
void w5j2_core::answer_block_acknowledgement(command &in)
{
    if (in.body.size() < 16)
        return answer(in, in.body, refused);
    bytes body{category_block_acknowledgement, action_response};
    append(body, frame_view{in.body}.subspan(7, 7));
    if (station_->is_joined())
        station_->send_action(body);
    answer(in, in.body);
}

//     0 | peer (6) | parameters (2) | reason (2) | 0
void w5j2_core::end_block_acknowledgement(command &in)
{
    if (in.body.size() < 12)
        return answer(in, in.body, refused);
    bytes body{category_block_acknowledgement, action_end};
    append(body, frame_view{in.body}.subspan(7, 4));
    if (station_->is_joined())
        station_->send_action(body);
    answer(in, in.body);
}

// --- scans

//     kind of network | BSSID (6), or zeros | TLVs
//
// WLAN_TLV_CHANNEL_BAND has 7 bytes for each channel: band | number | flags, 1: passive | least
// time (2) | greatest time (2), in ms. The last channel's flags and time hold for all.
void w5j2_core::scan(command &in)
{
    byte_reader body{in.body};
    body.skip(1 + mac_size);
    scan_order order{.channels = {}, .names = {}};
    bool is_passive = false;
    for_each_tlv(body, [&](std::uint16_t type, frame_view value) {
        byte_reader each{value};
        if (type == tlv_wanted_name) {
            each.skip(1);  // the greatest length, for a name that may go on
            order.names.emplace_back(each.text(each.left()));
        }
        if (type == element_vendor)
            append_element(order.elements, element_vendor, value);
        if (type != WLAN_TLV_CHANNEL_BAND)
            return;
        while (each.left() >= 7) {
            bool is_2_4_ghz = (each.u8() & 3) == 0;
            unsigned channel = each.u8();
            is_passive = each.u8() & 1;
            each.skip(2);
            order.dwell = milliseconds{each.le16()};
            if (is_2_4_ghz && channel >= 1 && channel <= air::channel_count)
                order.channels.push_back(channel);
        }
    });
    if (body.failed())
        return answer(in, in.body, refused);
    if (order.names.empty())
        order.names.emplace_back();
    if (is_passive)
        order.names.clear();
    station_->scan(std::move(order), [this, in](std::vector<heard_network> found) {
        finish_scan(in, std::move(found));
    });
}

//     size of the descriptors (2) | their number | descriptors | TLVs with their times and bands
//
// A descriptor is its size (2), BSSID, signal without its sign, and the beacon from its time stamp
// on.
void w5j2_core::finish_scan(const command &in, std::vector<heard_network> found)
{
    mac_address wanted;
    std::ranges::copy(frame_view{in.body}.subspan(1, mac_size), wanted.begin());
    std::ranges::sort(found, std::greater{}, &heard_network::signal);
    bytes descriptors, times, bands;
    constexpr std::size_t size_time_and_band = 2 + 8 + 2;  // beside the descriptor itself
    std::uint8_t count = 0;
    for (const heard_network &each : found) {
        mac_address bssid = read_header(each.mpdu)->third;
        frame_view beacon = frame_view{each.mpdu}.subspan(header_size(each.mpdu));
        std::size_t size = mac_size + 1 + beacon.size();
        if ((wanted != mac_address{} && wanted != bssid) || bssid == point_->address() ||
            descriptors.size() + times.size() + bands.size() + size + size_time_and_band >
                longest_answer)
            continue;
        append_le16(descriptors, size);
        append(descriptors, bssid);
        descriptors.push_back(static_cast<std::uint8_t>(-each.signal));
        append(descriptors, beacon);
        append_le64(times, static_cast<std::uint64_t>(each.time / 1us));
        append_le16(bands, 0);
        ++count;
    }
    bytes body;
    append_le16(body, descriptors.size());
    body.push_back(count);
    append(body, descriptors);
    append_tlv(body, WLAN_TLV_TSF, times);
    append_tlv(body, tlv_band_and_channel, bands);
    answer(in, body);
}

// --- joining and leaving

//     BSSID (6) | capabilities (2) | listen interval (2) | beacon interval (2) | DTIM period | TLVs
//
// The answer is the access point's, from its capabilities on: capabilities (2) | status (2)
// | association id (2) | elements. Without one the status is a refusal.
void w5j2_core::associate(command &in)
{
    byte_reader body{in.body};
    join_order order{};
    std::ranges::copy(body.bytes(mac_size), order.bssid.begin());
    order.capabilities = body.le16();
    order.listen_interval = body.le16();
    body.skip(3);
    needs_keys_ = false;
    for_each_tlv(body, [&](std::uint16_t type, frame_view value) {
        if (type == WLAN_TLV_DS_PARAM && !value.empty())
            order.channel = value[0];
        else if (type == WLAN_TLV_AUTH_TYPE && !value.empty())
            order.algorithm = static_cast<authentication>(value[0]);
        else if (type == WLAN_TLV_EXTRA_IE)
            append(order.elements, value);
        else if (type == WLAN_TLV_RATES && value.size() > most_rates) {
            append_element(order.elements, element_rates, value.first(most_rates));
            append_element(order.elements, element_more_rates, value.subspan(most_rates));
        } else if (type <= 0xFF && type != WLAN_TLV_CF_PARAM)
            append_element(order.elements, static_cast<std::uint8_t>(type), value);
    });
    if (body.failed() || order.channel < 1 || order.channel > air::channel_count)
        return answer(in, in.body, refused);
    needs_keys_ = read_security_element(order.elements).has_value();
    station_->join(std::move(order), [this, in](const join_result &result) {
        bytes told;
        if (result.response.empty()) {
            append_le16(told, 0);
            append_le16(told, status_refused);
            append_le16(told, 0);
        } else {
            told = copy_of(frame_view{result.response}.subspan(header_size(result.response)));
        }
        answer(in, told);
    });
}

void w5j2_core::leave(command &in)
{
    byte_reader body{in.body};
    mac_address bssid{};
    std::ranges::copy(body.bytes(mac_size), bssid.begin());
    std::uint16_t reason = body.le16();
    if (bssid == station_->bssid())
        station_->leave(reason);
    answer(in, in.body);
}

bool w5j2_core::may_send(frame_view ethernet) const
{
    return !needs_keys_ || station_->keys().has_pairwise() || ethernet_type(ethernet) == type_eapol;
}

// --- ad hoc networks

// The shortest that the driver's users can choose. With 0, the beacons would never end.
static constexpr unsigned least_beacon_interval = 20;

//     name (32) | 2: ad hoc | beacon interval (2) | 0 | ATIM (8) | channel element (7) | 0 (2)
//         | capabilities (2) | rates (14) | TLVs
//
// The answer has the new network's BSSID at 3, and a 0 at 11.
void w5j2_core::start_adhoc(command &in)
{
    byte_reader body{in.body};
    adhoc_settings network{.name = text_up_to_zero(body.bytes(32))};
    body.skip(1);
    network.beacon_interval = std::max<unsigned>(body.le16(), least_beacon_interval);
    body.skip(1 + 8 + 2);
    network.channel = body.u8();
    body.skip(4 + 2);
    network.is_protected = body.le16() & capability_privacy;
    network.bssid = station_->address();
    network.bssid[0] |= 2;     // locally administered
    network.bssid[5] ^= 0x55;  // any other address would do
    if (body.failed() || network.channel < 1 || network.channel > air::channel_count)
        return answer(in, in.body, refused);
    bytes told(3);
    append(told, network.bssid);
    told.resize(12);
    adhoc_->start(std::move(network));
    answer(in, told);
}

//     BSSID (6) | name (32) | 2: ad hoc | beacon interval (2) | 0 (17) | channel element (7)
//         | ATIM (8) | capabilities (2) | rates (14) | TLVs
//
// The answer begins with a 0.
void w5j2_core::join_adhoc(command &in)
{
    byte_reader body{in.body};
    adhoc_settings network;
    std::ranges::copy(body.bytes(mac_size), network.bssid.begin());
    network.name = text_up_to_zero(body.bytes(32));
    body.skip(1);
    network.beacon_interval = std::max<unsigned>(body.le16(), least_beacon_interval);
    body.skip(17 + 2);
    network.channel = body.u8();
    body.skip(4 + 8);
    network.is_protected = body.le16() & capability_privacy;
    if (body.failed() || network.channel < 1 || network.channel > air::channel_count)
        return answer(in, in.body, refused);
    adhoc_->start(std::move(network));
    answer(in, bytes(12));
}

void w5j2_core::stop_adhoc(command &in)
{
    adhoc_->stop();
    answer(in, in.body);
}

// --- keys and filters

//     action (2) | for each key a TLV: kind (2) | usage (2) | size (2) | key
//
// A WEP key comes behind its number and whether it is the one to send with. Other group keys have
// no number, so the newest opens all that the access point sends to groups.
void w5j2_core::set_keys(command &in)
{
    byte_reader body{in.body};
    bool is_set = body.le16() != 0;
    for_each_tlv(body, [&](std::uint16_t type, frame_view value) {
        byte_reader each{value};
        auto kind = static_cast<wlan_key_kind>(each.le16());
        unsigned usage = each.le16();
        std::size_t size = each.le16();
        if (!is_set || type != wlan_key_tlv || in.type() != station_interface ||
            kind > WLAN_KEY_CCMP)
            return;
        link_keys &keys = station_->keys();
        if (kind == WLAN_KEY_WEP) {
            unsigned number = each.u8();
            bool is_current = each.u8();
            cipher_suite suite = size > wep40_key_size ? cipher_suite::wep104 : cipher_suite::wep40;
            frame_view key = each.bytes(size);
            for (link_keys *own : {&keys, &adhoc_->keys()}) {
                own->set_group(number, link_cipher{suite, key, number & 3});
                if (is_current)
                    own->use_group(number);
            }
            return;
        }
        frame_view key = each.bytes(size);
        cipher_suite suite = kind == WLAN_KEY_TKIP ? cipher_suite::tkip : cipher_suite::ccmp;
        if (usage & WLAN_KEY_PAIRWISE)
            keys.set_pairwise(link_cipher{suite, key, 0});
        if (usage & WLAN_KEY_GROUP) {
            for (unsigned number = 0; number < 4; ++number)
                keys.set_group(number, link_cipher{suite, key, number});
        }
    });
    answer(in, in.body);
}

//     action (2) | number of groups (2) | their addresses (6 each)
void w5j2_core::set_groups(command &in)
{
    byte_reader body{in.body};
    if (body.le16() != 0) {
        groups_.resize(std::min<std::size_t>(body.le16(), 32));
        for (mac_address &group : groups_)
            std::ranges::copy(body.bytes(group.size()), group.begin());
    }
    answer(in, in.body);
}

void w5j2_core::set_filter(command &in)
{
    constexpr std::uint16_t wep_is_on = 0x0008;
    filter_ = byte_reader{in.body}.le16();
    // With this bit off, WEP keys no longer count, except for groups in a network of WPA, which has
    // a pairwise key too.
    if (!(filter_ & wep_is_on) && !station_->keys().has_pairwise())
        for (link_keys *own : {&station_->keys(), &adhoc_->keys()})
            own->forget();
    answer(in, in.body);
}

}  // namespace machine
